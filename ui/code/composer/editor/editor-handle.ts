import { dropCaret } from '@varnok/shell/composer/plain-text';
import {
  $addUpdateTag,
  $getRoot,
  $getSelection,
  $isRangeSelection,
  $setSelection,
  CLEAR_HISTORY_COMMAND,
  type LexicalEditor,
  SKIP_DOM_SELECTION_TAG,
} from 'lexical';
import { type AttachmentBlock, isAttachmentBlock } from '../../message/composer-tokens';
import { type ComposerValue, documentKey, startsWithGoal, type TokenBlock } from '../../message/composer-value';
import { watchKeyboard } from '../dock-place';
import { isBlockNode, removeToken } from './block-node';
import { insertBlockAt, insertSpacedText, replaceQuery, setEditorValue } from './insertion';
import {
  currentEditorValue,
  lastEditorSelection,
  readComposerValue,
  restoreSelection,
  selectionOffsets,
  selectTextRange,
} from './selection';
import { type ComposerTrigger, detectTrigger } from './trigger';

export interface ComposerPlace {
  /** The text up to the caret, which finds the place again after more was typed behind it. */
  before: string | undefined;
  /** Whoever has turned elsewhere since goes on there. Absent, the composer takes the keyboard. */
  mayTakeKeyboard?: () => boolean;
}

/** What the owner may do to the text; each call is one step of the undo history. */
export interface ComposerEditorHandle {
  focus(): void;
  setValue(value: ComposerValue): void;
  /** With a query, the block takes its place. */
  insertBlock(block: TokenBlock, query?: ComposerTrigger): void;
  /** For attachments that are not there yet. */
  place(): ComposerPlace;
  /** At the caret, or at an earlier place, while the caret stays with what is being typed. */
  insertAttachments(blocks: readonly TokenBlock[], place?: ComposerPlace): void;
  /** By the id of an image or the key of a document. */
  removeAttachment(key: string): void;
  insertText(text: string): void;
  clearQuery(query: ComposerTrigger): void;
  /** What stands before the caret, and where. */
  query(): ComposerTrigger | null;
}

export function editorHandle(editor: LexicalEditor): ComposerEditorHandle {
  /** Pop-ups may have had the focus: the caret goes back to where it was. */
  const atCaret = (change: () => void, takesKeyboard = true) => {
    editor.update(
      () => {
        if (!takesKeyboard) $addUpdateTag(SKIP_DOM_SELECTION_TAG);
        restoreSelection(editor);
        change();
      },
      { discrete: true },
    );
    if (!takesKeyboard) return;
    editor.focus();
    requestAnimationFrame(() => showCaret(editor.getRootElement()));
  };
  /** The keyboard comes with the next update. */
  let isComing = false;
  return {
    focus() {
      isComing = true;
      editor.focus(() => (isComing = false));
    },
    setValue(value) {
      lastEditorSelection.delete(editor);
      const root = editor.getRootElement();
      const hasFocus = isComing || root === document.activeElement;
      editor.update(
        () => {
          const read = readComposerValue();
          const behind = read.value.text.slice(selectionOffsets(read).end);
          setEditorValue(value);
          if (!hasFocus) $setSelection(null);
          // Of words that came in front of what is being written, the caret takes no notice.
          else if (behind && value.text.endsWith(behind)) selectTextRange(value.text.length - behind.length);
          else $getRoot().selectEnd();
        },
        { discrete: true },
      );
      if (!hasFocus) dropCaret(root);
      if (value.text === '') editor.dispatchCommand(CLEAR_HISTORY_COMMAND, undefined);
    },
    insertBlock: (block, query) =>
      atCaret(() => {
        if (query) replaceQuery(query, () => insertBlockAt(block));
        else insertBlockAt(block);
      }),
    place: () =>
      editor.getEditorState().read(
        () => {
          const { text } = currentEditorValue();
          const before = $isRangeSelection($getSelection()) ? text.slice(0, selectionOffsets().end) : undefined;
          return { before, mayTakeKeyboard: watchKeyboard() };
        },
        { editor },
      ),
    insertAttachments: (blocks, place) =>
      atCaret(() => {
        const read = readComposerValue();
        const { text } = read.value;
        const caret = selectionOffsets(read).end;
        const from = place?.before !== undefined && text.startsWith(place.before) ? place.before.length : caret;
        const [first] = read.value.blocks;
        const at = startsWithGoal(read.value) && first ? Math.max(from, first.end) : from;
        selectTextRange(at);
        for (const block of blocks) insertBlockAt(block);
        if (caret > at) selectTextRange(caret + currentEditorValue().text.length - text.length);
      }, place?.mayTakeKeyboard?.()),
    removeAttachment: (key) =>
      editor.update(
        () => {
          const { pieces } = readComposerValue();
          const nodes = pieces.map(({ node }) => node).filter(isBlockNode);
          const found = nodes.find(({ block }) => isAttachmentBlock(block) && attachmentKey(block) === key);
          if (found) removeToken(found);
        },
        { discrete: true },
      ),
    insertText: (text) => atCaret(() => insertSpacedText(text)),
    clearQuery: (query) => atCaret(() => replaceQuery(query, () => {})),
    query: () =>
      editor.getEditorState().read(
        () => {
          const query = detectTrigger();
          return query && { ...query, at: selectionOffsets().start - query.text.length - 1 };
        },
        { editor },
      ),
  };
}

/** The editor looks before its tokens are drawn, when all of them still fit on one line. */
function showCaret(root: HTMLElement | null) {
  const selection = document.getSelection();
  if (!root || !selection?.rangeCount || !root.contains(selection.anchorNode)) return;
  const caret = selection.getRangeAt(0).getBoundingClientRect();
  const { top, bottom } = root.getBoundingClientRect();
  if (caret.bottom > bottom) root.scrollTop += caret.bottom - bottom;
  else if (caret.height > 0 && caret.top < top) root.scrollTop += caret.top - top;
}

function attachmentKey(block: AttachmentBlock): string {
  return block.kind === 'attachment-image' ? block.id : documentKey(block.file);
}
