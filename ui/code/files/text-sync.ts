import { ChangeSet, Text } from '@codemirror/state';
import type { VarnokDesktop } from '@varnok/desktop/shared/bridge';
import { failure } from '@varnok/shell/bridge';
import { onFirstUse } from '@varnok/shell/lib/on-first-use';
import { changesApart, meet } from './both-sides';
import { applyChanges, applyEdits, changeSetBetween, editorText } from './edited-text';
import { textChanges } from './text-changes';
import { hasTextsInMemory, heldText, holdText, releaseText } from './unsaved-texts';

/** The user decides before anything is written: somebody else changed or deleted the file meanwhile. */
export type TextQuestion = 'changed' | 'deleted';

export interface TextSyncState {
  isSaving: boolean;
  /** Why the text could not be saved, or the file's new one not be read. */
  error?: string;
  question?: TextQuestion;
  /** There is a new text to load. */
  canLoad: boolean;
}

interface TextSyncOptions {
  file: string;
  files: Pick<VarnokDesktop['files'], 'info' | 'readText' | 'writeText'>;
  changed: (state: TextSyncState) => void;
  /** Changes the text in the editor. What `edited` is told leaves these changes out. */
  change: (changes: ChangeSet, options: { canUndo: boolean }) => void;
}

interface DiskText {
  text: string;
  modified: number;
}

const withChanges = (text: string, changes: ChangeSet) => changes.apply(Text.of(text.split('\n'))).toString();

const PAUSE_MS = 500;
/** Whoever types on and on has no pause, and others read the file meanwhile. */
const LONGEST_WAIT_MS = 1500;
/**
 * Characters that are kept, and saved, while somebody types. More would hold up the typing and crowd out the drafts
 * of messages.
 */
const MOST_KEPT = 1_000_000;

/** Keeps an editor's text and its file the same, and neither writes over what the other side did. */
export interface TextSync {
  /** For the editor to begin with. */
  readonly text: string;
  /** The user changed the text. It is saved when they pause. */
  edited: (changes: ChangeSet) => void;
  save: () => Promise<void>;
  /** The file may have changed. */
  look: () => Promise<void>;
  keepMine: () => Promise<void>;
  loadNew: () => Promise<void>;
  saveAgain: () => Promise<void>;
  /** Lets go of what isn't saved. */
  discard: () => Promise<void>;
  hasUnsaved: () => boolean;
  /** For a page that ends: what waits for the user's answer is kept at once. False while there is something to save. */
  saveOrKeep: () => boolean;
  /** Saves what is left. False when it could not be saved: it is kept, and opening the file shows it again. */
  close: () => Promise<boolean>;
}

/** Why a text could not be saved; the system's own words name codes and functions. */
function saveFailure(reason: unknown): string {
  const text = failure(reason);
  const isProtected = /\b(?:EACCES|EPERM|EROFS|write-protected)\b/.test(text);
  const problem = isProtected ? 'This file is write-protected' : text.replace(/\.$/, '');
  return `${problem}. Your text is kept here until it can be saved.`;
}

export const isMissing = (error: unknown) => /\bENOENT\b|\bENOTDIR\b/.test(failure(error));

/** Why a text could not be read. */
export const readFailure = (reason: unknown) => (isMissing(reason) ? 'There is no such file.' : failure(reason));

/** Of the open editors. With the first one the page begins to watch over them. */
const openTexts = onFirstUse(() => {
  const texts = new Set<TextSync>();
  window.addEventListener('beforeunload', (event) => {
    const areSaved = [...texts].map((sync) => sync.saveOrKeep());
    // The shell asks again in a moment; by then it is usually done.
    if (hasTextsInMemory() || areSaved.includes(false)) event.preventDefault();
  });
  return texts;
});

/** By file, what its last editor had still to save when it was left. */
const lastSaves = new Map<string, Promise<void>>();

