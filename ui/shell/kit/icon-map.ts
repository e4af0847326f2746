import lucide from '@iconify-json/lucide/icons.json';
import { bareDrawing } from '@varnok/canvas-core/interface';
import { ownGlyphs } from './own-glyphs';

/** Every name a drawing may have; a typing error does not compile. */
export type IconName = keyof typeof ownGlyphs | keyof typeof lucide.icons | keyof typeof lucide.aliases;

const own = new Map<string, string>(Object.entries(ownGlyphs));
const drawings = new Map(Object.entries(lucide.icons));
const aliases = new Map(Object.entries(lucide.aliases));

const glyphs = new Map<string, string | undefined>();

/**
 * The drawing inside a glyph's svg element. In a built page the icon set holds
 * only the names that stand in the sources.
 */
export function iconGlyph(name: string): string | undefined {
  if (!glyphs.has(name)) {
    const fromSet = drawings.get(name) ?? drawings.get(aliases.get(name)?.parent ?? '');
    glyphs.set(name, own.get(name) ?? (fromSet && bareDrawing(fromSet.body)));
  }
  return glyphs.get(name);
}

/** For names from elsewhere. */
export function isIconName(name: string): name is IconName {
  return iconGlyph(name) !== undefined;
}
