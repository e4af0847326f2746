/** What the interface takes of the canvas core; nothing here may reach a Node module. */
export { contrastRatio } from './audit/contrast';
export type { CanvasReviewHead } from './audit/write-reviews';
export type { VariantBatchItem, VariantBatchState, VariantDestination } from './design/variant-runner';
export { CanvasError, type CanvasErrorCode } from './document/canvas-error';
export { type CanvasReference, canvasUri, canvasUriSource, parseCanvasUri } from './document/canvas-uri';
export { extractDocumentIcons } from './document/document-icons';
export {
  type FrameLocation,
  findFrameInDoc,
  findItemInDoc,
  findLayerInDoc,
  isFrameLocation,
  type LayerLocation,
  parentIdOf,
} from './document/find-layer';
export { makeId } from './document/ids';
export { getLayerNumericBounds, parsePx, readLineHeight } from './document/layer-box';
export { mergeCanvasTokens, type PartialTokens } from './document/new-document';
export { countCanvasItems, getPageItems, hasCanvasContent, type PageItem } from './document/page-items';
export type * from './document/types';
export { keepDocument } from './document/versions';
export { type CopyItem, copyItems, type Drops, LAYER_OFFSET, type Offset } from './engine/copies';
export type { CreateFrameInput, CreateLayerInput } from './engine/create-and-delete';
export type { GroupInput } from './engine/groups';
export type { IconToPathInput } from './engine/icon-to-path';
export type { IconPatch, LayerPatch, PathPatch } from './engine/plan-edits';
export type { Reorder } from './engine/reorder';
export { CanvasSessionEngine } from './engine/session-engine';
export type { PreservedChange } from './engine/undo-turn';
export type { WriteMeta, WriteResult } from './engine/write-guards';
export { extractDocumentFontFamilies } from './fonts-and-icons/font-families';
export { bareDrawing, cleanIconName, iconKey, safeDrawing, wrapSvg } from './fonts-and-icons/icon-drawing';
export {
  type Declaration,
  frameCssDeclarations,
  inlineStyle,
  layerCssDeclarations,
  renderStrokeAndShadowDecls,
  resolveLineRenderProps,
} from './markup/css-declarations';
export { CANVAS_BASE_RESET_CSS, serializePseudoCssForLayers, serializeTokensToCss } from './markup/document-css';
export { extractIconsFromHtml, prepareIconsInHtml, type ResolveIconSvg } from './markup/icon-tags';
export { serializeLayerToHtml, stripPageRootPosition } from './markup/layer-html';
export { containerTagOf, textTagOf } from './markup/layer-tags';
export {
  drawablePrimitives,
  escapeHtml,
  FORBIDDEN_ELEMENTS,
  inertStyles,
  isInnerAddress,
  isSafeCssValue,
} from './markup/safe-markup';
export { sectionStyles } from './markup/section-styles';
export { type SubsetCheckResult, validateHtmlCssSubset } from './markup/subset-check';
export { SVG_PRIMITIVE_TAGS } from './markup/svg-shapes';
export type * from './mcp/records';
export type * from './storage/records';
