import {
  type CanvasDocument,
  extractDocumentFontFamilies,
  extractDocumentIcons,
  extractIconsFromHtml,
  iconKey,
} from '@varnok/canvas-core/interface';
import { desktop } from '@varnok/shell/bridge';
import type { CanvasParts, CanvasState } from '../state/canvas-state';
import { isMissingIcon } from './stage-icons';

/** Asks the shell for fonts and icons that the document came to need. What doesn't come is drawn with what there is. */
export function followAssets({ store, props }: Pick<CanvasParts, 'store' | 'props'>): () => void {
  let fontKey = '';
  let iconsKey = '';
  /** What failed is asked for again, too. */
  const forget = () => {
    fontKey = iconsKey = '';
  };
  const askFonts = async (doc: CanvasDocument) => {
    const families = extractDocumentFontFamilies(doc).sort();
    const key = families.join('|');
    if (key === fontKey) return;
    fontKey = key;
    if (!key) return;
    const { css, warnings } = await desktop.canvas.ensureFonts(props().folder, families);
    if (key !== fontKey) return;
    if (css !== store.getState().fontCss) store.setState({ fontCss: css });
    // One that is still on its way may be there at the next change.
    if (warnings.length > 0) fontKey = '';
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
    const { svgInnerMap, warnings } = await desktop.canvas.ensureIcons([...missing.values()]);
    if (warnings.length > 0 && key === iconsKey) iconsKey = '';
    const arrived = Object.entries(svgInnerMap);
    if (arrived.length > 0) store.setState(({ icons }) => ({ icons: new Map([...icons, ...arrived]) }));
  };
  const ask = (state: CanvasState) => {
    if (state.doc) askFonts(state.doc).catch(forget);
    askIcons(state).catch(forget);
  };
  const askAgain = () => ask(store.getState());
  window.addEventListener('focus', askAgain);
  const stop = store.subscribe((state, last) => {
    if (state.doc !== last.doc) ask(state);
    else if (state.previews !== last.previews) askIcons(state).catch(forget);
  });
  return () => {
    window.removeEventListener('focus', askAgain);
    stop();
  };
}
