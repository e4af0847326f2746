import { Annotation, RangeSet, RangeValue, StateField, type Transaction } from '@codemirror/state';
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

/** Whoever takes back a sentence doesn't want to keep the one word in it that somebody else has corrected. */
export function dispatchWhole(transactions: readonly Transaction[], view: EditorView) {
  view.update(transactions.map((each) => (each.isUserEvent('undo') || each.isUserEvent('redo') ? whole(each) : each)));
}

function whole(transaction: Transaction): Transaction {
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
  return left.length > 0 ? startState.update(transaction, { changes: left }) : transaction;
}
