/** JSON whose end has not arrived yet. What is read of it may grow, but never changes. */

const ESCAPES: Readonly<Record<string, string>> = { b: '\b', f: '\f', n: '\n', r: '\r', t: '\t' };

interface ScannedString {
  /** As far as it has arrived. */
  readonly value: string;
  /** Behind the closing quote. */
  readonly end: number;
  readonly closed: boolean;
}

/** Reads the string that begins with the quote at `start`. */
export function scanJsonString(text: string, start: number): ScannedString {
  let value = '';
  let from = start + 1;
  for (let at = from; at < text.length; at++) {
    if (text[at] === '"') return { value: value + text.slice(from, at), end: at + 1, closed: true };
    if (text[at] !== '\\') continue;
    value += text.slice(from, at);
    const escaped = text[at + 1] ?? '';
    const next = at + (escaped === 'u' ? 6 : 2);
    if (next > text.length) return { value, end: text.length, closed: false };
    const code = text.slice(at + 2, next);
    if (escaped !== 'u') value += ESCAPES[escaped] ?? escaped;
    else if (/^[\da-f]{4}$/i.test(code)) value += String.fromCharCode(Number.parseInt(code, 16));
    from = next;
    at = next - 1;
  }
  return { value: value + text.slice(from), end: text.length, closed: false };
}

/** The object that begins with the brace at `start`, or what there is of it. */
export function sliceJsonObject(text: string, start: number): { text: string; end: number; closed: boolean } {
  let depth = 0;
  for (let at = start; at < text.length; at++) {
    const character = text[at];
    if (character === '"') at = scanJsonString(text, at).end - 1;
    else if (character === '{') depth++;
    else if (character === '}' && --depth === 0) return { text: text.slice(start, at + 1), end: at + 1, closed: true };
  }
  return { text: text.slice(start), end: text.length, closed: false };
}

export function skipJsonWhitespace(text: string, index: number): number {
  let at = index;
  while (at < text.length && ' \t\n\r'.includes(text.charAt(at))) at++;
  return at;
}

/** Where the value of a key of the outermost object begins; -1 while that isn't known. */
export function findTopLevelValue(text: string, key: string): number {
  let depth = 0;
  for (let at = 0; at < text.length; at++) {
    const character = text.charAt(at);
    if (character === '"') {
      const { value, end, closed } = scanJsonString(text, at);
      if (!closed) return -1;
      const colon = skipJsonWhitespace(text, end);
      if (depth === 1 && value === key && text[colon] === ':') return skipJsonWhitespace(text, colon + 1);
      at = end - 1;
    } else if ('{['.includes(character)) depth++;
    else if ('}]'.includes(character)) depth = Math.max(0, depth - 1);
  }
  return -1;
}

/** The text of a key as far as it has arrived. */
export function readPartialString(text: string, key: string): string | undefined {
  return stringOf(text, key)?.value;
}

/** The text of a key once it is complete. */
export function readClosedString(text: string, key: string): string | undefined {
  const found = stringOf(text, key);
  return found?.closed ? found.value : undefined;
}

function stringOf(text: string, key: string): ScannedString | undefined {
  const at = findTopLevelValue(text, key);
  return text[at] === '"' ? scanJsonString(text, at) : undefined;
}
