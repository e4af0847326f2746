import { LexicalComposer } from '@lexical/react/LexicalComposer';
import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext';
import { ContentEditable } from '@lexical/react/LexicalContentEditable';
import { LexicalErrorBoundary } from '@lexical/react/LexicalErrorBoundary';
import { createEmptyHistoryState, HistoryPlugin } from '@lexical/react/LexicalHistoryPlugin';
import { PlainTextPlugin } from '@lexical/react/LexicalPlainTextPlugin';
import { dropCaret, insertPlainText, keepLinesApart } from '@varnok/shell/composer/plain-text';
import { useNewest } from '@varnok/shell/lib/newest';
import {
  $addUpdateTag,
  $getRoot,
  $getSelection,
  $isRangeSelection,
  $setSelection,
  CLEAR_HISTORY_COMMAND,
  COMMAND_PRIORITY_HIGH,
  COPY_COMMAND,
  CUT_COMMAND,
  CUT_TAG,
  FOCUS_COMMAND,
  KEY_DOWN_COMMAND,
  type LexicalEditor,
  mergeRegister,
  PASTE_COMMAND,
  PASTE_TAG,
  SELECTION_CHANGE_COMMAND,
} from 'lexical';
import { type ReactNode, type Ref, useEffect, useImperativeHandle, useLayoutEffect, useState } from 'react';
import { readComposerClipboard, writeComposerClipboard } from '../../message/clipboard';
import { type AttachmentBlock, isAttachmentBlock } from '../../message/composer-tokens';
import {
  type ComposerValue,
  documentKey,
  sliceComposerValue,
  startsWithGoal,
  type TokenBlock,
} from '../../message/composer-value';
import { ComposerBlockNode, isBlockNode, removeToken } from './block-node';
import { insertBlockAt, insertComposerValue, insertSpacedText, replaceQuery, setEditorValue } from './insertion';
import { selectTokensByPointer } from './pointer-selection';
import {
  currentEditorValue,
  isOnGoalLine,
  keepCaretBehindGoal,
  keepCaretOutOfBlock,
  lastEditorSelection,
  leadingGoalNode,
  readComposerValue,
  restoreSelection,
  selectionOffsets,
  selectTextRange,
} from './selection';
import { AttachmentPreviewContext } from './token-view';
import { wrapInlineText } from './token-wrapping';
import { type ComposerTrigger, detectTrigger } from './trigger';
import '@varnok/shell/composer/composer-editor.css';

/** What the owner may do to the text; each call is one step of the undo history. */
export interface ComposerEditorHandle {
  focus(): void;
  setValue(value: ComposerValue): void;
  /** With a query, the block takes its place. */
  insertBlock(block: TokenBlock, query?: ComposerTrigger): void;
  /** The text up to the caret, which finds the place again after more was typed behind it. */
  before(): string | undefined;
  /** At the caret, or behind the text `before` them, while the caret stays with what is being typed. */
  insertAttachments(blocks: readonly TokenBlock[], before?: string): void;
  /** By the id of an image or the path of a document. */
  removeAttachment(key: string): void;
  insertText(text: string): void;
  clearQuery(query: ComposerTrigger): void;
  /** What stands before the caret, and where. */
  query(): ComposerTrigger | null;
}

interface Callbacks {
  onChange: (value: ComposerValue) => void;
  onQuery: (query: ComposerTrigger | null) => void;
  /** Sees every key before the editor; preventing the default takes it. */
  onKeyDown: (event: KeyboardEvent) => void;
  /** Sees every paste before the editor; preventing the default takes it. */
  onPaste: (event: ClipboardEvent) => void;
}

interface ComposerEditorProps extends Callbacks {
  /** Shown at mount; later values come through the handle. */
  initial: ComposerValue;
  placeholder: string;
  ariaLabel: string;
  readOnly?: boolean;
  /** Id of the row that the keys move through while a pop-up is open. */
  activeOption?: string;
  /** Lies over the field and hides its text. */
  overlay?: ReactNode;
  attachmentPreviews: ReadonlyMap<string, string>;
  ref: Ref<ComposerEditorHandle>;
}

const editorConfig = {
  namespace: 'varnok-code-composer',
  nodes: [ComposerBlockNode],
  theme: { paragraph: 'composer-p' },
  onError(error: Error) {
    throw error;
  },
};

export function ComposerEditor({ attachmentPreviews, ...field }: ComposerEditorProps) {
  return (
    <AttachmentPreviewContext value={attachmentPreviews}>
      <LexicalComposer initialConfig={editorConfig}>
        <EditorField {...field} />
      </LexicalComposer>
    </AttachmentPreviewContext>
  );
}

function EditorField(props: Omit<ComposerEditorProps, 'attachmentPreviews'>) {
  const { initial, placeholder, ariaLabel, readOnly = false, activeOption, overlay, ref } = props;
  const [editor] = useLexicalComposerContext();
  const [history] = useState(createEmptyHistoryState);
  const callbacks = useNewest<Callbacks>(props);

  useImperativeHandle(ref, () => editorHandle(editor), [editor]);

  useEffect(() => {
    editor.update(
      () => {
        setEditorValue(initial);
        $setSelection(null);
      },
      { discrete: true },
    );
    editor.dispatchCommand(CLEAR_HISTORY_COMMAND, undefined);
    return mergeRegister(listen(editor, callbacks), selectTokensByPointer(editor), wrapInlineText(editor));
    // oxlint-disable-next-line react/exhaustive-deps -- the initial value counts at mount alone
  }, [editor]);

  // At once: whoever gives the field back may bring the keyboard, too.
  useLayoutEffect(() => editor.setEditable(!readOnly), [editor, readOnly]);

  return (
    <div className="composer-field-wrap" data-covered={overlay ? '' : undefined}>
      <PlainTextPlugin
        contentEditable={
          <ContentEditable
            className="composer-editor"
            aria-label={ariaLabel}
            ariaActiveDescendant={activeOption}
            aria-placeholder={placeholder}
            placeholder={<div className="composer-placeholder">{placeholder}</div>}
          />
        }
        ErrorBoundary={LexicalErrorBoundary}
      />
      <HistoryPlugin externalHistoryState={history} />
      {overlay && <div className="composer-overlay">{overlay}</div>}
    </div>
  );
}

