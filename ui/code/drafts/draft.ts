import type { RestoreDraft } from '@varnok/desktop/shared/code-records';
import type { QueuedAppshot } from '@varnok/shell/appshots/appshot-queue';
import { sendWindowEvent } from '@varnok/shell/lib/window-events';
import type { ComposerEditorHandle } from '../composer/editor/editor-handle';
import type { ImageMarks } from '../images/marks-record';
import {
  type ComposerValue,
  type DraftDocument,
  EMPTY_COMPOSER_VALUE,
  joinValues,
  sameValue,
  withoutSent,
} from '../message/composer-value';
import type { BrowserComment } from '../send/comment-text';
import { hasLostMarks, restoredImage } from './attached-files';
import { createAttaching } from './attaching';
import {
  type Attachments,
  createDraftState,
  type DraftContents,
  NOTHING,
  newMessageId,
  type Receiver,
  release,
} from './draft-state';
import type { DraftImage } from './image-drafts';
import { holdsRestored, type ReturnedMessage, restoredValue, returnedMessage } from './restored-draft';

/** A draft keeps the newest of each. */
const MOST_SHOTS = 4;
const MOST_COMMENTS = 8;

/**
 * All that the user has written and gathered for one message. It outlives the composer
 * that shows it: a message may still be on its way when the user is elsewhere.
 */
