import { useNewest } from '@varnok/shell/lib/newest';
import { persistent } from '@varnok/shell/lib/storage';
import { sendWindowEvent } from '@varnok/shell/lib/window-events';
import { useMemo, useState } from 'react';
import type { ComposerEditorHandle } from './editor/composer-editor';
import { type DraftFacts, draftFacts } from './send-rule';
import {
  type ComposerValue,
  EMPTY_COMPOSER_VALUE,
  joinValues,
  readStoredValue,
  sameValue,
  type TokenBlock,
  withoutBlocks,
  withoutSent,
} from './value/composer-value';

/** Goes before the key of a draft in the storage. */
export const DRAFT_KEY = 'varnok-code-draft:';

function storedDraft(key: string): ComposerValue {
  const text = persistent.read(DRAFT_KEY + key);
  if (text === null) return EMPTY_COMPOSER_VALUE;
  try {
    return readStoredValue(JSON.parse(text));
  } catch {
    // The oldest drafts are bare texts.
    return readStoredValue(text);
  }
}

/** What the dock draws of a draft. It stays the same record while only words change. */
interface DraftOutline {
  facts: DraftFacts;
  blocks: readonly TokenBlock[];
}

interface DraftOwner {
  outlined: (outline: DraftOutline) => void;
  notify: (text: string) => void;
}

/** The text of one draft, stored at every change. */
function createDraft(key: string, initial: ComposerValue, owner: DraftOwner) {
  let newest = initial;
  let editor: ComposerEditorHandle | null = null;
  /** Sent and not settled: it stays stored, in front of what is typed meanwhile. */
  let onItsWay = EMPTY_COMPOSER_VALUE;
  let isFailureKnown = false;

  const store = () => {
    if (persistent.writeJson(DRAFT_KEY + key, joinValues(onItsWay, newest))) return;
    if (!isFailureKnown) owner.notify('Could not save this draft for reopening.');
    isFailureKnown = true;
  };
  const adopt = (value: ComposerValue) => {
    newest = value;
    store();
    owner.outlined(outlineOf(value));
  };
  const set = (value: ComposerValue) => {
    adopt(value);
    editor?.setValue(value);
  };
  return {
    /** For the `ref` of the editor. */
    attach: (handle: ComposerEditorHandle | null) => {
      editor = handle;
    },
    /** Nothing once the dock is gone. */
    editor: () => editor,
    /** Records tell drafts apart: the same words typed anew are another record. */
    read: () => newest,
    /** From the editor, which also repeats what was set. */
    change: (value: ComposerValue) => {
      if (!sameValue(value, newest)) adopt(value);
    },
    set,
    leave(sent: ComposerValue) {
      onItsWay = sent;
      set(EMPTY_COMPOSER_VALUE);
    },
    /**
     * The message has arrived; what was typed meanwhile is the draft. Another
     * dock may show this draft by now and learns of it by the event. Answers
     * whether the stored draft still held the message.
     */
    arrive(images: string[]): boolean {
      const sent = joinValues(onItsWay, newest);
      const left = withoutSent(storedDraft(key), sent, newest);
      onItsWay = EMPTY_COMPOSER_VALUE;
      if (left) persistent.writeJson(DRAFT_KEY + key, left);
      sendWindowEvent('varnok:draft-settled', { key, sent, remaining: newest, images });
      return left !== undefined;
    },
    /** What was typed since the dock sent its last message; nothing while the dock lives or when the draft went on elsewhere. */
    giveAway(): ComposerValue | undefined {
      const stored = JSON.stringify(joinValues(onItsWay, newest));
      if (editor || newest.text === '' || persistent.read(DRAFT_KEY + key) !== stored) return undefined;
      const value = newest;
      adopt(EMPTY_COMPOSER_VALUE);
      return value;
    },
    /** The message was refused and stands before what was typed meanwhile. */
    comeBack() {
      const whole = joinValues(onItsWay, newest);
      onItsWay = EMPTY_COMPOSER_VALUE;
      if (editor) set(whole);
    },
  };
}

/** The dock renders again only when the outline changes, so that a key press costs the same in any draft. */
export function useDraft(key: string, notify: (text: string) => void) {
  const [initial] = useState(() => withoutBlocks(storedDraft(key), 'computer'));
  const [outline, setOutline] = useState(() => outlineOf(initial));
  const tell = useNewest(notify);
  const [operations] = useState(() =>
    createDraft(key, initial, {
      outlined: (next) => setOutline((last) => nextOutline(last, next)),
      notify: (text) => tell()(text),
    }),
  );
  return useMemo(() => ({ initial, ...operations, ...outline }), [initial, operations, outline]);
}

export type Draft = ReturnType<typeof useDraft>;

function outlineOf(value: ComposerValue): DraftOutline {
  return { facts: draftFacts(value), blocks: value.blocks.map(({ start: _start, end: _end, ...block }) => block) };
}

function nextOutline(last: DraftOutline, next: DraftOutline): DraftOutline {
  const facts = isSame(last.facts, next.facts) ? last.facts : next.facts;
  const blocks = isSame(last.blocks, next.blocks) ? last.blocks : next.blocks;
  return facts === last.facts && blocks === last.blocks ? last : { facts, blocks };
}

function isSame(a: unknown, b: unknown): boolean {
  return JSON.stringify(a) === JSON.stringify(b);
}
