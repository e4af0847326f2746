import { PRIORITY_PROFILES } from '@varnok/desktop/shared/code-records';
import {
  type ChatImageOptions,
  type ChatPart,
  type ChatSelection,
  type ChatSendRequest,
  type ChatUpload,
  type ChatVideoOptions,
  clipResolutions,
  documentKinds,
  type FileReference,
  inputModes,
  pictureModels,
  pictureResolutions,
  qualities,
} from '@varnok/desktop/shared/service-records';
import * as v from 'valibot';

/** What was typed for a conversation, or in it about one file. */
export interface ChatDraft {
  text: string;
  parts: readonly ChatPart[];
  attachments: readonly ChatUpload[];
  /** Sent, but not known to have arrived. */
  send: ChatSendRequest | null;
  /** Id of the last recording whose text is in it. */
  dictation?: string | undefined;
}

export const emptyDraft: ChatDraft = { text: '', parts: [], attachments: [], send: null };

/** "chat" stands for the draft without a file. */
export const fileContextKey = (context: FileReference | undefined) =>
  context ? `${context.kind}:${context.id}` : 'chat';

export const textOf = (parts: readonly ChatPart[]) =>
  parts.reduce((text, part) => (part.type === 'text' ? text + part.text : text), '');

/** Plain text as the parts of a draft. */
export const partsOfText = (text: string): ChatPart[] => (text ? [{ type: 'text', text }] : []);

/** What is stored loses every member that isn't named here: the compiler asks for all of them. */
type Members<T> = Record<keyof T, v.GenericSchema>;

const fileReference = v.object({ id: v.string(), kind: v.string() });
const imageOptions = v.object({
  model: v.picklist(pictureModels),
  aspectRatio: v.string(),
  resolution: v.picklist(pictureResolutions),
  quality: v.picklist(qualities),
  transparent: v.boolean(),
  references: v.array(v.string()),
} satisfies Members<ChatImageOptions>);
const videoOptions = v.object({
  duration: v.number(),
  resolution: v.picklist(clipResolutions),
  aspect_ratio: v.string(),
  mode: v.picklist(inputModes),
  reference_ids: v.array(v.string()),
} satisfies Members<ChatVideoOptions>);
/** Whether something stored or handed through names a file. */
export const isFileReference = (value: unknown): value is FileReference => v.is(fileReference, value);

const parts = {
  text: v.object({ type: v.literal('text'), text: v.string() }),
  file: v.object({ type: v.literal('file'), id: v.string() }),
  image: v.object({ type: v.literal('image'), options: imageOptions }),
  video: v.object({ type: v.literal('video'), options: videoOptions }),
} satisfies Record<ChatPart['type'], v.GenericSchema>;
const part = v.variant('type', Object.values(parts));
const upload = v.object({
  id: v.string(),
  name: v.string(),
  kind: v.optional(v.picklist(['image', ...documentKinds])),
  warning: v.optional(v.string()),
} satisfies Members<ChatUpload>);
const sendRequest = v.object({
  key: v.string(),
  text: v.string(),
  attachments: v.array(v.string()),
  selection: v.object({
    model: v.string(),
    effort: v.string(),
    profile: v.picklist(PRIORITY_PROFILES),
    search: v.boolean(),
  } satisfies Members<ChatSelection>),
  fileContext: v.optional(fileReference),
  parts: v.optional(v.array(part)),
  retry: v.optional(v.string()),
} satisfies Members<ChatSendRequest>);
/** Whatever is missing or broken counts as empty. */
const draftMembers = {
  text: v.fallback(v.optional(v.string(), ''), ''),
  parts: v.fallback(v.optional(v.array(part)), undefined),
  attachments: v.fallback(v.optional(v.array(upload), []), []),
  send: v.fallback(v.nullish(sendRequest, null), null),
  dictation: v.fallback(v.optional(v.string()), undefined),
} satisfies Members<ChatDraft>;
const storedDraft = v.object(draftMembers);
const draftRecord = v.object({
  ...draftMembers,
  fileDrafts: v.fallback(v.optional(v.record(v.string(), storedDraft), {}), {}),
  activeFile: v.fallback(v.optional(fileReference), undefined),
  isDocked: v.fallback(v.optional(v.boolean()), undefined),
  isAsked: v.fallback(v.optional(v.boolean()), undefined),
  writtenAhead: v.fallback(v.optional(v.string(), ''), ''),
  /** Older records held a single draft, of this file. */
  fileContext: v.fallback(v.optional(fileReference), undefined),
});

type StoredDraft = v.InferOutput<typeof storedDraft>;

/** All drafts of one conversation. */
export interface DraftRecord extends ChatDraft {
  /** By `fileContextKey`. */
  fileDrafts: Readonly<Record<string, ChatDraft>>;
  /** The file in the viewer. */
  activeFile?: FileReference | undefined;
  /** The user wants it beside the conversation. */
  isDocked?: boolean | undefined;
  /** A message was sent about it since the user chose it. */
  isAsked?: boolean | undefined;
  /** Typed while a message was on its way: it follows in the draft that is open afterwards. */
  writtenAhead: string;
}

