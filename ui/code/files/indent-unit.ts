/** Beyond this nobody begins to indent. */
const BEGINNING = 50_000;
/** More is how far a line was moved to stand below another one. */
const MOST_BLANKS = 8;

const MAKEFILE = /^(?:gnu)?makefile(?:\..+)?$|\.(?:mk|mak)$/i;
const COMMENTS = /^[ \t]*(?:\/\*[^]*?\*\/|<!--[^]*?-->)/gm;
/** Of such a text only the first line is indented as the code is. */
const LONG_TEXTS = /("""|''')[^]*?\1/g;
const INDENTS = /^[ \t]+(?![ \t\n*#;]|\/\/|--[ \t]|$)/gm;

/** What a language's own style asks for, in a file that shows no other. */
const CUSTOMS: [name: RegExp, unit: string][] = [
  [/\.(?:pyi?|rs)$/i, '    '],
  [/\.go$/i, '\t'],
];

/** One step of indentation: the file's own, as its first indented line that is no comment has it, or its language's. */
export function indentUnitOf(name: string, text: string): string | undefined {
  // There a blank is an error.
  if (MAKEFILE.test(name)) return '\t';
  const code = text.slice(0, BEGINNING).replace(LONG_TEXTS, '$1').replace(COMMENTS, '');
  const indents = code.match(INDENTS) ?? [];
  // An editor takes no mixture.
  const units = indents.map((indent) => (indent.startsWith('\t') ? '\t' : indent.replaceAll('\t', '')));
  return units.find((unit) => unit.length <= MOST_BLANKS) ?? CUSTOMS.find(([names]) => names.test(name))?.[1];
}
