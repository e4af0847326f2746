import { readFileSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { writeFileAtomically } from '@varnok/common/atomic-file';
import { createSerialQueue } from '@varnok/common/serial-queue';
import { defaultPreferences, type Preferences, readPreferences, type Theme } from '../shared/preferences';
import { isRecord, oneOf } from '../shared/values';

export interface WindowBounds {
  x: number;
  y: number;
  width: number;
  height: number;
  maximized: boolean;
}
export interface DesktopSettings {
  theme: Theme;
  /** Somebody was, when it was last asked. */
  signedIn: boolean;
  bounds?: WindowBounds;
  /** Folders the user has opened, the last one first. */
  projects: string[];
  hiddenProjects: string[];
  preferences: Preferences;
}

/** What the shell keeps between runs, in one file. */
export interface Settings {
  theme: () => Theme;
  setTheme: (theme: Theme) => void;
  signedIn: () => boolean;
  setSignedIn: (signedIn: boolean) => void;
  bounds: () => WindowBounds | undefined;
  setBounds: (bounds: WindowBounds) => void;
  preferences: () => Preferences;
  /** Takes any members, the nested records in part; answers once they are saved. */
  setPreferences: (change: unknown) => Promise<Preferences>;
  projects: () => string[];
  hiddenProjects: () => string[];
  rememberProject: (folder: string) => void;
  hideProject: (folder: string) => void;
  /** Completes when everything is on disk. */
  saved: () => Promise<void>;
}

const MOST_PROJECTS = 50;
const MOST_HIDDEN_PROJECTS = 200;

/** Reads the file at once; `applyTheme` learns the theme now and at each change. */
export function loadSettings(file: string, applyTheme: (theme: Theme) => void): Settings {
  const stored = readStored(file);
  const settings = readSettings(stored.value);
  applyTheme(settings.theme);

  const writes = createSerialQueue();
  let setAside = stored.unreadable;
  const save = () => {
    const text = JSON.stringify(settings);
    return writes.run(file, async () => {
      if (setAside) await rename(file, `${file}.unreadable`).catch(unlessMissing);
      setAside = false;
      await writeFileAtomically(file, text);
    });
  };
  // Losing one of these is no reason to disturb the user.
  const saveQuietly = () => void save().catch(() => {});

  return {
    theme: () => settings.theme,
    setTheme(theme) {
      settings.theme = theme;
      applyTheme(theme);
      saveQuietly();
    },
    signedIn: () => settings.signedIn,
    setSignedIn(signedIn) {
      if (signedIn === settings.signedIn) return;
      settings.signedIn = signedIn;
      saveQuietly();
    },
    bounds: () => settings.bounds,
    setBounds(bounds) {
      if (JSON.stringify(bounds) === JSON.stringify(settings.bounds)) return;
      settings.bounds = bounds;
      saveQuietly();
    },
    preferences: () => settings.preferences,
    async setPreferences(change) {
      const preferences = readPreferences(change, settings.preferences);
      settings.preferences = preferences;
      await save();
      return preferences;
    },
    projects: () => [...settings.projects],
    hiddenProjects: () => [...settings.hiddenProjects],
    rememberProject(folder) {
      settings.projects = [folder, ...without(settings.projects, folder)].slice(0, MOST_PROJECTS);
      settings.hiddenProjects = without(settings.hiddenProjects, folder);
      saveQuietly();
    },
    hideProject(folder) {
      settings.projects = without(settings.projects, folder);
      settings.hiddenProjects = [folder, ...without(settings.hiddenProjects, folder)].slice(0, MOST_HIDDEN_PROJECTS);
      saveQuietly();
    },
    saved: () => writes.settled(),
  };
}

export const settingsFile = (userData: string): string => join(userData, 'desktop-settings.json');

/** What a start needs before all else. */
export const storedSettings = (file: string): DesktopSettings => readSettings(readStored(file).value);

/** A file that is there but can't be understood is kept under another name before the first save. */
function readStored(file: string): { value: unknown; unreadable: boolean } {
  try {
    const value: unknown = JSON.parse(readFileSync(file, 'utf8'));
    return { value, unreadable: !isRecord(value) || Array.isArray(value) };
  } catch (error) {
    return { value: undefined, unreadable: !isMissing(error) };
  }
}

const isMissing = (error: unknown) => isRecord(error) && error.code === 'ENOENT';

function unlessMissing(error: unknown): void {
  if (!isMissing(error)) throw error;
}

export function readSettings(value: unknown): DesktopSettings {
  const stored = isRecord(value) ? value : {};
  return {
    theme: oneOf(['light', 'dark'], stored.theme) ?? 'system',
    signedIn: stored.signedIn === true,
    bounds: readBounds(stored.bounds),
    projects: readFolders(stored.projects, MOST_PROJECTS),
    hiddenProjects: readFolders(stored.hiddenProjects, MOST_HIDDEN_PROJECTS),
    preferences: readPreferences(stored.preferences, defaultPreferences()),
  };
}

function readBounds(value: unknown): WindowBounds | undefined {
  if (!isRecord(value)) return undefined;
  const { x, y, width, height, maximized } = value;
  const finite = (side: unknown): side is number => typeof side === 'number' && Number.isFinite(side);
  if (!finite(x) || !finite(y) || !finite(width) || !finite(height)) return undefined;
  return { x, y, width, height, maximized: maximized === true };
}

function readFolders(value: unknown, most: number): string[] {
  const folders = Array.isArray(value) ? value : [];
  return folders.filter((folder) => typeof folder === 'string' && isAbsolute(folder)).slice(0, most);
}

/** Letter case never makes a second entry, whatever the file system says. */
function without(folders: readonly string[], folder: string): string[] {
  return folders.filter((other) => other.toLowerCase() !== folder.toLowerCase());
}
