import { isPicture } from '../../markup/css-declarations';
import { splitTop } from './values';

/* A value that is given through a variable stands in its shorthand alone; the single properties are empty then. */

const SHORTHANDS = new Map([
  ['background-color', ['background']],
  ['background-image', ['background']],
  ['outline-color', ['outline']],
  ['text-decoration-color', ['text-decoration']],
  ['text-emphasis-color', ['text-emphasis']],
  ['-webkit-text-stroke-color', ['-webkit-text-stroke']],
  ['column-rule-color', ['column-rule']],
  ['font-family', ['font']],
  ['row-gap', ['gap']],
  ['column-gap', ['gap']],
]);
const CORNERS = ['top-left', 'top-right', 'bottom-right', 'bottom-left'];
/** Shorthands that give several properties of a kind a value each. */
const LISTS = /^(?:inset|gap|margin|padding|border-(?:color|radius))$/;
/** The place of a property in such a list. */
const PLACES = new Map([
  ['row-gap', 0],
  ['column-gap', 1],
]);
for (const [place, side] of ['top', 'right', 'bottom', 'left'].entries()) {
  const corner = `border-${CORNERS[place]}-radius`;
  SHORTHANDS.set(side, ['inset'])
    .set(`margin-${side}`, ['margin'])
    .set(`padding-${side}`, ['padding'])
    .set(`border-${side}-color`, ['border-color', `border-${side}`, 'border'])
    .set(corner, ['border-radius']);
  for (const name of [side, `margin-${side}`, `padding-${side}`, `border-${side}-color`, corner])
    PLACES.set(name, place);
}

/** What the shorthand in a style says about one of its properties; nothing where there is none. */
export function withinShorthand(style: CSSStyleDeclaration, property: string): string | undefined {
  const shorthand = SHORTHANDS.get(property)?.find((name) => style.getPropertyValue(name));
  if (!shorthand) return undefined;
  const text = style.getPropertyValue(shorthand);
  const words = splitTop(text, ' ');
  const place = PLACES.get(property);
  if (place !== undefined && LISTS.test(shorthand)) {
    // Round corners can have two radii each, behind a slash.
    return splitTop(text, '/').length > 1 ? '' : (words[place] ?? words[place - 2] ?? words[0]);
  }
  const layers = splitTop(text, ',');
  if (property === 'background-image') {
    const pictures = layers.map((layer) => splitTop(layer, ' ').find(isPicture) ?? 'none');
    return pictures.some(isPicture) ? pictures.join(', ') : '';
  }
  // Only the last one has a colour.
  if (property === 'background-color' && layers.length > 1) {
    return splitTop(layers.at(-1) ?? '', ' ').find((word) => word.includes('--cv-color-') && !isPicture(word)) ?? '';
  }
  // Among other values, only the name of its token tells which one it is.
  const token = property === 'font-family' ? '--cv-font-' : '--cv-color-';
  const [value = '', ...others] = words.filter((word) => word.includes(token) && !isPicture(word));
  return others.length > 0 || splitTop(text, ',').length > 1 ? '' : value;
}

const WITH_TOKEN = /(?<![\w-])([\w-]+)\s*:\s*([^;{}]*--cv-[^;{}!]*)/g;

/**
 * A rule that says something else for one side, as with `border` and then `border-left`, no longer
 * tells what it says for the others. Then it is what is written somewhere and comes to the same value.
 */
export function readShorthands(frame: Element): (property: string, value: string) => string {
  const styles = [...document.querySelectorAll('style')].map(({ textContent }) => textContent);
  const inline = [...frame.querySelectorAll('[style]')].map((element) => element.getAttribute('style'));
  const written = new Map([...[...styles, ...inline].join(';').matchAll(WITH_TOKEN)].map((match) => [match[0], match]));
  const found = new Map<string, string>();
  const probe = document.body.appendChild(document.createElement('i'));
  return (property, value) => {
    const key = `${property}:${value}`;
    let text = found.get(key);
    if (text !== undefined) return text;
    const match = [...written.values()].find(([, name = '', given = '']) => {
      if (!SHORTHANDS.get(property)?.includes(name)) return false;
      probe.style.cssText = `display: none; ${name}: ${given}`;
      return getComputedStyle(probe).getPropertyValue(property) === value;
    });
    text = (match && withinShorthand(probe.style, property)) ?? '';
    found.set(key, text);
    return text;
  };
}
