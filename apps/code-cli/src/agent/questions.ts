/*
 * Puts a form before the user and suspends the caller until it is answered, skipped or aborted.
 * Both tools build their form and pass it to `askForm`, which waits in `waitForUser`; that stores
 * one resolver under the form's id for the asking session and the sessions it was started through,
 * where `answerUser` finds it. The first answer in any of them settles the wait, and the form then
 * leaves them all. `askThrough` has to run before a subagent asks, since the chain of sessions is
 * read once, when the wait begins.
 */
import { randomUUID } from 'node:crypto';
import type { AgentForm, FormField } from '@varnok/desktop/shared/session-records';
import { isRecord } from '@varnok/desktop/shared/values';
import type { Session } from '../sessions/session';
import { type ConnectionProposal, firstAnswer, type Tool, ToolError } from '../tools/tool';

/**
 * Open questions by session, then by form id. The weak keys let a session go, with its resolvers,
 * once nothing else holds it.
 */
const answers = new WeakMap<Session, Map<string, (answer: unknown) => void>>();

/** The session that started a subagent: nobody may be looking at the subagent itself. */
const starters = new WeakMap<Session, Session>();
export const askThrough = (subagent: Session, starter: Session) => void starters.set(subagent, starter);

/**
 * The asking session comes first, then its starters upwards: for C started by B, and B by A, this
 * gives [C, B, A]. `starters` must hold no cycle, or the recursion would not end.
 */
function askedSessions(session: Session): Session[] {
  const starter = starters.get(session);
  return starter ? [session, ...askedSessions(starter)] : [session];
}

interface Asking {
  /** `subagent` names who asks in a session that is not its own. */
  show: (session: Session, subagent?: string) => void;
  hide: (session: Session) => void;
}

/** Shows something and waits for the user's answer to it, in whichever session that is given. */
export async function waitForUser(
  session: Session,
  id: string,
  signal: AbortSignal,
  { show, hide }: Asking,
): Promise<unknown> {
  // A signal that has already aborted fires no further event, so the listener below would wait in
  // vain.
  signal.throwIfAborted();
  const asked = askedSessions(session);
  try {
    return await new Promise<unknown>((resolve, reject) => {
      // An abort after the answer changes nothing, because the promise is already settled.
      signal.addEventListener('abort', () => reject(signal.reason), { once: true });
      for (const each of asked) {
        const waiting = answers.get(each) ?? new Map<string, (answer: unknown) => void>();
        // Every session gets the same `resolve`, so it doesn't matter in which one the user
        // answers.
        answers.set(each, waiting.set(id, resolve));
        show(each, each === session ? undefined : session.records.title);
      }
    });
  } finally {
    // Also runs after an abort or when `show` throws halfway, so it has to cope with sessions that
    // never got the question; deleting an absent id does nothing.
    for (const each of asked) {
      answers.get(each)?.delete(id);
      hide(each);
    }
  }
}

/** The user's answer to a permission request or a form. */
export function answerUser(session: Session, id: string, answer: unknown): void {
  // Once a wait is over its id is gone, so a late answer ends in this error.
  const resolve = answers.get(session)?.get(id);
  if (!resolve) throw new Error('This question is no longer open.');
  resolve(answer);
}

/**
 * A symbol equals no value that can come out of JSON, so no real answer passes for a skip.
 */
const SKIPPED = Symbol('skipped');
export const skipForm = (session: Session, id: string) => answerUser(session, id, SKIPPED);

async function askForm(session: Session, form: AgentForm, signal: AbortSignal): Promise<unknown> {
  return waitForUser(session, form.id, signal, {
    show: (asked, subagent) => {
      // A subagent “Search” asking under “Scope” gives `Subagent “Search”: Scope` in its starter's
      // session, and plain `Scope` in its own. With neither part the result is empty and becomes
      // undefined below.
      const title = [subagent && `Subagent “${subagent}”`, form.title].filter(Boolean).join(': ');
      const from = asked === session ? {} : { subagent: session.id };
      asked.show({ forms: [...asked.live.forms, { ...form, ...from, title: title || undefined }] });
    },
    // Filters by id, since other forms may be open in the same session.
    hide: (asked) => asked.show({ forms: asked.live.forms.filter(({ id }) => id !== form.id) }),
  });
}

const FIELD_TYPES = ['text', 'choice', 'multiselect', 'boolean', 'number', 'integer'];

