const MAX_SHOWN = 40;

/** What models get wrong when they copy a line: white space, line numbers, typographic quotes. */
const plain = (line: string) =>
  line
    .replace(/^ *\d+ {2}/, '')
    .replace(/[‘’]/g, "'")
    .replace(/[“”]/g, '"')
    .replace(/\s+/g, ' ')
    .trim();

/** The lines of a text that were probably meant by `wanted`, which isn't in it; undefined when nothing comes close. */
export function closestLines(text: string, wanted: string): { first: number; lines: string[] } | undefined {
  const lines = text.split(/\r?\n/);
  const asked = wanted.trim().split(/\r?\n/).slice(0, MAX_SHOWN).map(plain);
  const places = new Map<string, number[]>();
  for (const [at, line] of lines.entries()) {
    const key = plain(line);
    const known = places.get(key);
    if (known) known.push(at);
    else if (key.length > 2) places.set(key, [at]);
  }
  // Each line that is there votes for where the whole would begin.
  const votes = new Map<number, number>();
  for (const [at, line] of asked.entries()) {
    for (const place of places.get(line) ?? []) votes.set(place - at, (votes.get(place - at) ?? 0) + 1);
  }
  const [start, count] = [...votes].reduce((best, each) => (each[1] > best[1] ? each : best), [0, 0]);
  if (count < asked.filter((line) => line.length > 2).length / 2 || count === 0) return undefined;
  const first = Math.max(0, start);
  return { first: first + 1, lines: lines.slice(first, start + asked.length) };
}
