import { collapsed } from '../document/fields';
import type { LayerNode } from '../document/types';
import type { CanvasOp } from './apply-ops';
import type { UndoEntry } from './history';

export interface Text {
  readonly id: string;
  readonly content: string;
}

/** Of a text that nobody may miss. What the user wrote stands there whole, to be brought back. */
const LONGEST_QUOTE = 120;

export function textsIn(layers: readonly LayerNode[]): Text[] {
  return layers.flatMap((layer) => {
    if (layer.kind === 'frame') return textsIn(layer.children);
    return layer.kind === 'text' && collapsed(layer.content) ? [{ id: layer.id, content: layer.content }] : [];
  });
}

/** The texts whose words an op wrote, with these words. */
export function writtenTexts(op: CanvasOp): Text[] {
  if (op.kind === 'layer_add') return textsIn([op.layer]);
  if (op.kind === 'frame_add') return textsIn(op.frame.children);
  const isReworded = op.kind === 'layer_prop' && op.field === 'content';
  return isReworded ? [{ id: op.layerId, content: String(op.after) }] : [];
}

/** The texts of old layers whose words are nowhere in the new ones. */
export function lostTexts(old: readonly LayerNode[], written: readonly LayerNode[]): Text[] {
  const kept = collapsed(
    textsIn(written)
      .map(({ content }) => content)
      .join(' '),
  );
  return textsIn(old).filter(({ content }) => !holdsWords(kept, collapsed(content)));
}

/**
 * What an agent writes anew from memory may lack words that the user typed there, and nobody would
 * notice. The history tells who wrote what; of texts from before its beginning nobody knows it.
 */
export function replacedTexts(
  old: readonly LayerNode[],
  written: readonly LayerNode[],
  history: readonly UndoEntry[],
): string[] {
  const lost = lostTexts(old, written);
  if (lost.length === 0) return [];
  const writers = writersOf(lost, history);
  return lost.flatMap(({ id, content }) => {
    const writer = writers.get(id);
    if (writer === 'agent') return [];
    const whole = collapsed(content);
    if (writer === 'user') return [`Replaced the user's text “${whole}”`];
    const quote = whole.length > LONGEST_QUOTE ? `${whole.slice(0, LONGEST_QUOTE).trimEnd()}…` : whole;
    return [`Replaced an earlier text “${quote}”`];
  });
}

const LETTER = /[\p{L}\p{N}]/u;

/** Whether a text has these words, and not as a part of others: "9" is not in "19:30". */
function holdsWords(text: string, words: string): boolean {
  const [first = '', last = ''] = [words.at(0), words.at(-1)];
  for (let at = text.indexOf(words); at >= 0; at = text.indexOf(words, at + 1)) {
    const [before = '', after = ''] = [text[at - 1], text[at + words.length]];
    if (!(LETTER.test(before) && LETTER.test(first)) && !(LETTER.test(after) && LETTER.test(last))) return true;
  }
  return false;
}

/** Who last wrote the words of each text, as far as the history reaches. */
export function writersOf(texts: readonly Text[], history: readonly UndoEntry[]): Map<string, UndoEntry['actor']> {
  const open = new Set(texts.map(({ id }) => id));
  const writers = new Map<string, UndoEntry['actor']>();
  for (let at = history.length - 1; at >= 0 && open.size > 0; at -= 1) {
    const entry = history[at];
    for (const { id } of entry?.ops.flatMap(writtenTexts) ?? []) {
      if (entry && open.delete(id)) writers.set(id, entry.actor);
    }
  }
  return writers;
}
