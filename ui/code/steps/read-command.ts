/**
 * Finds the one file shown by a plain display command such as `cat a.txt`, and gives undefined for
 * commands that chain, redirect or name several files.
 */
const READERS = /^(?:get-content|gc|cat|type|head|tail|sed)$/i;
const OPTION_WITH_VALUE = /^-(?:totalcount|tail|head|first|last|encoding|n)$/i;
const LINE_RANGE = /^'\d+(?:,\d+)?p'$/;

/** The file of a shell command that does nothing but show one. */
export function readLikeCommandPath(command: string): string | undefined {
  // Text in single quotes is literal to a shell, so it is left out of the check; double quotes
  // stay in, as `$` still works there.
  if (/[|;&<>`$\r\n]/.test(command.replace(/'[^']*'/g, ''))) return undefined;
  const [program = '', ...rest] = command.match(/"[^"]*"|'[^']*'|\S+/g) ?? [];
  if (!READERS.test(program)) return undefined;
  const isSed = program.toLowerCase() === 'sed';
  if (isSed && !rest.includes('-n')) return undefined;

  const paths: string[] = [];
  for (let at = 0; at < rest.length; at += 1) {
    const token = rest[at] ?? '';
    // In `head -n 20 a.txt` the 20 belongs to `-n` and is skipped, leaving one path. After sed's
    // `-n` the quoted range isn't a bare word, so it is kept from the paths by `LINE_RANGE`
    // instead.
    if (OPTION_WITH_VALUE.test(token) && /^\w+$/.test(rest[at + 1] ?? '')) at += 1;
    else if (!token.startsWith('-') && !(isSed && LINE_RANGE.test(token))) paths.push(token);
  }
  return paths.length === 1 ? paths[0]?.replace(/^["']|["']$/g, '') : undefined;
}
