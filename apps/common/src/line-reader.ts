import { StringDecoder } from 'node:string_decoder';

/** Characters: a message with eight large pictures has 90 million, and no text can have more than 536 million. */
const MAX_LINE = 256_000_000;
export const TOO_LONG = 'It sent more than 256 million characters at once.';

function refuse(): never {
  throw new Error(TOO_LONG);
}

/**
 * Cuts bytes at line feeds alone: texts inside JSON may hold the other line ends
 * of Unicode, at which Node's own line reader would cut too. After a line that is
 * too long nothing more is read, and `onTooLong` ends the connection.
 */
export function createLineReader(
  onLine: (line: string) => void,
  onTooLong: () => void = refuse,
): (bytes: Buffer) => void {
  const decoder = new StringDecoder('utf8');
  // Pieces are joined once a line is complete; a long line would otherwise be copied with each piece.
  let pieces: string[] = [];
  let length = 0;
  return (bytes) => {
    if (length > MAX_LINE) return;
    const parts = decoder.write(bytes).split('\n');
    const rest = parts.pop() ?? '';
    for (const part of parts) {
      const line = [...pieces, part].join('');
      pieces = [];
      length = 0;
      if (line.trim() !== '') onLine(line);
    }
    if (rest === '') return;
    pieces.push(rest);
    length += rest.length;
    if (length <= MAX_LINE) return;
    pieces = [];
    onTooLong();
  };
}
