/** Characters. Whoever would wait longer for the end of a bold text rather reads its signs. */
const LONGEST_WAIT = 40;

/**
 * A growing text, up to where a bold text or the number of a source has only begun: their signs would show as they are
 * written, and be gone a moment later.
 */
export function withoutHalfWritten(text: string): string {
  const start = text.lastIndexOf('\n') + 1;
  let bold: number | undefined;
  for (const { index } of text.slice(start).matchAll(/\*\*(?!\s)|(?<=\S)\*\*/g)) {
    bold = bold === undefined ? start + index : undefined;
  }
  const isAwaited = bold !== undefined && text.length - bold <= LONGEST_WAIT;
  return text.slice(0, isAwaited ? bold : undefined).replace(/\[\d*(?:\](?:\([^\s)]*)?)?$/, '');
}
