import {
  containerTagOf,
  inlineStyle,
  type LayerNode,
  layerCssDeclarations,
  type ResolveIconSvg,
  serializeLayerToHtml,
  textTagOf,
} from '@varnok/canvas-core/interface';
import type { StageElements } from './stage-elements';

/** What drawing a layer needs of the view around it. */
export interface LayerDrawing {
  readonly elements: StageElements;
  readonly resolveIconSvg: ResolveIconSvg;
  /** The text layer that is edited in place; its words belong to the user until then. */
  readonly editedId: () => string | undefined;
}

const drawn = new WeakMap<Element, LayerNode>();

/**
 * Draws layers in their order into an element or shadow root. A layer whose
 * record is the one drawn already costs nothing, so an edit redraws its layer
 * and passes over all others. Elements stay the same as long as their tag fits:
 * one of them may hold the caret, or be under the pointer.
 */
export function drawLayers(parent: HTMLElement | ShadowRoot, layers: readonly LayerNode[], drawing: LayerDrawing) {
  const shown = layers.filter((layer) => layer.visible !== false);
  const ids = new Set(shown.map(({ id }) => id));
  for (const element of Array.from(parent.children)) {
    const record = drawn.get(element);
    if (record && !ids.has(record.id)) removeLayer(element, drawing);
  }
  let next = parent.firstElementChild;
  for (const layer of shown) {
    const present = drawing.elements.layerElement(layer.id);
    const isInPlace = present !== undefined && present === next;
    const element = drawLayer(present?.parentNode === parent ? present : undefined, layer, drawing);
    // It may be another element by now, where the old one stood.
    if (isInPlace) next = element.nextElementSibling;
    else parent.insertBefore(element, next);
  }
}

/** Draws one layer anew, though its record is the same: its icon has arrived, or it is edited. */
export function redrawLayer(id: string, drawing: LayerDrawing) {
  const element = drawing.elements.layerElement(id);
  const layer = element && drawn.get(element);
  if (!element || !layer) return;
  drawn.delete(element);
  const fresh = drawLayer(element, layer, drawing);
  drawn.set(fresh, layer);
}

/** Draws a layer where it stands as another record says, until it is drawn as its own. */
export function drawAs(layer: LayerNode, drawing: LayerDrawing) {
  const element = drawing.elements.layerElement(layer.id);
  if (element) drawLayer(element, layer, drawing);
}

/** After drawings of icons have arrived. */
export function redrawIcons(drawing: LayerDrawing) {
  const icons = Array.from(drawing.elements.layers()).filter(([, element]) => drawn.get(element)?.kind === 'icon');
  for (const [id] of icons) redrawLayer(id, drawing);
}

function drawLayer(present: Element | undefined, layer: LayerNode, drawing: LayerDrawing): Element {
  if (present && drawn.get(present) === layer) return present;
  let element = present;
  const fresh = emptyElement(layer, drawing);
  if (!element || element.localName !== fresh.localName) {
    element?.replaceWith(fresh);
    if (element) forget(element, drawing);
    element = fresh;
  } else if (element !== fresh) takeAttributes(element, fresh, drawing);
  if (layer.kind === 'frame') drawLayers(element as HTMLElement, layer.children, drawing);
  else if (layer.kind !== 'text') element.replaceChildren(...fresh.childNodes);
  else if (drawing.editedId() !== layer.id && (element.firstElementChild || element.textContent !== layer.content)) {
    element.textContent = layer.content;
  }
  drawn.set(element, layer);
  drawing.elements.addLayer(layer.id, element);
  return element;
}

function removeLayer(element: Element, drawing: LayerDrawing) {
  forget(element, drawing);
  element.remove();
}

/** Takes the element and all in it out of the register. */
export function forget(element: Element, drawing: LayerDrawing) {
  const layer = drawn.get(element);
  if (layer) drawing.elements.removeLayer(layer.id, element);
  if (layer?.kind === 'frame') for (const child of element.children) forget(child, drawing);
}

/** Texts and containers are built; all others are small and come from the markup that pictures are made of. */
function emptyElement(layer: LayerNode, { resolveIconSvg, editedId }: LayerDrawing): Element {
  if (layer.kind !== 'text' && layer.kind !== 'frame') {
    const element = fromMarkup(serializeLayerToHtml(layer, { resolveIconSvg }));
    if (layer.kind === 'shape') element.setAttribute('data-shape', layer.shape);
    return element;
  }
  const name = layer.kind === 'text' ? textTagOf(layer.tag) : containerTagOf(layer.tag);
  // A button takes the space bar for a press.
  const isEditedButton = name === 'button' && editedId() === layer.id;
  const element = document.createElement(isEditedButton ? 'div' : name);
  if (isEditedButton) element.role = 'textbox';
  else if (name === 'button') element.setAttribute('type', 'button');
  identify(element, layer);
  element.style.cssText = inlineStyle(layerCssDeclarations(layer));
  return element;
}

function identify(element: Element, { id, name, kind }: LayerNode) {
  element.setAttribute('data-layer-id', id);
  element.setAttribute('data-layer-name', name);
  element.setAttribute('data-layer-kind', kind);
}

/** Safe by its writer, which leaves out whatever could run or load something. */
function fromMarkup(html: string): Element {
  const template = document.createElement('template');
  template.innerHTML = html;
  return template.content.firstElementChild ?? document.createElement('div');
}

/** Gives an element the looks of another, without a drag that moves it being lost. */
function takeAttributes(element: Element, fresh: Element, { elements }: LayerDrawing) {
  const keeps = ['contenteditable', 'class'];
  for (const name of element.getAttributeNames()) {
    if (!fresh.hasAttribute(name) && !keeps.includes(name)) element.removeAttribute(name);
  }
  for (const { name, value } of fresh.attributes) {
    if (element.getAttribute(name) !== value) element.setAttribute(name, value);
  }
  elements.styled(element as HTMLElement);
}
