import { findLayerInDoc, type LayerPatch } from '@varnok/canvas-core/interface';
import type { CanvasParts } from '../state/canvas-state';
import { keepWords, releaseWords } from '../state/kept-words';
import { redrawLayer } from './layer';
import { hasGround } from './measured-box';

interface TextEdit {
  readonly id: string;
  readonly element: HTMLElement;
  /** The words as the user found them; an agent may have written others since. */
  readonly before: string;
  readonly stop: AbortController;
}

/** One for each view at most. */
const edits = new WeakMap<CanvasParts['store'], TextEdit>();

/** Lets the user write in a text layer where it stands. `commit` is called when the caret leaves it. */
export function beginTextEdit(parts: CanvasParts, id: string, commit: () => void) {
  const { store, elements, drawing, props } = parts;
  store.setState({ selection: [id], editingId: id, hoverId: undefined });
  const old = elements.layerElement(id);
  const look = old?.localName === 'button' ? buttonLook(old) : '';
  // Its element may have to be another one for the time being.
  redrawLayer(id, drawing);
  const element = elements.layerElement(id);
  if (!(element instanceof HTMLElement)) {
    store.setState({ editingId: undefined });
    return;
  }
  element.style.cssText = `${look}${element.style.cssText}`;
  element.contentEditable = 'plaintext-only';
  element.classList.add('cv-layer-editing');
  const stop = new AbortController();
  edits.set(store, { id, element, before: plainText(element), stop });
  const { signal } = stop;
  element.addEventListener('blur', commit, { signal });
  const keep = () => keepWords(props().canvasId, { layerId: id, text: plainText(element) });
  element.addEventListener('input', keep, { signal });
  element.addEventListener(
    'keydown',
    (event) => {
      if (event.isComposing) return;
      const isDone = event.key === 'Enter' && !event.shiftKey;
      if (event.key !== 'Escape' && !isDone) return;
      event.preventDefault();
      event.stopPropagation();
      commit();
      parts.live.focusStage();
    },
    { signal },
  );
  element.focus({ preventScroll: true });
  selectionOf(element)?.selectAllChildren(element);
}

/** What the user made of a text. */
interface TextChange {
  readonly patch: LayerPatch;
  /** Nothing of the layer would be seen any more. */
  readonly isGone: boolean;
}

/** Ends the editing, if there is any. Answers the change that the user made. */
export function endTextEdit({ store, drawing, props }: CanvasParts): TextChange | undefined {
  const edit = edits.get(store);
  if (!edit) return undefined;
  const { id, element, before, stop } = edit;
  edits.delete(store);
  stop.abort();
  releaseWords(props().canvasId);
  const text = plainText(element);
  store.setState({ editingId: undefined });
  element.removeAttribute('contenteditable');
  // While it can be written in, the browser keeps every line end.
  const patch = wordsPatch(id, text, element);
  element.classList.remove('cv-layer-editing');
  if (element.matches(':focus')) element.blur();
  const isGone = !text.trim() && !isSeenEmpty(element);
  // Brings back what the layer says by now, and its own element.
  redrawLayer(id, drawing);
  return text === before ? undefined : { isGone, patch };
}

/** Gives a text other words. Where it would not show their line ends, it does from now on. */
export function wordsPatch(layerId: string, setText: string, element: Element | undefined): LayerPatch {
  const old = element && setText.includes('\n') ? getComputedStyle(element).whiteSpace : '';
  const whiteSpace = { normal: 'pre-wrap', nowrap: 'pre' }[old];
  return { layerId, setText, ...(whiteSpace && { setTypography: { whiteSpace } }) };
}

/** Whether a layer still shows where it is without words, as a badge of some size does. */
function isSeenEmpty(element: HTMLElement): boolean {
  element.replaceChildren();
  const { width, height } = element.getBoundingClientRect();
  if (width * height === 0) return false;
  return hasGround(getComputedStyle(element));
}

/** The edited layer is gone from the document. */
export function isEditedLayerGone({ store }: CanvasParts): boolean {
  const { doc, editingId } = store.getState();
  return doc !== undefined && editingId !== undefined && !findLayerInDoc(doc, editingId);
}

/** What was typed. Unlike `innerText` it doesn't take capitals from the style. */
export function plainText(element: Element): string {
  let text = '';
  const visit = (node: Node) => {
    if (node instanceof Text) text += node.data;
    else if (node instanceof HTMLBRElement) text += '\n';
    else for (const child of node.childNodes) visit(child);
  };
  visit(element);
  return text.replaceAll('\r\n', '\n').replace(/\n+$/, '');
}

/** The selection of a shadow root is its own in browsers that offer one. */
function selectionOf(element: Element): Selection | null {
  const root = element.getRootNode() as { getSelection?: () => Selection | null };
  return root.getSelection?.() ?? document.getSelection();
}

/** What a button looks like without any style of its own. Its size stays open: it grows with the words. */
function buttonLook(button: Element): string {
  const style = getComputedStyle(button);
  // Only there a button would be stretched as other elements are.
  const isItem = /flex|grid/.test(getComputedStyle(button.parentElement ?? button).display);
  const properties = ['display', 'padding', 'border', 'background-color', 'color', 'font', 'text-align', 'box-sizing'];
  const look = properties.map((name) => `${name}: ${style.getPropertyValue(name)}; `).join('');
  return `${look}width: ${isItem ? 'auto' : 'fit-content'}; align-content: center; `;
}
