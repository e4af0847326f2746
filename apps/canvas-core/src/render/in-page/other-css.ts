import type { AuthoredStyles } from './authored-styles';
import type { ReadStyle } from './read-style';
import type { Fields, PageStyles, StyleSource } from './style-source';
import { preferredValue } from './values';

/** What has a field of its own, and what changes nothing in a picture that stands still. */
const PASSED_OVER = new RegExp(
  `^(?:${[
    'all|display|position|left|top|right|bottom|z-index|order|float-.*',
    '(?:min-|max-)?(?:width|height)|box-sizing|aspect-ratio',
    '(?:margin|padding)-(?:top|right|bottom|left)',
    'flex-.*|(?:align|justify)-.*|row-gap|column-gap|grid-(?!template-areas).*',
    'background-(?:color|image|size|position.*|repeat.*|clip|origin|attachment)',
    'border-(?:(?:top|right|bottom|left)-(?:width|style|color)|.*radius)|outline-.*|box-shadow|opacity',
    'overflow-[xy]|text-overflow|transform|transform-origin|vertical-align',
    'backdrop-filter|clip-path|(?:-webkit-)?mask-image|filter|mix-blend-mode',
    'font-(?:family|size|weight|style|variant-numeric|feature-settings)|line-height|letter-spacing|color',
    'text-(?:align|transform|decoration-.*|orientation)|white-space.*|text-wrap-mode|writing-mode|direction',
    'word-break|overflow-wrap|list-style-type',
    '(?:-webkit-)?(?:transition|animation|scroll|user-select|tap-highlight|font-smoothing).*|-webkit-locale',
    'cursor|pointer-events|will-change|touch-action|resize|caret.*|accent-color|content|counter.*',
    'appearance|-moz-.*|-ms-.*|orphans|widows|speak|page.*|break-.*|overscroll.*|color-scheme|text-rendering',
  ].join('|')})$`,
);

const wanted = new WeakMap<AuthoredStyles, readonly string[]>();

/** Declarations that have no field: shadows of texts, floats, table borders, clamped lines and many more. */
export function otherCss(page: PageStyles, source: StyleSource, bare: readonly ReadStyle[], extraCss: Fields): void {
  const { authored } = page;
  const { read, parent, isRoot, element } = source;
  let names = wanted.get(authored);
  if (!names) {
    names = unusualNames(page);
    wanted.set(authored, names);
  }
  for (const name of names) {
    const value = read(name);
    if (!value) continue;
    // By itself a line or an outline has the colour of its text.
    const isPlain = name.endsWith('-color') ? value === read('color') : bare.every((plain) => plain(name) === value);
    // Inherited or not: with the same value around it, nothing brings in another one.
    if (isPlain && (isRoot || parent(name) === value)) continue;
    if (isRoot || authored.has(read, name)) extraCss[name] = preferredValue(authored, read, name, element);
  }
  if (/^(?:inline-)?table$/.test(read('display'))) {
    // The stage draws tables as boxes, which have neither.
    if (read('border-collapse') !== 'separate') extraCss['border-collapse'] = read('border-collapse');
    extraCss['border-spacing'] = read('border-spacing');
  }
}

/** Properties that are anywhere given another value than they have by themselves; shorthands name many that aren't. */
function unusualNames({ authored, defaults }: PageStyles): string[] {
  const plain = defaults.of('div', '16px');
  return [...authored.texts].flatMap(([name, texts]) =>
    PASSED_OVER.test(name) ||
    (!name.endsWith('-color') && [...texts].every((text) => text === plain(name) || text === 'initial'))
      ? []
      : [name],
  );
}
