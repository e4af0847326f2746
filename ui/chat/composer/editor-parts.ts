import type { ChatPart } from '@varnok/desktop/shared/service-records';
import { createLine, ensureSelection } from '@varnok/shell/composer/plain-text';
import {
  $addUpdateTag,
  $createParagraphNode,
  $createTextNode,
  $getRoot,
  $getSelection,
  $isElementNode,
  $isLineBreakNode,
  $isRangeSelection,
  $isTextNode,
  $nodesOfType,
  $setSelection,
  HISTORY_PUSH_TAG,
  type LexicalEditor,
  type LexicalNode,
  type RangeSelection,
} from 'lexical';
import { type CreationPart, isCreation, referencesOf, withReferences } from '../conversation/creation-options';
import { ImageActionNode, isCreationNode, readAttachments, setAttachments } from './part-nodes';

/** Where the caret was last: a menu takes the focus away. */
export const lastSelection = new WeakMap<LexicalEditor, RangeSelection>();

/** Inside a read or update: what a message is made of. Files come first. */
export function readComposerParts(): ChatPart[] {
  const parts: ChatPart[] = [];
  const write = (text: string) => {
    const last = parts.at(-1);
    if (last?.type === 'text') last.text += text;
    else if (text !== '') parts.push({ type: 'text', text });
  };
  const visit = (node: LexicalNode) => {
    if (isCreationNode(node)) parts.push(node.part);
    else if ($isLineBreakNode(node)) write('\n');
    else if ($isElementNode(node)) node.getChildren().forEach(visit);
    else write(node.getTextContent());
  };
  $getRoot()
    .getChildren()
    .forEach((line, at) => {
      if (at > 0) write('\n');
      visit(line);
    });
  return [...readAttachments().map((id): ChatPart => ({ type: 'file', id })), ...parts];
}

/** Inside an update: the whole content anew. */
export function writeComposerParts(parts: readonly ChatPart[]) {
  let line = $createParagraphNode();
  const root = $getRoot().clear().append(line);
  setAttachments(parts.flatMap((part) => (part.type === 'file' ? [part.id] : [])));
  for (const part of parts) {
    if (isCreation(part)) line.append(new ImageActionNode(part));
    if (part.type !== 'text') continue;
    const [first = '', ...rest] = part.text.split('\n');
    if (first !== '') line.append($createTextNode(first));
    for (const text of rest) {
      line = createLine(text);
      root.append(line);
    }
  }
}

const creationNodes = () => $nodesOfType(ImageActionNode);

function replaceReferences(node: ImageActionNode, references: readonly string[]) {
  if (references.join() !== referencesOf(node.part).join()) {
    node.replace(new ImageActionNode(withReferences(node.part, references)));
  }
}

/** Attaches uploads, as one step of the undo history; a request for a picture or video refers to `references` of them. */
export function attachFiles(editor: LexicalEditor, ids: readonly string[], references?: readonly string[]) {
  editor.update(
    () => {
      $addUpdateTag(HISTORY_PUSH_TAG);
      setAttachments([...readAttachments(), ...ids]);
      if (references) for (const node of creationNodes()) replaceReferences(node, references);
    },
    // Whoever adds the next files counts these.
    { discrete: true },
  );
}

/** The file leaves the message and whatever refers to it, in one step that undo takes back. */
export function removeComposerAttachment(editor: LexicalEditor, id: string) {
  editor.update(() => {
    $addUpdateTag(HISTORY_PUSH_TAG);
    const isOther = (other: string) => other !== id;
    setAttachments(readAttachments().filter(isOther));
    for (const node of creationNodes()) replaceReferences(node, referencesOf(node.part).filter(isOther));
  });
}

/** Writes at the caret, or where it was last. */
function atCaret(editor: LexicalEditor, write: () => void) {
  editor.update(
    () => {
      const last = lastSelection.get(editor);
      if (!$isRangeSelection($getSelection()) && last) $setSelection(last.clone());
      ensureSelection();
      write();
    },
    { discrete: true },
  );
  editor.focus();
}

export const insertText = (editor: LexicalEditor, text: string) =>
  atCaret(editor, () => ensureSelection()?.insertText(text));

/** A request for a picture or video stands apart from the words around it. */
export function insertCreation(editor: LexicalEditor, part: CreationPart) {
  atCaret(editor, () => {
    const node = new ImageActionNode(part);
    ensureSelection()?.insertNodes([node]);
    const before = node.getPreviousSibling();
    if (before && !/\s$/.test(before.getTextContent())) node.insertBefore($createTextNode(' '));
    const next = node.getNextSibling();
    if ($isTextNode(next) && next.getTextContent().startsWith(' ')) {
      next.select(1, 1);
      return;
    }
    const blank = $createTextNode(' ');
    node.insertAfter(blank);
    blank.select(1, 1);
  });
}
