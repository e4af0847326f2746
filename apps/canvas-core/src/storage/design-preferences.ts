import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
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

export function preferencesPath(projectDir: string, scope: PreferenceScope, codeHome?: string): string {
  if (scope === 'personal') return join(resolveCodeHome(codeHome), 'canvas', 'preferences.json');
  if (scope === 'project') return join(canvasProjectDir(projectDir, codeHome), 'preferences.json');
  throw new Error('Choose personal or project preferences.');
}

export function validPreference(entry: unknown, scope: PreferenceScope): entry is CanvasPreference {
  if (!isRecord(entry) || typeof entry.id !== 'string' || typeof entry.text !== 'string' || !entry.text.trim()) {
    return false;
  }
  if (entry.reference === undefined) return true;
  return scope === 'project' && typeof entry.reference === 'string' && !!parseCanvasUri(entry.reference);
}

export async function readPreferences(
  projectDir: string,
  scope: PreferenceScope,
  codeHome?: string,
): Promise<readonly CanvasPreference[]> {
  const file = preferencesPath(projectDir, scope, codeHome);
  let text: string;
  try {
    text = await readFile(file, 'utf8');
  } catch (error) {
    if (isMissingFile(error)) return [];
    throw error;
  }
  const list: unknown = JSON.parse(text);
  if (Array.isArray(list) && list.every((entry) => validPreference(entry, scope))) return list;
  throw new Error('Invalid Canvas preferences.');
}

export async function readAllPreferences(projectDir: string, codeHome?: string): Promise<CanvasPreferences> {
  const [personal, project] = await Promise.all([
    readPreferences(projectDir, 'personal', codeHome),
    readPreferences(projectDir, 'project', codeHome),
  ]);
  return { personal, project };
}

export async function changePreferences(
  projectDir: string,
  change: CanvasPreferenceChange,
  sourceName?: string,
  codeHome?: string,
): Promise<CanvasPreferences> {
  const file = preferencesPath(projectDir, change.scope, codeHome);
  await pendingMemory.run(file, async () => {
    const entries = await readPreferences(projectDir, change.scope, codeHome);
    const changed = change.action === 'add' ? added(entries, change, sourceName) : edited(entries, change);
    if (changed !== entries) await saveJson(file, changed);
  });
  return readAllPreferences(projectDir, codeHome);
}

type Entries = readonly CanvasPreference[];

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
  const entry = entries.find((other) => other.id === previous?.id);
  if (!entry || entry.text !== previous?.text || entry.reference !== previous.reference) {
    throw new Error('This preference changed. Reopen preferences to refresh.');
  }
  const newText = text?.trim();
  if (action === 'remove') return entries.filter((other) => other !== entry);
  if (action !== 'update' || !newText) throw new Error('Invalid Canvas preference change.');
  return entries.map((other) => (other === entry ? { ...entry, text: newText } : other));
}

export function isMissingFile(error: unknown): boolean {
  return error instanceof Error && 'code' in error && error.code === 'ENOENT';
}
