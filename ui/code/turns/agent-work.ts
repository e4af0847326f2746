import { NOTICE_PART } from '@varnok/desktop/shared/message-texts';
import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { type CodePart, readMessagePart } from '../records/messages';
import type { CanvasNames } from '../steps/canvas-names';
import { type ToolStep, toolPartToStep } from '../steps/tool-step';
import { canvasToolAction } from '../steps/tool-vocabulary';

/*
 * Turns what an agent did in one message into texts and steps. A session of
 * thousands of steps is told anew with every word of an answer, so the result
 * is kept as long as what it came from stays the same, and so is each step of a
 * message that goes on.
 */

/** A text or a step, in the order of the message. */
type WorkPiece = { id: string; text: string; completed?: number } | ToolStep;

export interface MessageWork {
  pieces: readonly WorkPiece[];
  /** Id of the text that may answer the request. */
  final?: string;
}

/** All that a message's pieces depend on besides the message. */
export interface WorkContext {
  folder: string;
  app?: { id: string; name: string };
  names: CanvasNames;
  /** By part key. */
  liveText: Readonly<Record<string, unknown>>;
  progress: Readonly<Record<string, unknown>>;
  /** Keys of the steps that ask the user for leave. */
  asks: ReadonlySet<string>;
  /** By the id of a subagent's session. */
  endings: ReadonlyMap<string, string>;
}

/** A message with the key that its parts' keys begin with. */
export interface KeyedMessage {
  key: string;
  raw: Record<string, unknown>;
}

const known = new WeakMap<object, { inputs: readonly unknown[]; work: MessageWork }>();

export function messageWork(message: KeyedMessage, isLive: boolean, context: WorkContext): MessageWork {
  const { folder, app, names, endings } = context;
  const inputs = [
    message.key,
    folder,
    app?.id,
    names,
    ...scanTools(message.raw).subagents.map((child) => endings.get(child)),
    ...(isLive ? liveInputs(message, context) : []),
  ];
  const last = known.get(message.raw);
  if (last && sameItems(last.inputs, inputs)) return last.work;
  const work = readWork(message, context);
  known.set(message.raw, { inputs, work });
  return work;
}

export function sameItems(a: readonly unknown[], b: readonly unknown[]): boolean {
  return a.length === b.length && a.every((item, at) => Object.is(item, b[at]));
}

function partsOf({ content }: Record<string, unknown>): readonly unknown[] {
  return Array.isArray(content) ? content : [];
}

function partKey(message: KeyedMessage, part: CodePart, at: number): string {
  return `${message.key}:${part.id ?? at}`;
}

function liveInputs(message: KeyedMessage, { liveText, progress, asks }: WorkContext): unknown[] {
  return partsOf(message.raw).flatMap((raw, at) => {
    const part = readMessagePart(raw);
    if (!part) return [];
    const key = partKey(message, part, at);
    return [liveText[key], progress[key], asks.has(key)];
  });
}

function readWork(message: KeyedMessage, context: WorkContext): MessageWork {
  const { raw } = message;
  const completed = isPlainObject(raw.time) && typeof raw.time.completed === 'number' ? raw.time.completed : undefined;
  const complete = raw.finish === undefined || raw.finish === null || raw.finish === 'stop';
  const pieces: WorkPiece[] = [];
  let final: string | undefined;
  partsOf(raw).forEach((value, at) => {
    const part = readMessagePart(value);
    if (!isPlainObject(value) || (part?.type !== 'text' && part?.type !== 'tool')) return;
    // It stands on the card of the failure.
    if (part.id === NOTICE_PART && isPlainObject(raw.error)) return;
    const id = partKey(message, part, at);
    final = undefined;
    if (part.type === 'tool') {
      // What has not begun may never do so, and shows only while the user is asked about it.
      const waits = context.asks.has(id);
      if (waits || part.state?.status !== 'queued') pieces.push(toolStep(value, part, id, context, waits));
      return;
    }
    const text = grownText(part.text ?? '', context.liveText[id]);
    if (text.trim() === '') return;
    pieces.push({ id, text, completed });
    if (complete) final = id;
  });
  return { pieces, final };
}

/** What streams counts when it goes on from the stored text. */
function grownText(stored: string, live: unknown): string {
  return typeof live === 'string' && live.length > stored.length && live.startsWith(stored) ? live : stored;
}

/** By the part as it came: the step it reads as, and the same with what became of its subagent. */
const knownSteps = new WeakMap<object, { inputs: readonly unknown[]; read: ToolStep; step: ToolStep }>();

function toolStep(raw: object, part: CodePart, id: string, context: WorkContext, waits: boolean): ToolStep {
  const { folder, app, names, progress, endings } = context;
  const inputs = [id, folder, app?.id, names, progress[id], waits];
  const last = knownSteps.get(raw);
  const read =
    last && sameItems(last.inputs, inputs)
      ? last.read
      : toolPartToStep(part, id, { folder, app, names, progress: progress[id], waits });
  const ending = read.child === undefined ? undefined : endings.get(read.child);
  const childOutcome = ending ?? read.childOutcome;
  if (last?.read === read && last.step.childOutcome === childOutcome) return last.step;
  const step = ending === undefined ? read : { ...read, childOutcome };
  knownSteps.set(raw, { inputs, read, step });
  return step;
}

const scanned = new WeakMap<object, { usesCanvas: boolean; subagents: readonly string[] }>();

/** Which tools a message calls that turns must know of; read once a message. */
export function scanTools(raw: Record<string, unknown>): { usesCanvas: boolean; subagents: readonly string[] } {
  const last = scanned.get(raw);
  if (last) return last;
  const tools = partsOf(raw)
    .filter(isPlainObject)
    .filter(({ type }) => type === 'tool');
  const result = {
    usesCanvas: tools.some(({ name }) => canvasToolAction(optionalString(name)) !== undefined),
    subagents: tools.flatMap(({ name, state }) => (name === 'subagent' ? sessionsOf(state) : [])),
  };
  scanned.set(raw, result);
  return result;
}

function sessionsOf(state: unknown): string[] {
  if (!isPlainObject(state)) return [];
  return [state.metadata, state.input].flatMap((record) =>
    isPlainObject(record) ? (optionalString(record.sessionID) ?? []) : [],
  );
}

/** Keys of the texts of a message. */
export function textKeys(message: KeyedMessage): string[] {
  return partsOf(message.raw).flatMap((value, at) => {
    const part = readMessagePart(value);
    return part?.type === 'text' ? [partKey(message, part, at)] : [];
  });
}
