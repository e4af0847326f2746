import {
  type CanvasDocument,
  findFrameInDoc,
  findLayerInDoc,
  type LayerNode,
  type LayerPatch,
} from '@varnok/canvas-core/interface';
import type { CanvasParts, DraftText } from '../state/canvas-state';
import { keepWords, releaseWords } from '../state/kept-words';
import { plainText, type Selected, selectedIn, selectionOf, textIn, withoutLastEnds } from './editable-text';
import { redrawLayer } from './layer';
import { hasGround } from './measured-box';

interface TextEdit {
  readonly id: string;
  readonly element: HTMLElement;
  /** The words as the user found them; an agent may have written others since. */
  readonly before: string;
  readonly stop: AbortController;
  /** Where the words go if somebody takes the layer away meanwhile. */
  readonly place: TextPlace;
  /** As it was last drawn with the caret in the text. */
  doc: CanvasDocument | undefined;
  /** What was selected when a newer document took the caret away. */
  selected?: Selected;
}

type TextPlace = Omit<DraftText, 'text' | 'color'>;

/** One for each view at most. */
const edits = new WeakMap<CanvasParts['store'], TextEdit>();

/** Lets the user write in a text layer where it stands. `commit` is called when the caret leaves it. */
export function beginTextEdit(parts: CanvasParts, id: string, commit: () => void, last?: TextEdit) {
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
  if (last) element.textContent = textIn(last.element);
  const stop = new AbortController();
  const { before, place } = last ?? { before: plainText(element), place: placeOf(parts, id, element) };
  const edit: TextEdit = { id, element, before, stop, place, doc: store.getState().doc };
  edits.set(store, edit);
  const { signal } = stop;
  const leave = () => {
    // Drawing a newer document may take the caret away; `followTextEdit` then gives it back.
    if (edit.doc === store.getState().doc) commit();
    else edit.selected = selectedIn(element);
  };
  element.addEventListener('blur', leave, { signal });
  const keep = () =>
    keepWords(props().canvasId, { layerId: id, box: { ...place, color: '', text: plainText(element) } });
  element.addEventListener('input', keep, { signal });
  if (last) keep();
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
  const words = element.firstChild;
  if (last && words) {
    const end = textIn(element).length;
    const [from, to] = last.selected ?? [end, end];
    selectionOf(element)?.setBaseAndExtent(words, Math.min(from, end), words, Math.min(to, end));
  } else selectionOf(element)?.selectAllChildren(element);
}

/** Whether the caret stands between the letters. In a text that was only looked at all of them are still selected. */
export function hasCaret({ store }: CanvasParts): boolean {
  const element = edits.get(store)?.element;
  return Boolean(element && selectionOf(element)?.isCollapsed);
}

/** Adds words to the text that is edited, and lets the user go on behind them. */
export function writeBehind({ store }: CanvasParts, words: string) {
  const element = edits.get(store)?.element;
  const selection = element && selectionOf(element);
  if (!selection) return;
  element.append(words);
  selection.selectAllChildren(element);
  selection.collapseToEnd();
}

/** After a newer document was drawn: somebody else may have moved the text in which the user writes, or drawn it anew. */
export function followTextEdit(parts: CanvasParts, commit: () => void) {
  const { store, elements } = parts;
  const { doc } = store.getState();
  const edit = edits.get(store);
  if (!edit || !doc || edit.doc === doc) return;
  const { id, element, stop } = edit;
  const root = element.getRootNode();
  if (elements.layerElement(id) === element && root instanceof ShadowRoot && root.activeElement === element) {
    edit.doc = doc;
    return;
  }
  const nextId = findLayerInDoc(doc, id) ? id : redrawnText(edit, doc);
  if (nextId !== undefined && elements.layerElement(nextId)) {
    stop.abort();
    beginTextEdit(parts, nextId, commit, edit);
  } else commit();
}

/** The one new text of its frame that says what the old one said. */
function redrawnText({ id, doc: last }: TextEdit, doc: CanvasDocument): string | undefined {
  const old = last && findLayerInDoc(last, id);
  const frame = old?.frame && findFrameInDoc(doc, old.frame.id)?.frame;
  if (!last || !frame || old.layer.kind !== 'text') return undefined;
  const { content } = old.layer;
  const alike = (layer: LayerNode): string[] => {
    if (layer.kind === 'frame') return layer.children.flatMap(alike);
    return layer.kind === 'text' && layer.content === content && !findLayerInDoc(last, layer.id) ? [layer.id] : [];
  };
  const [found, ...others] = frame.children.flatMap(alike);
  return others.length === 0 ? found : undefined;
}

function placeOf({ store, elements }: CanvasParts, id: string, element: Element): TextPlace {
  const { doc } = store.getState();
  const frame = doc && findLayerInDoc(doc, id)?.frame;
  const { x, y, width } = elements.measure(element) ?? { x: 0, y: 0, width: 0 };
  const [pageX, pageY] = [Math.round(x), Math.round(y)];
  return {
    targetFrameId: frame?.id ?? null,
    x: pageX - (frame?.x ?? 0),
    y: pageY - (frame?.y ?? 0),
    pageX,
    pageY,
    width: Math.max(40, Math.ceil(width)),
  };
}

/** What the user made of a text. */
interface TextChange {
  readonly patch: LayerPatch;
  /** Nothing of the layer would be seen any more. */
  readonly isGone: boolean;
  /** The same words, for when there is no such layer any more. */
  readonly newText: Omit<DraftText, 'color'>;
}

/** Ends the editing, if there is any. Answers the change that the user made. */
export function endTextEdit({ store, drawing, props }: CanvasParts): TextChange | undefined {
  const edit = edits.get(store);
  if (!edit) return undefined;
  const { id, element, before, stop, place } = edit;
  edits.delete(store);
  stop.abort();
  releaseWords(props().canvasId);
  const written = textIn(element);
  const text = withoutLastEnds(written);
  store.setState({ editingId: undefined });
  element.removeAttribute('contenteditable');
  // While it can be written in, the browser keeps every line end.
  const patch = wordsPatch(id, text, element);
  element.classList.remove('cv-layer-editing');
  if (element.matches(':focus')) element.blur();
  const isGone = !text.trim() && !isSeenEmpty(element);
  // Brings back what the layer says by now, and its own element.
  redrawLayer(id, drawing);
  return text === before ? undefined : { isGone, patch, newText: { ...place, text: written } };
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

/** What a button looks like without any style of its own. Its size stays open: it grows with the words. */
function buttonLook(button: Element): string {
  const style = getComputedStyle(button);
  // Only there a button would be stretched as other elements are.
  const isItem = /flex|grid/.test(getComputedStyle(button.parentElement ?? button).display);
  const properties = ['display', 'padding', 'border', 'background-color', 'color', 'font', 'text-align', 'box-sizing'];
  const look = properties.map((name) => `${name}: ${style.getPropertyValue(name)}; `).join('');
  return `${look}width: ${isItem ? 'auto' : 'fit-content'}; align-content: center; `;
}
