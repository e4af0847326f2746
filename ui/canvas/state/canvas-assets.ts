import {
  type CanvasDocument,
  extractDocumentFontFamilies,
  extractDocumentIcons,
  extractIconsFromHtml,
  iconKey,
} from '@varnok/canvas-core/interface';
import { desktop } from '@varnok/shell/bridge';
import { isMissingIcon } from '../stage/stage-icons';
import type { CanvasParts, CanvasState } from './canvas-state';

/** Asks the shell for fonts and icons that the document came to need. What doesn't come is drawn with what there is. */
export function followAssets({ store, props }: CanvasParts): () => void {
  let fontKey = '';
  let iconsKey = '';
  const askFonts = async (doc: CanvasDocument) => {
    const families = extractDocumentFontFamilies(doc).sort();
    const key = families.join('|');
    if (key === fontKey) return;
    fontKey = key;
    if (!key) return;
    const { css } = await desktop.canvas.ensureFonts(props().folder, families);
    if (key === fontKey) store.setState({ fontCss: css });
  };
  const askIcons = async ({ doc, previews }: CanvasState) => {
    const sections = [...previews.values()].flatMap((preview) => preview.sections);
    const wanted = [
      ...(doc ? extractDocumentIcons(doc) : []),
      ...sections.flatMap(({ html }) => extractIconsFromHtml(html)),
    ];
    const missing = new Map(wanted.filter(isMissingIcon).map((icon) => [iconKey(icon.catalog, icon.iconName), icon]));
    const key = [...missing.keys()].sort().join('|');
    if (key === iconsKey) return;
    iconsKey = key;
    if (!key) return;
    const { svgInnerMap } = await desktop.canvas.ensureIcons([...missing.values()]);
    const arrived = Object.entries(svgInnerMap);
    if (arrived.length > 0) store.setState(({ icons }) => ({ icons: new Map([...icons, ...arrived]) }));
  };
  const ignore = () => undefined;
  return store.subscribe((state, last) => {
    if (state.doc && state.doc !== last.doc) askFonts(state.doc).catch(ignore);
    if (state.doc !== last.doc || state.previews !== last.previews) askIcons(state).catch(ignore);
  });
}
