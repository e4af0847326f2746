import { recordOf } from './json-record';
import type { ChatPiece } from './model-client';

/*
 * Servers of the chat completions protocol agree on little more than its names:
 * calls come whole or in pieces, numbered or not, and the model's thoughts stand
 * in members of several names or in the text itself.
 */

export interface ReplyReader {
  /** What the next part of a message says. */
  read(part: Record<string, unknown>): ChatPiece[];
  /** What was held back, once nothing more comes. */
  end(): ChatPiece[];
  /** The thoughts in the server's own form. */
  thoughts(): Record<string, unknown> | undefined;
}

export function createReplyReader(): ReplyReader {
  const readCall = createCallReader();
  const readText = createTextReader();
  const thoughts = new Map<string, string>();
  let details: unknown[] = [];
  return {
    read(part) {
      const pieces: ChatPiece[] = [];
      const [name, thought] =
        THOUGHTS.map((each) => [each, part[each]] as const).find(([, text]) => isText(text)) ?? [];
      if (name && isText(thought)) {
        thoughts.set(name, (thoughts.get(name) ?? '') + thought);
        pieces.push({ type: 'reasoning', text: thought });
      }
      details = joinDetails(details, listOf(part.reasoning_details));
      if (isText(part.content)) pieces.push(...readText(part.content));
      else pieces.push(...listOf(part.content).flatMap(readItem));
      return [...pieces, ...listOf(part.tool_calls).flatMap(readCall)];
    },
    end: () => readText(undefined),
    thoughts() {
      const found = { ...Object.fromEntries(thoughts), ...(details.length > 0 ? { reasoning_details: details } : {}) };
      return Object.keys(found).length > 0 ? found : undefined;
    },
  };
}

/** Members for the model's thoughts; one that fills both repeats itself. */
const THOUGHTS = ['reasoning_content', 'reasoning'];

/** Content may be a list, with thoughts among its texts. */
function readItem(item: unknown): ChatPiece[] {
  const { text, thinking } = recordOf(item) ?? {};
  if (isText(text)) return [{ type: 'text', text }];
  const thoughts = isText(thinking) ? [thinking] : listOf(thinking).map((each) => recordOf(each)?.text);
  return thoughts.filter(isText).map((thought) => ({ type: 'reasoning', text: thought }));
}

/** Pieces of one thought have one number; their texts belong together. */
function joinDetails(known: unknown[], added: unknown[]): unknown[] {
  const joined = [...known];
  for (const item of added) {
    const [next, last] = [recordOf(item), recordOf(joined.at(-1))];
    if (!next || !last || next.index === undefined || next.index !== last.index || next.type !== last.type) {
      joined.push(item);
      continue;
    }
    const texts = Object.entries(next).map(([name, value]) => {
      const grows = (name === 'text' || name === 'summary') && isText(value) && isText(last[name]);
      return [name, grows ? `${String(last[name])}${value}` : (value ?? last[name])];
    });
    joined[joined.length - 1] = { ...last, ...Object.fromEntries(texts) };
  }
  return joined;
}

/** Tells apart calls whose server numbers them wrongly or not at all. */
function createCallReader() {
  const calls: { id?: string; name?: string; json: string }[] = [];
  const places = new Map<number, number>();
  return (entry: unknown, position: number): ChatPiece[] => {
    const given = recordOf(entry);
    const made = recordOf(given?.function);
    if (!given || !made) return [];
    const [id, name] = [given.id, made.name].map((value) => (isText(value) ? value : undefined));
    // Some send them as an object at once.
    const json =
      typeof made.arguments === 'string' ? made.arguments : (JSON.stringify(made.arguments ?? undefined) ?? '');
    const number = typeof given.index === 'number' ? given.index : position;
    let index = places.get(number);
    const known = index === undefined ? undefined : calls[index];
    const isOther = known?.name && name && (id && known.id ? id !== known.id : json !== '' && isWhole(known.json));
    if (index === undefined || !known || isOther) {
      index = calls.push({ id, name, json: '' }) - 1;
      places.set(number, index);
    }
    const call = calls[index];
    if (call) {
      call.name ??= name;
      call.json += json;
    }
    const thoughts = recordOf(given.extra_content) && { extra_content: given.extra_content };
    return [{ type: 'call', index, name, arguments: json, ...(thoughts ? { thoughts } : {}) }];
  };
}

function isWhole(json: string): boolean {
  try {
    JSON.parse(json);
    return true;
  } catch {
    return false;
  }
}

const [OPEN, CLOSE] = ['<think>', '</think>'];

/** Takes thoughts out of a text that begins with them. */
function createTextReader() {
  let state: 'start' | 'thinking' | 'after' | 'text' = 'start';
  let held = '';
  const piece = (type: 'text' | 'reasoning', text: string): ChatPiece[] => (text ? [{ type, text }] : []);
  /** Without an argument the text has ended. */
  const read = (text: string | undefined): ChatPiece[] => {
    if (state === 'text') return piece('text', text ?? '');
    held += text ?? '';
    if (state === 'start') {
      const begun = held.trimStart();
      if (text !== undefined && OPEN.startsWith(begun)) return [];
      if (!begun.startsWith(OPEN)) {
        state = 'text';
        return piece('text', held);
      }
      state = 'thinking';
      held = begun.slice(OPEN.length);
    }
    if (state === 'thinking') {
      const end = held.indexOf(CLOSE);
      // The end may be the beginning of the closing tag.
      const length = end >= 0 ? end : Math.max(0, held.length - (text === undefined ? 0 : CLOSE.length - 1));
      const thoughts = piece('reasoning', held.slice(0, length));
      held = held.slice(end >= 0 ? end + CLOSE.length : length);
      if (end < 0) return thoughts;
      state = 'after';
      return [...thoughts, ...read('')];
    }
    held = held.trimStart();
    if (held) state = 'text';
    return piece('text', held);
  };
  return read;
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
