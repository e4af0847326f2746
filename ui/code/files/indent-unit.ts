/** Beyond this nobody begins to indent. */
const BEGINNING = 50_000;
/** More is how far a line was moved to stand below another one. */
const MOST_BLANKS = 8;

const MAKEFILE = /^(?:gnu)?makefile(?:\..+)?$|\.(?:mk|mak)$/i;
const COMMENTS = /^[ \t]*(?:\/\*[^]*?\*\/|<!--[^]*?-->)/gm;
/** Of such a text only the first line is indented as the code is. */
const LONG_TEXTS = /("""|'''|`)[^]*?\1/g;
/** Of the lines that are neither blank nor a comment. */
const INDENTS = /^[ \t]*(?![ \t\r\n*#;]|\/\/|--[ \t]|$)/gm;

/** What a language's own style asks for, in a file that shows no other. */
const CUSTOMS: [name: RegExp, unit: string][] = [
  [/\.(?:pyi?|rs)$/i, '    '],
  [/\.go$/i, '\t'],
];

/** One step of indentation: the one that a file takes most often, or its language's. */
export function indentUnitOf(name: string, text: string): string | undefined {
  // There a blank is an error.
  if (MAKEFILE.test(name)) return '\t';
  const code = text.slice(0, BEGINNING).replace(LONG_TEXTS, '$1').replace(COMMENTS, '');
  const steps = new Map<string, number>();
  let last = '';
  for (const [indent] of code.matchAll(INDENTS)) {
    // An editor takes no mixture.
    const step = [indent, last].some((one) => one.startsWith('\t'))
      ? '\t'
      : ' '.repeat(Math.abs(indent.length - last.length));
    if (indent !== last && step.length <= MOST_BLANKS) steps.set(step, (steps.get(step) ?? 0) + 1);
    last = indent;
  }
  const [best] = [...steps].toSorted(
    ([one, times], [other, otherTimes]) => otherTimes - times || one.length - other.length,
  );
  return best?.[0] ?? CUSTOMS.find(([names]) => names.test(name))?.[1];
}
