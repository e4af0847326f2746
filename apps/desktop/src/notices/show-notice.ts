import type { Dialogs } from '../host/application-host';
import type { Preferences } from '../shared/preferences';

export interface Notice {
  title: string;
  body: string;
  kind: 'chat' | 'finished' | 'input';
}
export interface ShowNoticeOptions {
  preferences(): Preferences['notifications'];
  /** Has the main window the focus? */
  focused(): boolean;
  /** Development builds: notices go to this file, one JSON line each. */
  logFile?: string;
  notify: Dialogs['notify'];
}

/** Shows one system notice when the user's preferences allow it. */
export function createShowNotice(_options: ShowNoticeOptions): (notice: Notice, click: () => void) => void {
  throw new Error('Not available');
}
