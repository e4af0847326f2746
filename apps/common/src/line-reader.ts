import { StringDecoder } from 'node:string_decoder';

/**
 * Cuts bytes at line feeds alone: texts inside JSON may hold the other line ends
 * of Unicode, at which Node's own line reader would cut too.
 */
export function createLineReader(onLine: (line: string) => void): (bytes: Buffer) => void {
  const decoder = new StringDecoder('utf8');
  // Pieces are joined once a line is complete; a long line would otherwise be copied with each piece.
  let pieces: string[] = [];
  return (bytes) => {
    const parts = decoder.write(bytes).split('\n');
    const rest = parts.pop() ?? '';
    for (const part of parts) {
      const line = [...pieces, part].join('');
      pieces = [];
      if (line.trim() !== '') onLine(line);
    }
    if (rest !== '') pieces.push(rest);
  };
}
