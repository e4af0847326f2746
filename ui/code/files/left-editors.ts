import { historyField } from '@codemirror/commands';
import { type EditorSelection, EditorState, type Extension, type Text, Transaction } from '@codemirror/state';
import { EditorView, type EditorViewConfig } from '@codemirror/view';
import { changeSetBetween } from './edited-text';

interface LeftEditor {
  doc: Text;
  selection: EditorSelection;
  /** What can be undone and redone. */
  history: unknown;
}

const MOST = 30;
/** By file, the last one left at the end. */
const left = new Map<string, LeftEditor>();

/** A preview, another product or a closed tab ends an editor. Its undo and the place in the text outlast it. */
export function leaveEditor(file: string, { state }: EditorView) {
  left.delete(file);
  left.set(file, { doc: state.doc, selection: state.selection, history: state.field(historyField, false) });
  const [oldest] = left.keys();
  if (left.size > MOST && oldest !== undefined) left.delete(oldest);
}

/** The file's text in a new editor, as its user left it. What others changed meanwhile isn't theirs to undo. */
export function returnToEditor(file: string, text: string, extensions: Extension): EditorViewConfig {
  const last = left.get(file);
  if (!last) return { doc: text, extensions };
  const { doc, selection, history } = last;
  const then = EditorState.create({ doc, selection, extensions: [historyField.init(() => history), extensions] });
  const changes = changeSetBetween(doc.toString(), text);
  const { state } = then.update({ changes, annotations: Transaction.addToHistory.of(false) });
  return { state, scrollTo: EditorView.scrollIntoView(state.selection.main.head, { y: 'center' }) };
}
