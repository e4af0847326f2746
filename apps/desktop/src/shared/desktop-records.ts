import type { Preferences } from './preferences';

export interface AccountStatus {
  signedIn: boolean;
  /** The stored session was refused; the user signs in again. */
  expired?: boolean;
  user?: { id: string; email: string; name: string; image: string | null };
}

export interface PreferencesSnapshot {
  preferences: Preferences;
  openAtLogin: boolean;
  version: string;
  /** Version of a downloaded update that is ready to apply. */
  update: string | null;
  updates: boolean;
  development: boolean;
  appshots: AppshotStatus;
}

export interface UpdateState {
  status: 'idle' | 'checking' | 'downloading' | 'current' | 'ready' | 'error';
  /** Milliseconds since the epoch. */
  checkedAt: number | null;
  version: string | null;
}

export interface FileInfo {
  path: string;
  name: string;
  size: number;
  modified: number;
  kind: 'folder' | 'text' | 'binary';
  /** The first bytes, at most 256. */
  head: number[];
}
export interface AppLogo {
  type: string;
  bytes: Uint8Array;
}

/** A context menu that the page draws. */
export interface ContextMenuRequest {
  x: number;
  y: number;
  editable: boolean;
  selection: string;
  /** Address of the link under the pointer, else empty. */
  link: string;
  /** Address of the picture under the pointer, else empty. */
  image: string;
  misspelled: string;
  suggestions: readonly string[];
  can: { cut: boolean; copy: boolean; paste: boolean; selectAll: boolean };
}

export interface Area {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface ComputerState {
  directory: string;
  session?: string;
  app?: string;
  phase: 'starting' | 'active' | 'paused';
  action: string;
  /** Escape stops the task. */
  shortcut: boolean;
}

export interface AppshotStatus {
  state: 'off' | 'starting' | 'ready' | 'failed' | 'unsupported';
  error?: string;
}
export interface Appshot {
  app: string;
  title: string;
  /** PNG in Base64. */
  image: string;
  icon: string | null;
  text: string;
  complete: boolean;
  x: number;
  y: number;
  width: number;
  height: number;
  sound: boolean;
  destination: 'automatic' | 'current' | 'new';
  /** Where the window lay, relative to ours. */
  from?: Area;
  flight?: number;
}
export interface RecentApp {
  id: number;
  app: string;
  icon: string | null;
}

export interface BrowserTabState {
  id: string;
  url: string;
  title: string;
  loading: boolean;
  back: boolean;
  forward: boolean;
  /** Addresses of the local files that the page has read, such as styles and pictures. */
  files: string[];
  error?: string;
  /** What the page has sent as a file, until it loads anew. Without a path it could not be kept. */
  download?: { name: string; path?: string };
}
export interface PickedElement {
  url: string;
  selector: string;
  tag: string;
  text: string;
  width: number;
  height: number;
  image: string | null;
}
