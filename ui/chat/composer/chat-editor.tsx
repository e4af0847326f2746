import { LexicalComposer } from '@lexical/react/LexicalComposer';
import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext';
import { ContentEditable } from '@lexical/react/LexicalContentEditable';
import { LexicalErrorBoundary } from '@lexical/react/LexicalErrorBoundary';
import { createEmptyHistoryState, HistoryPlugin } from '@lexical/react/LexicalHistoryPlugin';
import { RichTextPlugin } from '@lexical/react/LexicalRichTextPlugin';
import type { ChatPart } from '@varnok/desktop/shared/service-records';
import { isRecord } from '@varnok/desktop/shared/values';
import { dropCaret, insertPlainText, keepLinesApart } from '@varnok/shell/composer/plain-text';
import { useNewest } from '@varnok/shell/lib/newest';
import {
  $addUpdateTag,
  $getRoot,
  $getSelection,
  $isRangeSelection,
  $nodesOfType,
  $setSelection,
  CLEAR_HISTORY_COMMAND,
  COMMAND_PRIORITY_HIGH,
  CONTROLLED_TEXT_INSERTION_COMMAND,
  FORMAT_TEXT_COMMAND,
  KEY_DOWN_COMMAND,
  KEY_ESCAPE_COMMAND,
  type LexicalEditor,
  mergeRegister,
  PASTE_COMMAND,
  PASTE_TAG,
  SELECTION_CHANGE_COMMAND,
} from 'lexical';
import { type ReactNode, type RefObject, useEffect, useLayoutEffect, useState } from 'react';
import { lastSelection, readComposerParts, writeComposerParts } from './editor-parts';
import { ImageActionNode } from './part-nodes';
import { WrittenAhead } from './written-ahead';
import '@varnok/shell/composer/composer-editor.css';

interface Callbacks {
  onParts: (parts: ChatPart[]) => void;
  /** "@" at the start of a word; it isn't written. */
  onMention: () => void;
  /** Enter. */
  onSend: () => void;
}

interface ChatEditorProps extends Callbacks {
  onReady: (editor: LexicalEditor) => void;
  placeholder: string;
  readOnly: boolean;
  /** Read-only until a message has arrived. */
  isSending: boolean;
  /** Typed since then, for the next one. */
  writtenAhead: string;
  writeAhead: (text: string) => void;
  /** A new value: the content is taken from `initial` again, and nothing leads back. */
  resetKey: string;
  initial: readonly ChatPart[];
  /** Receives the editable element. */
  inputRef: RefObject<HTMLElement | null>;
  /** Lies over the field and hides its text. */
  overlay?: ReactNode;
}

const NAMESPACE = 'varnok-chat';
const RESET_TAG = 'varnok-reset';

const editorConfig = {
  namespace: NAMESPACE,
  nodes: [ImageActionNode],
  theme: {},
  onError(error: Error) {
    throw error;
  },
};

/** Text with requests for pictures and videos in it. */
export function ChatEditor(props: ChatEditorProps) {
  return (
    <LexicalComposer initialConfig={editorConfig}>
      <EditorField {...props} />
    </LexicalComposer>
  );
}

function EditorField(props: ChatEditorProps) {
  const { onReady, placeholder, readOnly, resetKey, initial, inputRef, overlay } = props;
  const [editor] = useLexicalComposerContext();
  const [history] = useState(createEmptyHistoryState);
  const callbacks = useNewest<Callbacks>(props);

  useEffect(() => onReady(editor), [editor, onReady]);
  // At once: what was written ahead may be waiting, and comes with the first effects.
  useLayoutEffect(() => listen(editor, callbacks), [editor, callbacks]);
  useEffect(() => editor.setEditable(!readOnly), [editor, readOnly]);
  useEffect(() => editor.registerRootListener((root) => void (inputRef.current = root)), [editor, inputRef]);

  useLayoutEffect(() => {
    lastSelection.delete(editor);
    const root = editor.getRootElement();
    const hasFocus = root === document.activeElement;
    editor.update(
      () => {
        $addUpdateTag(RESET_TAG);
        writeComposerParts(initial);
        if (hasFocus) $getRoot().selectEnd();
        else $setSelection(null);
      },
      { discrete: true },
    );
    if (!hasFocus) dropCaret(root);
    editor.dispatchCommand(CLEAR_HISTORY_COMMAND, undefined);
    history.current = { editor, editorState: editor.getEditorState() };
    // oxlint-disable-next-line react/exhaustive-deps -- the content counts at a reset alone
  }, [editor, history, resetKey]);

  return (
    <div className="composer-field-wrap" data-covered={overlay ? '' : undefined}>
      <RichTextPlugin
        contentEditable={
          <ContentEditable
            className="composer-editor"
            aria-label="Message"
            aria-placeholder={placeholder}
            placeholder={<div className="composer-placeholder">{placeholder}</div>}
          />
        }
        ErrorBoundary={LexicalErrorBoundary}
      />
      <HistoryPlugin externalHistoryState={history} />
      <WrittenAhead {...props} editor={editor} />
      {overlay && <div className="composer-overlay">{overlay}</div>}
    </div>
  );
}

