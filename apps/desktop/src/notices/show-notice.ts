import type { Dialogs } from '../host/application-host';
import { appendLine } from '../log-file';
import type { Preferences } from '../shared/preferences';

export interface Notice {
  title: string;
  body: string;
  kind: 'chat' | 'finished' | 'input';
}
export interface ShowNoticeOptions {
  preferences: () => Preferences['notifications'];
  /** Path of what the main window shows while it has the focus. */
  seen: () => string | undefined;
  /** Development builds: notices go to this file, one JSON line each. */
  logFile?: string;
  notify: Dialogs['notify'];
}

/** Where the user sees it without a notice. */
const PATHS: Record<Notice['kind'], string> = { chat: '/chat', finished: '/code', input: '/code' };
const LONGEST_TITLE = 120;
const LONGEST_BODY = 240;

/** Shows one system notice when the user's preferences allow it. */
export function createShowNotice(options: ShowNoticeOptions): (notice: Notice, click: () => void) => void {
  const { preferences, seen, logFile, notify } = options;
  return ({ title, body, kind }, click) => {
    const wanted = preferences();
    if (!wanted[kind] || (wanted.background && seen() === PATHS[kind])) return;
    if (logFile) return appendLine(logFile, JSON.stringify({ title, body, kind }));
    notify({ title: title.slice(0, LONGEST_TITLE), body: body.slice(0, LONGEST_BODY), silent: !wanted.sound }, click);
  };
}
