import type { Desktop, Dialogs, MainWindow } from '../host/application-host';
import type { CodeAppearance } from '../shared/code-appearance';
import type { Preferences, PreferencesChange } from '../shared/preferences';

type Imported = NonNullable<CodeAppearance['imported']>;

/** The background that the user has imported for Code. */
export interface CodeBackgroundFiles {
  import(source: string): Promise<Imported>;
  remove(asset: Imported): Promise<void>;
  serve(request: Request, asset: Imported | null, id: unknown): Promise<Response>;
}

export function createCodeBackgroundFiles(_root: () => string, _toJpeg: Desktop['toJpeg']): CodeBackgroundFiles {
  throw new Error('Not available');
}

export interface CodeBackgroundsOptions {
  files: CodeBackgroundFiles;
  preferences(): Preferences;
  setPreferences(change: PreferencesChange): Promise<Preferences>;
  dialogs: Pick<Dialogs, 'choose'>;
  /** The main window while it lives. */
  window(): MainWindow | undefined;
}
/** Answers `prefs:importCodeBackground` and `prefs:resetCodeAppearance`. */
export interface CodeBackgrounds {
  importBackground(): Promise<CodeAppearance | null>;
  resetAppearance(): Promise<CodeAppearance>;
}

export function createCodeBackgrounds(_options: CodeBackgroundsOptions): CodeBackgrounds {
  throw new Error('Not available');
}