function editorHandle(editor: LexicalEditor): ComposerEditorHandle {
  /** Pop-ups may have had the focus: the caret goes back to where it was. */
  const atCaret = (change: () => void) => {
    editor.update(
      () => {
        restoreSelection(editor);
        change();
      },
      { discrete: true },
    );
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
    before: () =>
      editor.getEditorState().read(
        () => {
          const read = readComposerValue();
          return $isRangeSelection($getSelection()) ? read.value.text.slice(0, selectionOffsets(read).end) : undefined;
        },
        { editor },
      ),
    insertAttachments: (blocks, before) =>
      atCaret(() => {
        const read = readComposerValue();
        const { text } = read.value;
        const caret = selectionOffsets(read).end;
        const place = before !== undefined && text.startsWith(before) ? before.length : caret;
        const [first] = read.value.blocks;
        const at = startsWithGoal(read.value) && first ? Math.max(place, first.end) : place;
        selectTextRange(at);
        for (const block of blocks) insertBlockAt(block);
        if (caret > at) selectTextRange(caret + readComposerValue().value.text.length - text.length);
      }),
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

/** Tells the owner what happens, and lets tokens behave like letters. */
function listen(editor: LexicalEditor, owner: () => Callbacks) {
  return mergeRegister(
    editor.registerUpdateListener(({ editorState, dirtyElements, dirtyLeaves }) => {
      if (dirtyElements.size === 0 && dirtyLeaves.size === 0) return;
      const { value, query } = editorState.read(() => ({ value: currentEditorValue(), query: detectTrigger() }), {
        editor,
      });
      owner().onChange(value);
      owner().onQuery(query);
    }),
    editor.registerCommand(
      SELECTION_CHANGE_COMMAND,
      () => {
        const selection = $getSelection();
        if (editor.isComposing() || !$isRangeSelection(selection)) return false;
        keepCaretOutOfBlock(selection);
        keepCaretBehindGoal(selection);
        const settled = $getSelection();
        if ($isRangeSelection(settled)) lastEditorSelection.set(editor, settled.clone());
        owner().onQuery(detectTrigger());
        return false;
      },
      COMMAND_PRIORITY_HIGH,
    ),
    editor.registerCommand(
      FOCUS_COMMAND,
      () => {
        // Whoever comes by the keyboard would stand before the first word.
        if (editor.getRootElement()?.matches(':active')) return false;
        restoreSelection(editor);
        $setSelection($getSelection()?.clone() ?? null);
        return false;
      },
      COMMAND_PRIORITY_HIGH,
    ),
    editor.registerCommand(
      KEY_DOWN_COMMAND,
      (event) => {
        owner().onKeyDown(event);
        return event.defaultPrevented || goToGoalEnd(event);
      },
      COMMAND_PRIORITY_HIGH,
    ),
    keepLinesApart(editor),
    editor.registerCommand(PASTE_COMMAND, (event) => paste(event, owner().onPaste), COMMAND_PRIORITY_HIGH),
    editor.registerCommand(COPY_COMMAND, copy, COMMAND_PRIORITY_HIGH),
    editor.registerCommand(
      CUT_COMMAND,
      (event) => {
        if (!copy(event)) return false;
        const selection = $getSelection();
        if (editor.isEditable() && $isRangeSelection(selection)) {
          $addUpdateTag(CUT_TAG);
          selection.removeText();
        }
        return true;
      },
      COMMAND_PRIORITY_HIGH,
    ),
  );
}

/** Home on the line of a goal stops behind the goal. */
function goToGoalEnd(event: KeyboardEvent): boolean {
  const selection = $getSelection();
  if (event.key !== 'Home' || event.shiftKey || !$isRangeSelection(selection) || !isOnGoalLine(selection)) return false;
  event.preventDefault();
  leadingGoalNode()?.selectNext(0, 0);
  return true;
}

function copy(event: ClipboardEvent | KeyboardEvent | null): boolean {
  if (!(event instanceof ClipboardEvent) || !event.clipboardData) return false;
  const read = readComposerValue();
  const { start, end } = selectionOffsets(read);
  if (start === end) return false;
  event.preventDefault();
  writeComposerClipboard(event.clipboardData, sliceComposerValue(read.value, start, end));
  return true;
}

function paste(event: unknown, onPaste: Callbacks['onPaste']): boolean {
  if (!(event instanceof ClipboardEvent) || !event.clipboardData) return false;
  onPaste(event);
  if (event.defaultPrevented) return true;
  const value = readComposerClipboard(event.clipboardData);
  const text = event.clipboardData.getData('text/plain');
  if (!value && text === '') return false;
  event.preventDefault();
  // One step of the undo history, apart from the typing before it.
  $addUpdateTag(PASTE_TAG);
  if (value) insertComposerValue(value);
  else insertPlainText(text);
  return true;
}
