import { historyField } from '@codemirror/commands';
import {
  type EditorSelection,
  EditorState,
  type Extension,
  type StateEffect,
  type Text,
  Transaction,
} from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { changeSetBetween, takeIn } from './edited-text';
import { dispatchWhole, historyPlace } from './own-undo';

interface LeftEditor {
  doc: Text;
  selection: EditorSelection;
  /** What can be undone and redone. */
  history: unknown;
  /** What was in sight; absent when nothing was scrolled. */
  place: StateEffect<unknown> | undefined;
}

const MOST = 30;
/** Characters of all texts together. */
const MOST_TEXT = 20_000_000;
/** By file, the last one left at the end. */
const left = new Map<string, LeftEditor>();

/** Noted while it scrolls: out of sight an editor stands at its top. */
const places = new WeakMap<EditorView, StateEffect<unknown>>();
const notePlace = EditorView.domEventObservers({
  scroll: (_event, view) => {
    if (view.scrollDOM.clientHeight > 0) places.set(view, view.scrollSnapshot());
  },
});
/** What others write meanwhile moves the lines that were in sight. */
const movePlace = EditorView.updateListener.of(({ view, changes }) => {
  const place = places.get(view)?.map(changes);
  if (place) places.set(view, place);
});

/** A preview, another product or a closed tab ends an editor. Its undo and the place in the text outlast it. */
export function leaveEditor(file: string, view: EditorView) {
  const { doc, selection } = view.state;
  left.delete(file);
  left.set(file, { doc, selection, history: view.state.field(historyField, false), place: places.get(view) });
  let length = 0;
  for (const [at, [path, editor]] of [...left].reverse().entries()) {
    length += editor.doc.length;
    if (at >= MOST || length > MOST_TEXT) left.delete(path);
  }
}

/** An editor as its user left that of the file. What others changed meanwhile isn't theirs to undo. */
export function returnToEditor(parent: HTMLElement, file: string, text: string, own: Extension): EditorView {
  const last = left.get(file);
  const history = historyPlace.of(last ? historyField.init(() => last.history) : []);
  const extensions = [history, notePlace, movePlace, own];
  if (!last) return new EditorView({ parent, doc: text, extensions, dispatchTransactions: dispatchWhole });
  const { doc, selection, place } = last;
  const then = EditorState.create({ doc, selection, extensions });
  const changes = changeSetBetween(doc.toString(), text);
  const { state } = then.update({ ...takeIn(then, changes), annotations: Transaction.addToHistory.of(false) });
  const view = new EditorView({ parent, state, dispatchTransactions: dispatchWhole });
  const now = place?.map(changes);
  if (now) places.set(view, now);
  return view;
}

/** Once it can be seen: hidden text can't be scrolled. */
export function showPlace(view: EditorView) {
  const place = places.get(view);
  if (place) view.dispatch({ effects: place });
}
