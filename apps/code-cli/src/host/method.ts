import { isAbsolute } from 'node:path';
import { PRIORITY_PROFILES, type SentImage } from '@varnok/desktop/shared/code-records';
import type { CodeMethod, CodeRequests, SentMessage } from '@varnok/desktop/shared/code-requests';
import type { AttachedFile, SkillRef } from '@varnok/desktop/shared/session-records';
import * as v from 'valibot';
import type { CodeHost } from './code-host';

/** How one request is answered. */
export interface Method<Params = never, Answer = unknown> {
  (host: CodeHost, params: unknown, name: string): Promise<Answer>;
  /** Never there: tells the compiler which parameters are understood. */
  readonly takes?: (params: Params) => void;
}

type Asked<Request> = Request extends (...params: infer Params) => infer Answer
  ? Method<Params extends [infer Given] ? Given : undefined, void extends Answer ? unknown : Answer>
  : never;
/** Some of the requests that the desktop knows, answered as it expects. */
export type MethodGroup = { [Name in CodeMethod]?: Asked<CodeRequests[Name]> };

/** A method whose parameters are read first; those without a value may be absent or null. */
export function method<Params extends v.GenericSchema, Answer>(
  params: Params,
  answer: (params: v.InferOutput<Params>, host: CodeHost) => Answer | Promise<Answer>,
): Method<v.InferInput<Params>, Answer> {
  return async (host, given, name) => {
    const read = v.safeParse(params, given);
    if (read.success) return await answer(read.output, host);
    const [issue] = read.issues;
    const path = v.getDotPath(issue);
    throw new Error(`The request “${name}” has no valid ${path ? `“${path}”` : 'parameters'}.`);
  };
}

const text = v.string();
/** Absent and null mean the same. */
export const optional = <Entry extends v.GenericSchema>(entry: Entry) =>
  v.pipe(
    v.nullish(entry),
    v.transform((value): v.InferOutput<Entry> | undefined => value ?? undefined),
  );
export const list = <Entry extends v.GenericSchema>(entry: Entry) => v.nullish(v.array(entry), []);

export const none = v.unknown();
export const directory = v.pipe(text, v.check(isAbsolute));
export const folder = v.object({ directory });
export const folderSession = v.object({ directory, session: text });

/** What is read loses every member that isn't named here: the compiler asks for all of them. */
type Members<T> = Record<keyof T, v.GenericSchema>;

const mention = optional(v.object({ start: v.number(), end: v.number(), text }));
export const skillRef = v.object({
  id: text,
  name: optional(text),
  path: optional(text),
  mention,
} satisfies Members<SkillRef>);
export const attachedFile = v.object({ uri: text, name: text, mention } satisfies Members<AttachedFile>);
const sentImage = v.object({
  mime: text,
  data: text,
  name: text,
  marks: v.optional(v.unknown()),
  mention,
} satisfies Members<SentImage>);

const profile = v.picklist(PRIORITY_PROFILES);
export const modelChoice = v.variant('kind', [
  v.object({ kind: v.literal('auto'), profile }),
  v.object({ kind: v.literal('manual'), id: text, effort: optional(text), profile: optional(profile) }),
]);

/** Of a message only the shell reads these. */
type ForShell = 'computer' | 'app';
/** What every message carries. */
export const sentMessage = v.object({
  directory,
  session: optional(text),
  id: optional(text),
  text,
  images: list(sentImage),
  files: list(attachedFile),
  skills: list(skillRef),
  apps: list(text),
  computerSession: optional(text),
} satisfies Members<Omit<SentMessage, ForShell>>);
