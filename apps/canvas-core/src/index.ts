/** What the shell takes of the canvas core. */
export { isValidCanvasId } from './document/ids';
export { createCanvasDocument, emptyTokens } from './document/new-document';
export { layerName } from './engine/new-layers';
export type { CompiledSection, FrameChanges, WriteSectionsInput } from './engine/section-writes';
export type { TurnUndoResult } from './engine/session-engine';
export { buildFontFaceCss, type FontFaceRule } from './fonts-and-icons/font-face-css';
export { isAllowedFontLicense, parseFontFamilyList } from './fonts-and-icons/font-families';
export * from './interface';
export { type MarkupOptions, serializeFrameToHtmlCss, serializePageLayerToHtmlCss } from './markup/layer-html';
export { DOM_DISCOVER_FONTS_SCRIPT } from './render/page-scripts';
export { CanvasStore } from './storage/canvas-store';
export { canvasFontsDir, canvasProjectDir, projectHash } from './storage/project-folders';