export function createDraft(key: string) {
  const state = createDraftState(key);
  const { hold, write, load, rest, outline } = state;
  const attaching = createAttaching(state);
  /** The id that the next message got when an earlier one was put here. */
  let restoredId: string | undefined;
  /** The words that came back last. */
  let returned = EMPTY_COMPOSER_VALUE;

  /** Takes out what is there, but for pictures whose token is gone. */
  const takeAll = () => {
    const { id, value } = state.held;
    const { images } = outline.getState();
    const taken = { ...state.held, images };
    const ids = new Set(images.map((image) => image.id));
    state.held = { ...NOTHING, id, value, images: state.held.images.filter((image) => !ids.has(image.id)) };
    return taken;
  };
  /** In front of what is there. */
  const putBack = ({ images, documents, shots, comments }: Attachments): Attachments => {
    const { held } = state;
    const paths = new Set(documents.map(({ path }) => path));
    return {
      images: [...images, ...held.images],
      documents: [...documents, ...held.documents.filter(({ path }) => !paths.has(path))],
      shots: [...shots, ...held.shots],
      comments: [...comments, ...held.comments],
    };
  };

  const draft = {
    ...attaching,
    outline,
    /** Loads it for a composer and answers the text to begin with. */
    begin(): ComposerValue {
      load();
      const { sent, editor } = state;
      if (sent && !sent.isShown && !editor) {
        sent.isShown = true;
        hold({ value: joinValues(sent.value, state.held.value), images: [...sent.images, ...state.held.images] });
      }
      return state.held.value;
    },
    /** For the `ref` of the editor. */
    attach(handle: ComposerEditorHandle | null) {
      state.editor = handle;
      // The next composer may show the same draft.
      if (!handle) queueMicrotask(rest);
    },
    /** Nothing once the composer is gone. */
    editor: () => state.editor,
    loaded: () => state.loaded,
    written: state.written,
    tellBy(notify: (text: string) => void) {
      state.notify = notify;
    },
    /** Records tell drafts apart: the same words typed anew are another record. */
    read: () => state.held.value,
    isEmpty() {
      const { facts, images, documents, shots, comments } = outline.getState();
      return facts.isBlank && images.length + documents.length + shots.length + comments.length === 0;
    },
    /** Whether a message that was restored still stands here, with nothing written, attached or sent since. */
    holds: (message: RestoreDraft) =>
      state.held.id === restoredId && holdsRestored(message, state.held.value, outline.getState()),
    /** From the editor, which also repeats what was set. */
    change(value: ComposerValue) {
      if (!sameValue(value, state.held.value)) hold({ value });
    },
    set: (value: ComposerValue) => write(value),

    /** Takes the message out. It stays stored until it has arrived; whatever is written from now on is the next one. */
    send() {
      const message = takeAll();
      state.sent = { ...message, isShown: false, isAwaited: true };
      write(EMPTY_COMPOSER_VALUE, { id: newMessageId() });
      return message;
    },
    arrived() {
      const { sent, held } = state;
      if (!sent) return;
      const ids = sent.images.map((image) => image.id);
      state.sent = undefined;
      sent.images.forEach(release);
      const left: Attachments & { id: string } = {
        id: held.id === sent.id ? newMessageId() : held.id,
        images: held.images.filter(({ id }) => !ids.includes(id)),
        documents: held.documents.filter((file) => !sent.documents.includes(file)),
        shots: held.shots.filter((shot) => !sent.shots.includes(shot)),
        comments: held.comments.filter((comment) => !sent.comments.includes(comment)),
      };
      // Words that were changed since are the user's.
      const remaining = (sent.isShown && withoutSent(held.value, sent.value)) || held.value;
      if (remaining === held.value) hold({ ...left, value: remaining });
      else write(remaining, left);
      sendWindowEvent('varnok:draft-settled', { key, sent: sent.value, remaining, images: ids });
      rest();
    },
    /** The message stands before what was written meanwhile. */
    refused() {
      const { sent, held } = state;
      if (!sent) return;
      // The host may have died after it had taken the message; then a conversation will show it.
      state.sent = { ...sent, isShown: true, isAwaited: false };
      const value = sent.isShown ? held.value : joinValues(sent.value, held.value);
      const id = sameValue(value, sent.value) ? sent.id : held.id;
      if (sent.isShown) hold({ ...putBack({ ...sent, images: [] }), id, value });
      else write(value, { ...putBack(sent), id });
      rest();
    },
    /**
     * Nobody hears of a message that was sent before a reload or a kill: it has arrived once a
     * conversation holds it. Answers its id then.
     */
    settle(isThere: (message: string) => boolean): string | undefined {
      const { sent, held } = state;
      if (sent && !sent.isAwaited && isThere(sent.id)) {
        draft.arrived();
        return sent.id;
      }
      if (held.value.text === '' || !isThere(held.id)) return undefined;
      // Its last moment was not stored: the text from before it was sent is back.
      state.sent = { ...held, isShown: true, isAwaited: false };
      draft.arrived();
      return held.id;
    },
    /** Its first message gave the conversation a draft of its own: what was written since follows it there. */
    moveTo(target: Receiver & { receive: (contents: DraftContents) => void }) {
      // Opened again, it is that of the next conversation.
      if (state.sent?.isShown) return;
      const following = takeAll();
      write(EMPTY_COMPOSER_VALUE);
      target.receive(following);
      attaching.continueIn(target);
    },
    receive(contents: DraftContents) {
      load();
      // The user may be in the middle of a word.
      write(joinValues(contents.value, state.held.value, ''), putBack(contents));
    },

    /** Puts words of ours in front of the user's, once. */
    prepend(words: ComposerValue) {
      const { value } = state.held;
      if (!value.text.startsWith(words.text)) write(joinValues(words, value, words.text.endsWith(' ') ? '' : '\n'));
    },
    /**
     * Messages that come back before their turn, in front of what is there but behind those that came
     * before. After a kill they come again, and what stands here already is not repeated. To be called
     * once the draft has `loaded`.
     */
    takeBack(messages: readonly ReturnedMessage[]) {
      const { held } = state;
      const parts = messages.map(returnedMessage);
      const value = parts.reduce((all, part) => joinValues(all, part.value), EMPTY_COMPOSER_VALUE);
      const isThere = value.text !== '' && withoutSent(held.value, value) !== undefined;
      const back = putBack({
        images: parts.flatMap(({ images }) => images).filter(({ id }) => !held.images.some((image) => image.id === id)),
        documents: messages.flatMap(({ draft: { attached } }) => besideText(attached)),
        shots: [],
        comments: [],
      });
      if (isThere) return hold(back);
      const behind = withoutSent(held.value, returned);
      returned = behind ? joinValues(returned, value) : value;
      write(joinValues(returned, behind ?? held.value), back);
    },
    /** What a sent message carried, put back by an undo, a rewind or a fork. */
    restore(message: RestoreDraft) {
      const back = (message.images ?? []).flatMap(restoredImage);
      // An undo in the text brings tokens back, and they need their pictures.
      const isKept = ({ id, inline }: DraftImage) => inline && !back.some((image) => image.id === id);
      state.held.images.filter((image) => !isKept(image)).forEach(release);
      state.isRestored = true;
      restoredId = newMessageId();
      write(restoredValue(message), {
        id: restoredId,
        images: [...back, ...state.held.images.filter(isKept)],
        documents: besideText(message.attached),
      });
      if (message.images?.some(hasLostMarks)) state.notify("The marks on a picture can't be read and were left out.");
    },
    removeImage(id: string) {
      const { images } = state.held;
      images.filter((image) => image.id === id).forEach(release);
      hold({ images: images.filter((image) => image.id !== id) });
    },
    removeDocument: ({ path }: DraftDocument) =>
      hold({ documents: state.held.documents.filter((other) => other.path !== path) }),
    mark: (id: string, marks: ImageMarks | undefined) =>
      hold({ images: state.held.images.map((image) => (image.id === id ? { ...image, marks } : image)) }),

    addShots: (taken: readonly QueuedAppshot[]) => hold({ shots: [...state.held.shots, ...taken].slice(-MOST_SHOTS) }),
    removeShot: (id: string) => hold({ shots: state.held.shots.filter((shot) => shot.id !== id) }),
    addComment: (comment: BrowserComment) =>
      hold({ comments: [...state.held.comments, comment].slice(-MOST_COMMENTS) }),
    removeComment: (id: string) => hold({ comments: state.held.comments.filter((comment) => comment.id !== id) }),
  };
  return draft;
}

/** The others are tokens. */
const besideText = (attached: RestoreDraft['attached'] = []): DraftDocument[] =>
  attached.flatMap(({ mention, ...file }) => (mention ? [] : [file]));

export type Draft = ReturnType<typeof createDraft>;
