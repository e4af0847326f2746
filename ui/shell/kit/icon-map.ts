import lucide from '@iconify-json/lucide/icons.json';
import { ownGlyphs } from './own-glyphs';

/** Every name a drawing may have; a typing error does not compile. */
export type IconName = keyof typeof ownGlyphs | keyof typeof lucide.icons | keyof typeof lucide.aliases;

const own = new Map<string, string>(Object.entries(ownGlyphs));
const drawings = new Map(Object.entries(lucide.icons));
const aliases = new Map(Object.entries(lucide.aliases));

/** What the wrapper sets for every glyph. Left in, it would win over the wrapper. */
const WRAPPED =
  / (?:fill="none"|stroke="currentColor"|stroke-linecap="round"|stroke-linejoin="round"|stroke-width="2")/g;

const glyphs = new Map<string, string | undefined>();

/**
 * The drawing inside a glyph's svg element. In a built page the icon set holds
 * only the names that stand in the sources.
 */
export function iconGlyph(name: string): string | undefined {
  if (!glyphs.has(name)) {
    const fromSet = drawings.get(name) ?? drawings.get(aliases.get(name)?.parent ?? '');
    glyphs.set(name, own.get(name) ?? fromSet?.body.replace(WRAPPED, ''));
  }
  return glyphs.get(name);
}
