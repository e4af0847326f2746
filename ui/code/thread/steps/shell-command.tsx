/** Alternatives in this order: two kinds of quoted text, variable, operator, blanks, option, word. */
const TOKENS = /("(?:\\.|[^"\\])*"|'[^']*')|(\$[\w:]+)|(\|\||&&|2>&1|[|;>])|(\s+)|(--?[a-z][\w-]*)|([^\s|;>"']+)/gi;

interface ShellToken {
  text: string;
  kind?: 'str' | 'var' | 'op' | 'flag' | 'cmd' | 'arg';
}

export function shellTokens(command: string): ShellToken[] {
  const tokens: ShellToken[] = [];
  let end = 0;
  let startsCommand = true;
  for (const match of command.matchAll(TOKENS)) {
    const [text, quoted, variable, operator, blank, option] = match;
    // An unpaired quote belongs to no token.
    if (match.index > end) tokens.push({ text: command.slice(end, match.index) });
    end = match.index + text.length;
    if (blank) {
      tokens.push({ text });
      continue;
    }
    const word = startsCommand ? 'cmd' : option ? 'flag' : 'arg';
    tokens.push({ text, kind: quoted ? 'str' : variable ? 'var' : operator ? 'op' : word });
    startsCommand = operator !== undefined && !operator.includes('>');
  }
  if (end < command.length) tokens.push({ text: command.slice(end) });
  return tokens;
}

export function ShellCommand({ text }: { text: string }) {
  return (
    <code className="sh">
      {shellTokens(text).map((token, at) =>
        token.kind ? (
          <span key={at} className={`sh-${token.kind}`}>
            {token.text}
          </span>
        ) : (
          token.text
        ),
      )}
    </code>
  );
}
