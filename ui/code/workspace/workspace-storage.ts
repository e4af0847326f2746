import type { ModelChoice } from '@varnok/desktop/shared/code-records';
import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { persistent, storedKeys } from '@varnok/shell/lib/storage';
import { readModelChoice } from '@varnok/shell/models/model-choice';
import type { ActiveConversation } from './current-session';

/*
 * What brings the user back to where they were. Storage may be full or refused:
 * everything then counts as absent, and the workspace goes on without it.
 */

const KEYS = {
  lastProject: 'varnok-code-last-project',
  sessionModels: 'varnok-code-session-models',
  sideWidth: 'varnok-code-side-width',
  sideHidden: 'varnok-code-side-hidden',
  panelWidth: 'varnok-code-panel-width',
  folded: 'varnok-code-folded',
} as const;

/** Pixels. */
export const SIDEBAR_WIDTH = { min: 200, fallback: 264, max: 420 } as const;
export const PANEL_WIDTH = { min: 320, fallback: 520 } as const;
/** What the thread keeps beside a side panel. */
export const MAIN_COLUMN_RESERVE = 380;

export function readActiveConversation(): ActiveConversation {
  const stored = persistent.readJson(storedKeys.codeActive);
  if (!isPlainObject(stored)) return { folder: null, session: null };
  const { folder, session, standalone, project, draftFrom } = stored;
  return {
    folder: optionalString(folder) ?? null,
    session: optionalString(session) ?? null,
    ...(standalone === true && { standalone }),
    ...(typeof project === 'string' && { project }),
    ...(typeof draftFrom === 'string' && { draftFrom }),
  };
}

export function storeActiveConversation(active: ActiveConversation) {
  persistent.writeJson(storedKeys.codeActive, active);
}

export function readLastProject(): string | undefined {
  return optionalString(persistent.readJson(KEYS.lastProject));
}

export function storeLastProject(folder: string | undefined) {
  persistent.writeJson(KEYS.lastProject, folder ?? null);
}

/** The models that conversations were given by hand, by session. */
export function readSessionModels(): ReadonlyMap<string, ModelChoice> {
  const stored = persistent.readJson(KEYS.sessionModels);
  return new Map(
    isPlainObject(stored) ? Object.entries(stored).map(([id, choice]) => [id, readModelChoice(choice)]) : [],
  );
}

export function storeSessionModels(choices: ReadonlyMap<string, ModelChoice>) {
  persistent.writeJson(KEYS.sessionModels, Object.fromEntries(choices));
}

/** Folders whose sessions are put away in the sidebar. */
export function readFoldedFolders(): string[] {
  const stored = persistent.readJson(KEYS.folded);
  return Array.isArray(stored) ? stored.filter((folder) => typeof folder === 'string') : [];
}

export function storeFoldedFolders(folders: readonly string[]) {
  persistent.writeJson(KEYS.folded, folders);
}

type WidthName = 'sideWidth' | 'panelWidth';

export function readWidth(name: WidthName): number {
  const { min, fallback } = name === 'sideWidth' ? SIDEBAR_WIDTH : PANEL_WIDTH;
  const stored = persistent.readJson(KEYS[name]);
  return typeof stored === 'number' && stored >= min ? stored : fallback;
}

export function storeWidth(name: WidthName, width: number) {
  persistent.writeJson(KEYS[name], width);
}

export function readSidebarHidden(): boolean {
  return persistent.readJson(KEYS.sideHidden) === true;
}

export function storeSidebarHidden(hidden: boolean) {
  persistent.writeJson(KEYS.sideHidden, hidden);
}