export async function openText({ file, files, changed, change }: TextSyncOptions): Promise<TextSync> {
  // Else the user's own words would come in as somebody else's, and might meet the next ones.
  await lastSaves.get(file);
  const held = heldText(file);
  let disk: DiskText;
  /** Edits since `disk`: those being written, and those after them. */
  let sent: ChangeSet | undefined;
  let edits: ChangeSet | undefined;
  /** Absent text: what lies there now can't be read as one. */
  let question: { kind: TextQuestion; theirs?: { text?: string; modified: number } } | undefined;
  let error: string | undefined;
  let isHeld = held !== undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** When the file is saved at the latest. */
  let due: number | undefined;
  let holding: ReturnType<typeof setTimeout> | undefined;

  const show = () => {
    const canLoad = question?.theirs?.text !== undefined;
    changed({ isSaving: sent !== undefined, error, question: question?.kind, canLoad });
  };
  const unsaved = () => (sent && edits ? sent.compose(edits) : (sent ?? edits));
  /** The whole file as the user has it. */
  const mine = () => {
    const changes = unsaved();
    return changes ? applyEdits(disk.text, changes) : disk.text;
  };
  const hold = () => {
    if (!unsaved()) return;
    const text = mine();
    if (text === disk.text && !sent) {
      // The user has taken back all their words.
      edits = undefined;
      return release();
    }
    holdText(file, { text, modified: disk.modified, undo: textChanges(text, disk.text) });
    isHeld = true;
  };
  const settle = () => {
    question = undefined;
    error = undefined;
    if (!unsaved()) release();
    // What is kept belongs to the file as it is now.
    else if (isHeld) hold();
  };
  const release = () => {
    if (isHeld) releaseText(file);
    isHeld = false;
  };
  const ask = (kind: TextQuestion, theirs?: { text?: string; modified: number }) => {
    question = { kind, theirs };
    hold();
  };

  // One step after the other: a look at the file must not meet a save half way.
  let last = Promise.resolve();
  /** A look that hasn't begun sees what changes until then. A log that grows would put off everything else. */
  let nextLook: Promise<void> | undefined;
  const inTurn = (step: () => Promise<void>): Promise<void> => {
    last = last
      .catch(() => undefined)
      .then(step)
      .finally(show);
    return last;
  };

  /** `seen` is what the file must be for the text to replace it; null when there must be none. */
  const write = async (seen: number | null, tries = 5): Promise<void> => {
    const text = mine();
    sent = unsaved();
    edits = undefined;
    show();
    try {
      const answer = await files.writeText(file, text, seen);
      if (typeof answer === 'number') {
        disk = { text, modified: answer };
        sent = undefined;
        return settle();
      }
      takeBack();
      await compare();
      if (!edits || question || error) return;
      // Into a log that grows one has to be quick.
      if (tries > 1) await write(disk.modified, tries - 1);
      else saveSoon();
    } catch (reason) {
      takeBack();
      error = saveFailure(reason);
      hold();
    }
  };
  const takeBack = () => {
    edits = unsaved();
    sent = undefined;
  };
  const saveNow = async (): Promise<void> => {
    clearTimeout(timer);
    due = undefined;
    // It lets go of words that the user has taken back.
    if (question || (edits && mine() === disk.text)) hold();
    else if (edits) return write(disk.modified);
    if (question ? sync.hasUnsaved() : error === undefined) return;
    error = undefined;
    return compare();
  };
  const saveSoon = () => {
    clearTimeout(timer);
    const now = performance.now();
    due ??= disk.text.length > MOST_KEPT ? Infinity : now + LONGEST_WAIT_MS;
    timer = setTimeout(
      () => {
        // The save may have to wait for another one, and more letters come meanwhile.
        due = undefined;
        void sync.save();
      },
      Math.min(PAUSE_MS, due - now),
    );
  };
  /** Until then the words are safe from a power cut. */
  const holdMeanwhile = () => {
    if (disk.text.length > MOST_KEPT) return;
    holding ??= setTimeout(() => {
      holding = undefined;
      hold();
    }, PAUSE_MS);
  };

  /** What became of the file, and what follows from it. */
  const compare = async (): Promise<void> => {
    let theirs: { text?: string; modified: number };
    try {
      const { modified, kind } = await files.info(file);
      if (modified === disk.modified && !question) return;
      if (kind === 'folder') return ask('deleted');
      theirs = await files.readText(file).catch((reason: unknown) => {
        if (isMissing(reason)) throw reason;
        error = failure(reason);
        return { modified };
      });
    } catch (reason) {
      if (isMissing(reason)) ask('deleted');
      return;
    }
    const { text, modified } = theirs;
    if (text === undefined) {
      if (unsaved()) ask('changed', theirs);
      return;
    }
    if (text === disk.text) {
      // Only its time is new, or it came back.
      disk = { text, modified };
      settle();
      return saveNow();
    }
    // A text that was held has no edits of its own, but nobody has it on disk either.
    if ((!unsaved() && !isHeld) || text === mine()) {
      const changes = changeSetBetween(editorText(mine()), editorText(text));
      disk = { text, modified };
      edits = undefined;
      if (!changes.empty) change(changes, { canUndo: false });
      return settle();
    }
    const before = editorText(disk.text);
    const changes = changeSetBetween(before, editorText(text));
    if (!edits || meet(before, edits, changes)) return ask('changed', theirs);
    // Both stay: each side changed other words.
    const own = edits;
    disk = { text, modified };
    edits = own.map(changes);
    change(changes.map(own, true), { canUndo: false });
    settle();
    saveSoon();
  };

  const found = await files.readText(file).catch((reason: unknown) => {
    if (!held || !isMissing(reason)) throw reason;
  });
  if (found && (!held || held.text === found.text)) {
    disk = found;
    release();
  } else if (held) {
    // What was typed belongs to the file as it was then.
    const before = held.undo && { text: applyChanges(held.text, held.undo), modified: held.modified };
    const isAsThen = found?.modified === held.modified;
    disk = (isAsThen ? found : before) ?? found ?? held;
    if (disk.text !== held.text) edits = changeSetBetween(editorText(disk.text), editorText(held.text));
    if (!found) question = { kind: 'deleted' };
    else if (before && !isAsThen) await compare();
    else if (!isAsThen) question = { kind: 'changed', theirs: found };
  }

  const sync: TextSync = {
    text: editorText(mine()),
    edited(changes) {
      edits = edits ? edits.compose(changes) : changes;
      saveSoon();
      holdMeanwhile();
    },
    save: () => inTurn(saveNow),
    look: () =>
      (nextLook ??= inTurn(() => {
        nextLook = undefined;
        return compare();
      })),
    keepMine: () =>
      inTurn(async () => {
        const theirs = question?.theirs;
        if (!theirs) return;
        if (theirs.text !== undefined) {
          const [text, disks] = [editorText(mine()), editorText(theirs.text)];
          const others = changesApart(editorText(disk.text), text, disks);
          edits = changeSetBetween(disks, withChanges(text, others));
          disk = { text: theirs.text, modified: theirs.modified };
          if (!others.empty) change(others, { canUndo: false });
        }
        question = undefined;
        await write(theirs.modified);
      }),
    loadNew: () =>
      inTurn(async () => {
        const theirs = question?.theirs;
        if (theirs?.text === undefined) return;
        const [text, disks] = [editorText(mine()), editorText(theirs.text)];
        const own = changesApart(editorText(disk.text), disks, text);
        disk = { text: theirs.text, modified: theirs.modified };
        edits = own.empty ? undefined : own;
        change(changeSetBetween(text, withChanges(disks, own)), { canUndo: true });
        settle();
        if (edits) saveSoon();
      }),
    saveAgain: () =>
      inTurn(async () => {
        question = undefined;
        await write(null);
      }),
    discard: () =>
      inTurn(async () => {
        const text = editorText(mine());
        edits = undefined;
        release();
        // Should the file come back, undo brings back the words, too.
        change(changeSetBetween(text, editorText(disk.text)), { canUndo: true });
      }),
    hasUnsaved: () => unsaved() !== undefined || isHeld,
    saveOrKeep() {
      const isStuck = !sent && (question !== undefined || error !== undefined);
      if (isStuck) hold();
      else void sync.save();
      return isStuck || !sync.hasUnsaved();
    },
    async close() {
      const save = sync.save();
      lastSaves.set(file, save);
      await save;
      clearTimeout(holding);
      // A file that changes all the time is tried again, but the page may end before.
      hold();
      openTexts().delete(sync);
      return !sync.hasUnsaved();
    },
  };
  openTexts().add(sync);
  show();
  // What could not be saved last time.
  if (edits && !question) void sync.save();
  return sync;
}
