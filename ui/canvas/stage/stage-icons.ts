import {
  cleanIconName,
  type IconCatalog,
  type IconRef,
  type ResolveIconSvg,
  wrapSvg,
} from '@varnok/canvas-core/interface';
import { iconGlyph } from '@varnok/shell/kit/icon-map';
import { ownGlyphs } from '@varnok/shell/kit/own-glyphs';

/** Our own drawings, which documents ask for by the catalog "varnok". */
const isOwnGlyph = (name: string) => Object.hasOwn(ownGlyphs, name);

/** The drawing that the page has itself. The icon set's has the same name as one of ours now and then. */
function pageGlyph(catalog: IconCatalog, name: string): string | undefined {
  return (catalog === 'varnok') === isOwnGlyph(name) ? iconGlyph(name) : undefined;
}

/** Icons that the shell has to be asked for. */
export const isMissingIcon = ({ catalog, iconName }: IconRef) => !pageGlyph(catalog, cleanIconName(iconName));

/** Draws icons from what the page and the shell have; one that is still on its way, or unknown, is a sign for itself. */
export function stageIcons(fetched: () => ReadonlyMap<string, string>): ResolveIconSvg {
  return (catalog, iconName, size, strokeWidth) => {
    const name = cleanIconName(iconName);
    const icons = fetched();
    const drawing =
      icons.get(`${catalog}:${name}`) ??
      icons.get(`lucide:${name}`) ??
      pageGlyph(catalog, name) ??
      iconGlyph('sparkles');
    return wrapSvg(drawing ?? '', size, strokeWidth);
  };
}
