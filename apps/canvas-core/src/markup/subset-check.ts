import { FORBIDDEN_ELEMENTS } from './safe-markup';

export interface SubsetCheckResult {
  /** Whether there are no errors; warnings don't count. */
  readonly valid: boolean;
  readonly errors: readonly string[];
  readonly warnings: readonly string[];
  /** The CSS effects found, which layers keep as effects. */
  readonly effectFeatures: readonly string[];
}

const FORBIDDEN_TAG = new RegExp(`<\\s*(${FORBIDDEN_ELEMENTS.join('|')})(?!\\w)`, 'i');
const LIVE_ATTRIBUTE = /\bon[a-z]+\s*=|javascript\s*:/i;
const NETWORK = /url\(\s*(?:["']\s*)?https?:|@import(?!\w)/i;
const FIXED = /position\s*:\s*fixed/i;
const KEYFRAMES = /@keyframes(?!\w)/i;
const ANIMATION = /(?<![a-z-])animation(?:-name)?\s*:/i;

const EFFECTS: readonly (readonly [label: string, pattern: RegExp])[] = [
  ['backdrop-filter', /backdrop-filter\s*:/i],
  ['clip-path', /\bclip-path\s*:/i],
  ['mask-image', /mask-image\s*:/i],
  ['filter', /(?<![a-z-])filter\s*:/i],
  ['mix-blend-mode', /\bmix-blend-mode\s*:/i],
];

/** Checks a section of agents' HTML and CSS for what can't live in a still, self-contained frame. It reads texts only. */
export function validateHtmlCssSubset(html = '', css = ''): SubsetCheckResult {
  const either = (pattern: RegExp) => pattern.test(css) || pattern.test(html);
  const forbidden = FORBIDDEN_TAG.exec(html)?.[1];
  const found: readonly (readonly [boolean, string])[] = [
    [!html.trim(), 'HTML content is empty.'],
    [forbidden !== undefined, `Disallowed HTML tag <${forbidden}> in Canvas subset.`],
    [LIVE_ATTRIBUTE.test(html), 'Disallowed event handler or javascript: URI in HTML.'],
    [either(NETWORK), 'External network URLs and @import are disallowed in Canvas subset.'],
    [either(FIXED), 'position: fixed is disallowed inside Canvas frames.'],
    [
      KEYFRAMES.test(css) || either(ANIMATION),
      'CSS animations (@keyframes / animation) are disallowed inside Canvas frames.',
    ],
    [hasTextInSvg(html), '<text> inside <svg> is disallowed; use real text layers.'],
  ];
  const errors = found.filter(([wrong]) => wrong).map(([, message]) => message);
  const effectFeatures = EFFECTS.filter(([, pattern]) => pattern.test(`${css}\n${html}`)).map(([label]) => label);
  const warnings = effectFeatures.map(
    (label) => `CSS effect "${label}" has no direct native primitive and will be stored as a layer effect.`,
  );
  return { valid: errors.length === 0, errors, warnings, effectFeatures };
}

/** One search after the other: a single pattern would take quadratic time on HTML with many icons. */
function hasTextInSvg(html: string): boolean {
  let rest = html;
  for (const next of [/<svg(?!\w)/i, /<\s*text(?!\w)/i, /<\/\s*svg\s*>/i]) {
    const at = rest.search(next);
    if (at < 0) return false;
    rest = rest.slice(at + 1);
  }
  return true;
}