function withParts({ parts, ...draft }: StoredDraft): ChatDraft {
  const files = draft.attachments.map(({ id }): ChatPart => ({ type: 'file', id }));
  return { ...draft, parts: parts ?? [...partsOfText(draft.text), ...files] };
}

export function readDraftRecord(stored: unknown): DraftRecord {
  const read = v.safeParse(draftRecord, stored);
  if (!read.success) return { ...emptyDraft, fileDrafts: {}, writtenAhead: '' };
  const { fileDrafts, activeFile, isDocked, isAsked, writtenAhead, fileContext, ...main } = read.output;
  if (fileContext) {
    const only = { [fileContextKey(fileContext)]: withParts(main) };
    return { ...emptyDraft, send: main.send, fileDrafts: only, activeFile: fileContext, writtenAhead };
  }
  const files = Object.entries(fileDrafts).map(([key, draft]) => [key, withParts(draft)] as const);
  return { ...withParts(main), fileDrafts: Object.fromEntries(files), activeFile, isDocked, isAsked, writtenAhead };
}

export const draftOf = (record: DraftRecord, context: FileReference | undefined): ChatDraft =>
  context ? (record.fileDrafts[fileContextKey(context)] ?? emptyDraft) : mainDraft(record);

const mainDraft = ({ text, parts, attachments, send, dictation }: DraftRecord): ChatDraft => ({
  text,
  parts,
  attachments,
  send,
  dictation,
});

/**
 * The record with this draft in it. The pending send stands on the record itself,
 * whichever draft it belongs to: so an open finds the file that it is about.
 */
export function withDraft(record: DraftRecord, draft: ChatDraft, context: FileReference | undefined): DraftRecord {
  if (!context) return { ...record, ...draft };
  const key = fileContextKey(context);
  const before = record.fileDrafts[key]?.send;
  const isOwn = before != null && before.key === record.send?.key;
  return {
    ...record,
    fileDrafts: { ...record.fileDrafts, [key]: draft },
    send: draft.send ?? (isOwn ? null : record.send),
  };
}

/** The record after another version of the open file took its place: what is written about it goes along. */
export function withNextVersion(record: DraftRecord, from: FileReference, to: FileReference): DraftRecord {
  const { [fileContextKey(from)]: draft = emptyDraft, ...others } = record.fileDrafts;
  return { ...record, fileDrafts: { ...others, [fileContextKey(to)]: draft }, activeFile: to };
}

const withoutUploads = (draft: ChatDraft, ids: readonly string[]): ChatDraft => ({
  ...draft,
  attachments: draft.attachments.filter(({ id }) => !ids.includes(id)),
  parts: draft.parts.filter((part) => part.type !== 'file' || !ids.includes(part.id)),
});

/** The record after a message has arrived: its draft is empty, and no other holds what it took along. */
export function withoutSent(record: DraftRecord, { fileContext, attachments }: ChatSendRequest): DraftRecord {
  const sent = fileContext && fileContextKey(fileContext);
  const others = Object.entries(record.fileDrafts)
    .filter(([key]) => key !== sent)
    .map(([key, draft]) => [key, withoutUploads(draft, attachments)] as const);
  return {
    ...(fileContext ? withoutUploads(mainDraft(record), attachments) : emptyDraft),
    send: null,
    fileDrafts: Object.fromEntries(others),
    writtenAhead: record.writtenAhead,
  };
}

/** The record as if this request had never been made. */
export function withoutPending(record: DraftRecord, key: string): DraftRecord {
  const given = <T extends ChatDraft>(draft: T): T => (draft.send?.key === key ? { ...draft, send: null } : draft);
  const files = Object.entries(record.fileDrafts).map(([file, draft]) => [file, given(draft)] as const);
  return { ...given(record), fileDrafts: Object.fromEntries(files) };
}

export const hasContent = ({ text, parts, attachments, send }: ChatDraft) =>
  send !== null || attachments.length > 0 || text.trim() !== '' || parts.some(({ type }) => type !== 'text');

/** Whether the file is still to be sent. What was written about it alone can only be reached through its card. */
export function mentionsFile({ fileDrafts, ...record }: DraftRecord, id: string): boolean {
  const { [fileContextKey({ kind: 'attachment', id })]: _, ...others } = fileDrafts;
  return JSON.stringify([record, others]).includes(id);
}

/** The draft about an attached file begins with that file in it, which alone is nothing yet. */
export const hasAnyContent = (record: DraftRecord) =>
  hasContent(record) ||
  record.writtenAhead !== '' ||
  Object.entries(record.fileDrafts).some(([key, draft]) =>
    hasContent(withoutUploads(draft, [key.slice(key.indexOf(':') + 1)])),
  );
