/*
 * Defines the Lexical node that holds one composer token, such as a skill, a file or a picture, as
 * an inline element that the browser does not edit inside. Lexical takes the outer span from
 * createDOM and draws into it what decorate returns, while the text of the draft gets the token's
 * string from getTextContent. The block stays the same for the life of a node, so another token
 * means another node.
 */
import {
  $applyNodeReplacement,
  $isTextNode,
  DecoratorNode,
  type LexicalEditor,
  type LexicalNode,
  type NodeKey,
  type SerializedLexicalNode,
} from 'lexical';
import type { ReactNode } from 'react';
import { blockToken, isAttachmentBlock, isSoundBlock } from '../../message/composer-tokens';
import type { TokenBlock } from '../../message/composer-value';
import { AttachmentChip, BlockTokenView } from './token-view';

interface SerializedBlockNode extends SerializedLexicalNode {
  block: TokenBlock;
}

/** One token in the text: for the caret, a single letter. */
export class ComposerBlockNode extends DecoratorNode<ReactNode> {
  readonly block: TokenBlock;

  static override getType() {
    return 'varnok-code-block';
  }

  static override clone(node: ComposerBlockNode) {
    // With the key passed on, Lexical takes the copy for a newer version of the same node, not for
    // another one.
    return new ComposerBlockNode(node.block, node.__key);
  }

  static override importJSON({ block }: Record<string, unknown>) {
    // JSON can hold anything here, so an unusable block must fail before it gets into the text.
    if (!isSoundBlock(block)) throw new TypeError('The node holds no block.');
    return createBlockNode(block);
  }

  constructor(block: TokenBlock, key?: NodeKey) {
    super(key);
    this.block = block;
  }

  override exportJSON(): SerializedBlockNode {
    return { ...super.exportJSON(), block: this.block };
  }

  override createDOM() {
    const element = document.createElement('span');
    element.className = 'composer-block';
    element.contentEditable = 'false';
    if (isAttachmentBlock(this.block)) element.dataset.attachment = '';
    return element;
  }

  override updateDOM() {
    // The existing span stays: what createDOM reads from the block cannot change later.
    return false;
  }

  override isInline() {
    return true;
  }

  /** Else Backspace would only select the token at first. */
  override isKeyboardSelectable() {
    return false;
  }

  override getTextContent() {
    return blockToken(this.block);
  }

  override decorate(editor: LexicalEditor) {
    if (!isAttachmentBlock(this.block)) return <BlockTokenView block={this.block} />;
    const remove = () => {
      if (!editor.isEditable()) return;
      // The chip may have been drawn for an older version of the node, so the newest is looked up
      // before its siblings are read.
      editor.update(() => removeToken(this.getLatest()));
      editor.focus();
    };
    return <AttachmentChip block={this.block} remove={remove} />;
  }
}

export function createBlockNode(block: TokenBlock): ComposerBlockNode {
  return $applyNodeReplacement(new ComposerBlockNode(block));
}

/** With the blank that came with it: alone, that would keep the placeholder away. */
export function removeToken(node: ComposerBlockNode) {
  const before = node.getPreviousSibling();
  const after = node.getNextSibling();
  // Around a token in 'a [token] b' one of the two blanks goes, which leaves 'a b'; in 'a[token]
  // b' the blank stays, or the words would run together.
  const isSpaced = !before || /\s$/.test(before.getTextContent());
  if (isSpaced && $isTextNode(after) && /^\s/.test(after.getTextContent())) after.spliceText(0, 1, '');
  node.remove();
}

export function isBlockNode(node: LexicalNode | null | undefined): node is ComposerBlockNode {
  return node instanceof ComposerBlockNode;
}
