/*
 * Mounts a Lexical plain-text field whose content is a draft of text and tokens, and connects it
 * with its owner. The starting draft is loaded once at mount, before the listeners are registered;
 * afterwards changes from outside go through the handle, and changes in the field come back
 * through the callbacks. Lexical's commands for keys, focus, selection and the clipboard pass
 * through listen first, which lets the owner take an event, keeps the caret in allowed places and
 * then leaves the rest to Lexical.
 */
import { LexicalComposer } from '@lexical/react/LexicalComposer';
import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext';
import { ContentEditable } from '@lexical/react/LexicalContentEditable';
import { LexicalErrorBoundary } from '@lexical/react/LexicalErrorBoundary';
import { createEmptyHistoryState, HistoryPlugin } from '@lexical/react/LexicalHistoryPlugin';
import { PlainTextPlugin } from '@lexical/react/LexicalPlainTextPlugin';
import { insertPlainText, keepLinesApart } from '@varnok/shell/composer/plain-text';
import { useNewest } from '@varnok/shell/lib/newest';
import {
  $addUpdateTag,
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
import { type ComposerValue, sliceComposerValue } from '../../message/composer-value';
import { ComposerBlockNode } from './block-node';
import { type ComposerEditorHandle, editorHandle } from './editor-handle';
import { insertComposerValue, setEditorValue } from './insertion';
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
} from './selection';
import { AttachmentPreviewContext } from './token-view';
import { wrapInlineText } from './token-wrapping';
import { type ComposerTrigger, detectTrigger } from './trigger';
import '@varnok/shell/composer/composer-editor.css';

interface Callbacks {
  /**
   * Called after updates that touch the content, but not for the initial draft or for mere moves
   * of the caret.
   */
  onChange: (value: ComposerValue) => void;
  /**
   * Comes after content updates and after moves of the caret, so the same query can arrive more
   * than once; null means that nothing is being asked for now.
   */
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
  // Lexical hands over errors from its updates here; throwing them again keeps a failed update
  // from passing unnoticed.
  onError(error: Error) {
    throw error;
  },
};

/**
 * The previews travel by context because the tokens are drawn by Lexical, not by the field itself.
 * The editable flag in the config counts at mount alone; EditorField follows later changes of
 * readOnly.
 */
export function ComposerEditor({ attachmentPreviews, ...field }: ComposerEditorProps) {
  return (
    <AttachmentPreviewContext value={attachmentPreviews}>
      <LexicalComposer initialConfig={{ ...editorConfig, editable: !field.readOnly }}>
        <EditorField {...field} />
      </LexicalComposer>
    </AttachmentPreviewContext>
  );
}

function EditorField(props: Omit<ComposerEditorProps, 'attachmentPreviews'>) {
  const { initial, placeholder, ariaLabel, readOnly = false, activeOption, overlay, ref } = props;
  const [editor] = useLexicalComposerContext();
  // Passed as a function, so the history is made once and survives every later render.
  const [history] = useState(createEmptyHistoryState);
  // The listeners are registered once per editor, so they ask for the callbacks at each event
  // instead of holding those of the first render.
  const callbacks = useNewest<Callbacks>(props);

  useImperativeHandle(ref, () => editorHandle(editor), [editor]);

  // The order matters. The discrete update is committed at once, so clearing the history
  // afterwards really covers it, and undo cannot go back to an empty field. The listeners come
  // last, or the owner would be told of its own initial draft as a change.
  useEffect(() => {
    editor.update(
      () => {
        setEditorValue(initial);
        // With a selection left in place, Lexical would move the browser's selection into the
        // field, though nobody has gone there yet.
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

/** Tells the owner what happens, and lets tokens behave like letters. */
function listen(editor: LexicalEditor, owner: () => Callbacks) {
  return mergeRegister(
    editor.registerUpdateListener(({ editorState, dirtyElements, dirtyLeaves }) => {
      // Mere moves of the caret change no nodes; their query is reported by the selection command
      // below.
      if (dirtyElements.size === 0 && dirtyLeaves.size === 0) return;
      // Both are read from the same state, so the query fits the value that the owner gets just
      // before it.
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
        // Moving the caret during a composition would break off the word that the input method is
        // working on.
        if (editor.isComposing() || !$isRangeSelection(selection)) return false;
        keepCaretOutOfBlock(selection);
        keepCaretBehindGoal(selection);
        // The two calls above may have moved the caret, so the selection is read again before it
        // is remembered. A copy is kept, because Lexical goes on changing its own object.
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
        // A pressed pointer sets the caret itself and has already been let through above; any
        // other focus returns to the remembered place.
        restoreSelection(editor);
        // Setting a fresh copy marks the selection as changed, so that Lexical writes it to the
        // browser even if it is the same as before.
        $setSelection($getSelection()?.clone() ?? null);
        return false;
      },
      COMMAND_PRIORITY_HIGH,
    ),
    editor.registerCommand(
      KEY_DOWN_COMMAND,
      (event) => {
        owner().onKeyDown(event);
        // True stops Lexical's own handling, so a key that the owner took, such as Enter in a
        // pop-up, does nothing more in the text.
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
        // Copying comes first, while the selected text still exists. If nothing is selected, the
        // cut is left to the other handlers; in a read-only field the text is copied but stays.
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
  // Shift and Home extend a selection and keep their usual behaviour; Control and Home are handled
  // here like Home alone.
  if (event.key !== 'Home' || event.shiftKey || !$isRangeSelection(selection) || !isOnGoalLine(selection)) return false;
  event.preventDefault();
  // The caret goes directly behind the goal, before its blank: with a goal and ' ship it', typing
  // b then gives 'b ship it'.
  leadingGoalNode()?.selectNext(0, 0);
  return true;
}

function copy(event: ClipboardEvent | KeyboardEvent | null): boolean {
  // Lexical can also send this command with a key event or with null, and neither carries a
  // clipboard to write to.
  if (!(event instanceof ClipboardEvent) || !event.clipboardData) return false;
  const read = readComposerValue();
  const { start, end } = selectionOffsets(read);
  // Without a selection nothing is written, so the clipboard keeps what it had.
  if (start === end) return false;
  event.preventDefault();
  writeComposerClipboard(event.clipboardData, sliceComposerValue(read.value, start, end));
  return true;
}

/**
 * The owner comes first, then a draft with its tokens, then plain text. True means that the paste
 * is dealt with, false that other handlers may have it.
 */
function paste(event: unknown, onPaste: Callbacks['onPaste']): boolean {
  if (!(event instanceof ClipboardEvent) || !event.clipboardData) return false;
  onPaste(event);
  if (event.defaultPrevented) return true;
  const value = readComposerClipboard(event.clipboardData);
  const text = event.clipboardData.getData('text/plain');
  // A clipboard with neither, such as one that holds just a picture the owner did not take, is
  // left alone.
  if (!value && text === '') return false;
  event.preventDefault();
  // One step of the undo history, apart from the typing before it.
  $addUpdateTag(PASTE_TAG);
  // The draft goes first because the plain text beside it would bring the tokens back as mere
  // characters.
  if (value) insertComposerValue(value);
  else insertPlainText(text);
  return true;
}
