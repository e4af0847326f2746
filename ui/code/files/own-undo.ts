import { historyField } from '@codemirror/commands';
import {
  Annotation,
  Compartment,
  EditorState,
  type Extension,
  RangeSet,
  RangeValue,
  StateField,
  Transaction,
} from '@codemirror/state';
import type { EditorView } from '@codemirror/view';

/** Marks what comes from the file, not from the user. */
export const fromDisk = Annotation.define<true>();

class Others extends RangeValue {
  override startSide = 1;
  override endSide = -1;
}
const others = new Others();

/** What others have put into lines: words in place of the user's, for example. */
export const othersWords = StateField.define<RangeSet<Others>>({
  create: () => RangeSet.empty,
  update(words, transaction) {
    const moved = words.map(transaction.changes);
    if (!transaction.annotation(fromDisk)) return moved;
    const add: ReturnType<Others['range']>[] = [];
    transaction.changes.iterChanges((_fromA, _toA, from, to, { lines }) => {
      if (from < to && lines === 1) add.push(others.range(from, to));
    }, true);
    return moved.update({ add, sort: true });
  },
});

/** Holds the steps of a history that was set from outside. It has to stand before all other extensions. */
export const historyPlace = new Compartment();

/** Whoever takes back a sentence doesn't want to keep the one word in it that somebody else has corrected. */
export function dispatchWhole(transactions: readonly Transaction[], view: EditorView) {
  view.update(
    transactions.flatMap((each) => (each.isUserEvent('undo') || each.isUserEvent('redo') ? whole(each) : [each])),
  );
}

function whole(transaction: Transaction): Transaction[] {
  const { startState, changes } = transaction;
  const left: { from: number; to: number }[] = [];
  let end = -1;
  changes.iterChanges((from, to) => {
    if (from === to) return;
    if (end >= 0) {
      startState.field(othersWords).between(end, from, (first, last) => {
        if (first === end && last === from) left.push({ from: first, to: last });
      });
    }
    end = to;
  }, true);
  if (left.length === 0) return [transaction];
  const step = startState.update(transaction, { changes: left });
  // The steps behind this one were made for a text that still has those words, and would fail.
  const without = transaction.state.update({
    changes: startState.changes(left).map(changes),
    annotations: Transaction.addToHistory.of(false),
  });
  const behind = transaction.isUserEvent('undo') ? 'done' : 'undone';
  const steps = { ...stepsOf(step.state), [behind]: stepsOf(without.state)[behind] };
  return [step, step.state.update({ effects: historyPlace.reconfigure(historyOf(steps)) })];
}

/** What can be undone and redone, as the editor stores it. */
interface Steps {
  done: unknown;
  undone: unknown;
}

function stepsOf(state: EditorState): Steps {
  const { steps }: { steps: Steps } = state.toJSON({ steps: historyField });
  return steps;
}

function historyOf(steps: Steps): Extension {
  const { doc, selection } = EditorState.create().toJSON();
  const state = EditorState.fromJSON({ doc, selection, steps }, {}, { steps: historyField });
  return historyField.init(() => state.field(historyField));
}