function listen(editor: LexicalEditor, owner: () => Callbacks) {
  return mergeRegister(
    editor.registerUpdateListener(({ editorState, dirtyElements, dirtyLeaves, tags }) => {
      if (tags.has(RESET_TAG) || (dirtyElements.size === 0 && dirtyLeaves.size === 0)) return;
      owner().onParts(editorState.read(readComposerParts, { editor }));
    }),
    // One may come from the clipboard beside the one that is there.
    editor.registerNodeTransform(ImageActionNode, (node) => {
      if ($nodesOfType(ImageActionNode).length > 1) node.remove();
    }),
    // The editor would give up the focus.
    editor.registerCommand(KEY_ESCAPE_COMMAND, () => true, COMMAND_PRIORITY_HIGH),
    editor.registerCommand(
      SELECTION_CHANGE_COMMAND,
      () => {
        const selection = $getSelection();
        if ($isRangeSelection(selection)) lastSelection.set(editor, selection.clone());
        return false;
      },
      COMMAND_PRIORITY_HIGH,
    ),
    editor.registerCommand(KEY_DOWN_COMMAND, (event) => press(event, owner()), COMMAND_PRIORITY_HIGH),
    keepLinesApart(editor),
    // A message is plain text: nothing may look as if more of it arrived.
    editor.registerCommand(FORMAT_TEXT_COMMAND, () => true, COMMAND_PRIORITY_HIGH),
    editor.registerCommand(
      PASTE_COMMAND,
      (event) => event instanceof ClipboardEvent && takePlainText(event, event.clipboardData),
      COMMAND_PRIORITY_HIGH,
    ),
    editor.registerCommand(
      CONTROLLED_TEXT_INSERTION_COMMAND,
      (event) => typeof event !== 'string' && takePlainText(event, event.dataTransfer),
      COMMAND_PRIORITY_HIGH,
    ),
  );
}

function press(event: KeyboardEvent, { onMention, onSend }: Callbacks): boolean {
  if (event.isComposing || event.defaultPrevented) return event.defaultPrevented;
  if (event.key === 'Enter' && !event.shiftKey) onSend();
  else if (event.key === '@' && isAtWordStart()) onMention();
  else return false;
  event.preventDefault();
  return true;
}

function isAtWordStart(): boolean {
  const selection = $getSelection();
  if (!$isRangeSelection(selection)) return false;
  const { anchor } = selection;
  const before = anchor.type === 'text' ? anchor.getNode().getTextContent().slice(0, anchor.offset) : '';
  return /(^|\s)$/.test(before);
}

/** What was copied here comes back as it was; of everything else the text. */
function takePlainText(event: Event, data: DataTransfer | null): boolean {
  if (!data || isOwn(data.getData('application/x-lexical-editor'))) return false;
  const text = data.getData('text/plain');
  if (text === '') return false;
  event.preventDefault();
  $addUpdateTag(PASTE_TAG);
  insertPlainText(text);
  return true;
}

function isOwn(copied: string): boolean {
  try {
    const content: unknown = JSON.parse(copied);
    return isRecord(content) && content.namespace === NAMESPACE;
  } catch {
    return false;
  }
}