export const question: Tool = {
  name: 'question',
  description:
    'Ask the user, and wait for the answer. Only for what the project can’t tell and where a wrong guess would cost much. ' +
    'Ask everything at once, with the likely answers as options, the one you would take first.',
  parameters: {
    type: 'object',
    required: ['fields'],
    properties: {
      title: { type: 'string', description: 'What the questions are about, in a few words' },
      fields: {
        type: 'array',
        items: {
          type: 'object',
          required: ['title', 'type'],
          properties: {
            key: { type: 'string', description: 'Name of the answer' },
            title: { type: 'string', description: 'The question' },
            description: { type: 'string' },
            type: { type: 'string', enum: FIELD_TYPES, description: 'choice and multiselect need `options`' },
            options: {
              type: 'array',
              items: {
                type: 'object',
                required: ['label'],
                properties: { label: { type: 'string' }, description: { type: 'string' } },
              },
            },
            custom: { type: 'boolean', description: 'The user may also answer in words of their own' },
            required: { type: 'boolean' },
          },
        },
      },
    },
  },
  async run(input, { session, signal }) {
    // Entries that `readField` can't use drop out here. Of those left, a repeated key gets its
    // place added: a, b, a becomes a, b, `a 3`.
    const given = Array.isArray(input.fields) ? input.fields.flatMap(readField) : [];
    // Of two fields with one key, an answer would get lost.
    const fields = given.map((field, place) =>
      given.findIndex(({ key }) => key === field.key) === place
        ? field
        : { ...field, key: `${field.key} ${place + 1}` },
    );
    // Reached for missing fields, for something other than a list, and for a list without one
    // usable entry.
    if (fields.length === 0) throw new ToolError('Give at least one field with a title and a type.');
    const title = typeof input.title === 'string' ? input.title : undefined;
    const answer = await askForm(session, { id: `frm_${randomUUID()}`, title, fields }, signal);
    return {
      content:
        answer === SKIPPED
          ? 'The user skipped the questions. Go on with what seems most sensible, and say what you assumed.'
          : `The user answered:\n${JSON.stringify(answer, null, 2)}`,
    };
  },
};

/** A field as the page reads it; what the model leaves out is filled in. */
function readField(value: unknown, position: number): FormField[] {
  if (!isRecord(value) || typeof value.type !== 'string') return [];
  const options = Array.isArray(value.options)
    ? value.options.flatMap((option: unknown) => {
        // A bare string counts as an option too: "Yes" becomes label and value "Yes".
        const entry = isRecord(option) ? option : { label: option };
        if (typeof entry.label !== 'string') return [];
        const description = typeof entry.description === 'string' ? { description: entry.description } : {};
        // `??` keeps a given value of false, 0 or an empty string; only null or a missing one
        // falls back to the label.
        return [{ label: entry.label, value: entry.value ?? entry.label, ...description }];
      })
    : undefined;
  // The rest (bounds, conditions, defaults) has the page's own form and is checked there.
  const { key, title } = value;
  // The spread comes first so that the checked values below replace the raw ones. Without key and
  // title, the entry at position 1 is called `field 2`.
  return [
    {
      ...value,
      type: value.type,
      options,
      key: typeof key === 'string' && key ? key : typeof title === 'string' ? title : `field ${position + 1}`,
    },
  ];
}

export const proposeConnection: Tool = {
  name: 'propose_connection',
  description:
    'Propose an MCP server that would help with the task. The user decides; nothing is added without them. ' +
    'Propose only servers the user or the project names.',
  parameters: {
    type: 'object',
    required: ['name', 'type', 'target'],
    properties: {
      name: { type: 'string', description: 'Lower-case letters, digits and hyphens' },
      type: { type: 'string', enum: ['local', 'remote'], description: 'local runs a program, remote is an address' },
      target: { type: 'string', description: 'The command, or the https address' },
      reason: { type: 'string' },
      variables: { type: 'array', items: { type: 'string' }, description: 'Environment variables it needs' },
    },
  },
  async run(input, { host, session, signal }) {
    const { name, target, reason, variables } = input;
    // The pattern allows 1 to 48 characters, the first of them a letter.
    if (typeof name !== 'string' || !/^[a-z][a-z0-9-]{0,47}$/.test(name) || typeof target !== 'string' || !target) {
      throw new ToolError('A connection needs a name of lower-case letters, digits and hyphens, and a target.');
    }
    // Any type but `local` counts as remote. Of a variable, only its name and whether it is set to
    // something non-empty here go into the proposal, not its value.
    const proposal: ConnectionProposal = {
      name,
      target,
      type: input.type === 'local' ? 'local' : 'remote',
      ...(typeof reason === 'string' ? { reason } : {}),
      variables: (Array.isArray(variables) ? variables : [])
        .filter((each) => typeof each === 'string')
        .map((each) => ({ name: each, set: Boolean(process.env[each]) })),
    };
    const id = `varnok-connection:${randomUUID()}`;
    const metadata = { kind: 'varnok-connection', connection: proposal };
    // The form has no fields; what is proposed travels in `metadata`.
    const answer = await askForm(session, { id, title: 'Connection proposal', fields: [], metadata }, signal);
    // Only an explicit `add` goes further. A skipped form gives the symbol, which is no record,
    // and so counts as declined.
    if (!isRecord(answer) || answer.decision !== 'add') return { content: 'The user declined the connection.' };
    // A provider without `addConnection` yields undefined, and if that is the final outcome the
    // model gets an error instead of a false success.
    const added = await firstAnswer(host, (provider) => provider.addConnection?.({ host, session }, proposal));
    if (added === undefined) throw new ToolError('Connections can’t be added here.');
    return { content: added };
  },
};
