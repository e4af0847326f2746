import type { Declaration } from '../../markup/css-declarations';

/** Those whose property the browser doesn't know, or not with this value. */
export default function unknownCss(declarations: readonly Declaration[]): Declaration[] {
  return declarations.filter(([property, value]) => {
    // Asked for one value, browsers take no mark of importance behind it.
    return !CSS.supports(property, value.replace(/\s*!\s*important\s*$/i, ''));
  });
}
