import type { Fields, PageStyles, StyleSource } from './style-source';
import type { BareStyle } from './tag-defaults';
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
    '(?:-webkit-)?(?:transition|animation|scroll|user-select|tap-highlight|font-smoothing).*|-webkit-locale',
    'cursor|pointer-events|will-change|touch-action|resize|caret.*|accent-color|content|quotes|counter.*',
    'appearance|-moz-.*|-ms-.*|orphans|widows|speak|page.*|break-.*|overscroll.*|color-scheme|text-rendering',
  ].join('|')})$`,
);

const wanted = new WeakMap<ReadonlySet<string>, string[]>();

/** Declarations that have no field: shadows of texts, floats, table borders, clamped lines and many more. */
export function otherCss(page: PageStyles, source: StyleSource, bare: readonly BareStyle[], extraCss: Fields): void {
  const { authored } = page;
  const { style, parent, isRoot, element } = source;
  let names = wanted.get(authored.properties);
  if (!names) {
    names = [...authored.properties].filter((name) => !PASSED_OVER.test(name));
    wanted.set(authored.properties, names);
  }
  for (const name of names) {
    if (!isRoot && !authored.has(style, name)) continue;
    const value = style.getPropertyValue(name);
    if (!value) continue;
    // By itself a line or an outline has the colour of its text.
    const isPlain = (name.endsWith('-color') && value === style.color) || bare.every((read) => read(name) === value);
    // Inherited or not: with the same value around it, nothing brings in another one.
    if (isPlain && (isRoot || parent.getPropertyValue(name) === value)) continue;
    extraCss[name] = preferredValue(authored, style, name, element);
  }
  if (/^(?:inline-)?table$/.test(style.display)) {
    // The stage draws tables as boxes, which have neither.
    if (style.borderCollapse !== 'separate') extraCss['border-collapse'] = style.borderCollapse;
    extraCss['border-spacing'] = style.borderSpacing;
  }
}
