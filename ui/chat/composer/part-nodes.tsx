/*
 * Holds what a message contains besides plain words, inside the Lexical editor. Ids of attached
 * files are state on the root node, while a request for a picture or video is an inline decorator
 * node carrying its part. Functions that call $getRoot need an active editor read or update around
 * them. A pasted node is checked against the attached ids before it is built, so the attachments
 * must be in place first.
 */
import { isRecord } from '@varnok/desktop/shared/values';
import {
  $getRoot,
  $getState,
  $setState,
  createState,
  DecoratorNode,
  type LexicalNode,
  type NodeKey,
  type SerializedLexicalNode,
  type Spread,
} from 'lexical';
import type { ReactNode } from 'react';
import { type CreationPart, creationLabel, newCreation } from '../conversation/creation-options';
import { FunctionTokenLabel } from './function-token';

/**
 * Parses state that may be absent or come from elsewhere: anything but an array gives an empty
 * list, and entries that aren't strings are dropped.
 */
const texts = (value: unknown): readonly string[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : [];

/** Ids of the attached uploads. They live in the text's root, so that undo knows them. */
const attachments = createState('varnokAttachments', { parse: texts });

export const readAttachments = () => $getState($getRoot(), attachments);

export function setAttachments(ids: readonly string[]) {
  // The set drops repeated ids and keeps the first place of each: a, b, a becomes a, b.
  $setState($getRoot(), attachments, [...new Set(ids)]);
}

type SerializedCreation = Spread<{ part: CreationPart }, SerializedLexicalNode>;

/** A request for a picture or video, in the middle of the text. */
export class ImageActionNode extends DecoratorNode<ReactNode> {
  constructor(
    readonly part: CreationPart = newCreation('image', []),
    key?: NodeKey,
  ) {
    super(key);
  }

  static override getType() {
    return 'varnok-image-action';
  }

  static override clone({ part, __key }: ImageActionNode) {
    // Lexical clones a node to get a writable copy of the same one, so the key has to go along;
    // without it the copy would count as a new node.
    return new ImageActionNode(part, __key);
  }

  /** From the clipboard, which other conversations and pages write too: only what is attached here counts. */
  static override importJSON({ part }: SerializedCreation) {
    const { type, options }: { type?: unknown; options?: unknown } = isRecord(part) ? part : {};
    // Both spellings of the reference list are read, and a part without usable options ends up
    // with no references.
    const given = isRecord(options) ? [...texts(options.references), ...texts(options.reference_ids)] : [];
    const present = readAttachments();
    return new ImageActionNode(
      newCreation(
        type === 'video' ? 'video' : 'image',
        given.filter((id) => present.includes(id)),
      ),
    );
  }

  override exportJSON(): SerializedCreation {
    // The type has to equal the one from getType, by which Lexical finds the class when it imports
    // the node.
    return { ...super.exportJSON(), type: 'varnok-image-action', version: 1, part: this.part };
  }

  override createDOM() {
    const element = document.createElement('span');
    element.className = 'chat-inline-token chat-function-token';
    element.contentEditable = 'false';
    element.setAttribute('role', 'img');
    element.setAttribute('aria-label', this.getTextContent());
    return element;
  }

  /** Other options are another node. */
  override updateDOM() {
    // Tells Lexical to keep the element from createDOM; the part is readonly, so its label stays
    // right.
    return false;
  }

  override isKeyboardSelectable() {
    return false;
  }

  override getTextContent() {
    // Serves as accessible name and visible label. readComposerParts takes the part itself, so
    // this label isn't written into the message's text.
    return creationLabel(this.part);
  }

  override decorate() {
    return <FunctionTokenLabel label={this.getTextContent()} />;
  }
}

export const isCreationNode = (node: LexicalNode | null): node is ImageActionNode => node instanceof ImageActionNode;
