/*
 * Keeps design preferences in two JSON files, one personal and one for the project. Reading
 * tolerates damage: entries that fail the check are left out and the result carries a warning. A
 * change takes its turn in a queue for its file, reads the list, builds a new one and saves it,
 * then both files are read again for the answer. The helpers never alter a list in place, so an
 * unchanged array means there is nothing to save.
 */
import { randomUUID } from 'node:crypto';
import { copyFile, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { saveJson } from '@varnok/common/atomic-file';
import { resolveCodeHome } from '@varnok/common/code-paths';
import { createSerialQueue } from '@varnok/common/serial-queue';
import { parseCanvasUri } from '../document/canvas-uri';
import { isRecord } from '../document/fields';
import { canvasProjectDir } from './project-folders';
import type { CanvasPreference, CanvasPreferenceChange, CanvasPreferences, PreferenceScope } from './records';

/** Changes of one file follow each other, whichever store asked for them, so that none is lost. */
const pendingMemory = createSerialQueue();

/**
 * A scope outside the types fails here, before a change enters the queue.
 */
export function preferencesPath(projectDir: string, scope: PreferenceScope, codeHome?: string): string {
  if (scope === 'personal') return join(resolveCodeHome(codeHome), 'canvas', 'preferences.json');
  if (scope === 'project') return join(canvasProjectDir(projectDir, codeHome), 'preferences.json');
  throw new Error('Choose personal or project preferences.');
}

/**
 * Applied to stored entries and to new ones alike, so whatever is added can be read back. A
 * reference is allowed only in the project's list and must parse as a canvas URI.
 */
function validPreference(entry: unknown, scope: PreferenceScope): entry is CanvasPreference {
  if (!isRecord(entry) || typeof entry.id !== 'string' || typeof entry.text !== 'string' || !entry.text.trim()) {
    return false;
  }
  if (entry.reference === undefined) return true;
  return scope === 'project' && typeof entry.reference === 'string' && !!parseCanvasUri(entry.reference);
}

interface StoredPreferences {
  readonly entries: readonly CanvasPreference[];
  /** Whether the file holds anything else than entries. */
  readonly isDamaged: boolean;
}

async function readStored(file: string, scope: PreferenceScope): Promise<StoredPreferences> {
  let text: string;
  try {
    text = await readFile(file, 'utf8');
  } catch (error) {
    // A missing file is an empty list, not a damaged one. Other errors go on to the caller: a
    // change that took them for an empty list would overwrite the entries.
    if (isMissingFile(error)) return { entries: [], isDamaged: false };
    throw error;
  }
  const list = parsed(text);
  if (!Array.isArray(list)) return { entries: [], isDamaged: true };
  const entries = list.filter((entry) => validPreference(entry, scope));
  // Three items of which two are valid give two entries and `isDamaged`.
  return { entries, isDamaged: entries.length < list.length };
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    // JSON has no undefined, so this falls under "not a list" in `readStored`.
    return undefined;
  }
}

/** One damaged file costs neither the other list nor the entries in it that can be read. */
export async function readAllPreferences(projectDir: string, codeHome?: string): Promise<CanvasPreferences> {
  // Here even a file that can't be opened becomes a warning, unlike in a change, which fails.
  const read = (scope: PreferenceScope) =>
    readStored(preferencesPath(projectDir, scope, codeHome), scope).catch(() => ({ entries: [], isDamaged: true }));
  const [personal, project] = await Promise.all([read('personal'), read('project')]);
  return {
    personal: personal.entries,
    project: project.entries,
    ...((personal.isDamaged || project.isDamaged) && { warning: 'Some design preferences can’t be read.' }),
  };
}

export async function changePreferences(
  projectDir: string,
  change: CanvasPreferenceChange,
  sourceName?: string,
  codeHome?: string,
): Promise<CanvasPreferences> {
  const file = preferencesPath(projectDir, change.scope, codeHome);
  // Reading and saving must share one turn. Two additions that both read [A] would otherwise save
  // [A, B] and [A, C], and one would be gone.
  await pendingMemory.run(file, async () => {
    const { entries, isDamaged } = await readStored(file, change.scope);
    const changed = change.action === 'add' ? added(entries, change, sourceName) : edited(entries, change);
    // A duplicate addition returns the very array it was given. The file then stays untouched,
    // damaged or not.
    if (changed === entries) return;
    // What can't be read may still be worth a look.
    if (isDamaged) await copyFile(file, `${file}.damaged`);
    // Saving replaces the file, so the copy of a damaged one has to be complete before this.
    await saveJson(file, changed);
  });
  return readAllPreferences(projectDir, codeHome);
}

type Entries = readonly CanvasPreference[];

/**
 * The text is trimmed before it is checked and compared, so " Calm " repeats "Calm". The same text
 * with a different reference is a new entry; the source name doesn't count.
 */
function added(
  entries: Entries,
  { scope, text = '', reference }: CanvasPreferenceChange,
  sourceName?: string,
): Entries {
  const entry = { id: randomUUID(), text: text.trim(), reference, sourceName };
  if (!validPreference(entry, scope)) throw new Error('Invalid Canvas preference or reference.');
  const exists = entries.some((other) => other.text === entry.text && other.reference === reference);
  return exists ? entries : [...entries, entry];
}

function edited(entries: Entries, { action, text, previous }: CanvasPreferenceChange): Entries {
  // The entry is found by id, then must still have the text and reference the caller last saw.
  // Without `previous` no id matches, and the change is refused as out of date.
  const entry = entries.find((other) => other.id === previous?.id);
  if (!entry || entry.text !== previous?.text || entry.reference !== previous.reference) {
    throw new Error('This preference changed. Reopen preferences to refresh.');
  }
  const newText = text?.trim();
  if (action === 'remove') return entries.filter((other) => other !== entry);
  if (action !== 'update' || !newText) throw new Error('Invalid Canvas preference change.');
  // The changed entry keeps its place, id, reference and source name.
  return entries.map((other) => (other === entry ? { ...entry, text: newText } : other));
}

export function isMissingFile(error: unknown): boolean {
  return error instanceof Error && 'code' in error && error.code === 'ENOENT';
}
