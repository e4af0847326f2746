import type { Dialogs, MainWindow } from '../host/application-host';

export type Permission = 'deny' | 'task' | 'always';
export interface PermissionRequest {
  /** Name of the application. */
  app: string;
  /** Of the window. */
  title?: string;
  /** To start the application, not to use a window of it. */
  launch: boolean;
  /** The answer may be kept beyond the task. */
  remember: boolean;
}
/** Applications that the user has allowed for good. */
export interface RememberedApps {
  has(id: string): boolean;
  add(id: string, name: string): void;
}

export interface PermissionQuestionOptions {
  ask: Dialogs['ask'];
  window: () => MainWindow | undefined;
  showWindow: () => void;
}

/** Asks the user, over our own window. */
export function createPermissionQuestion({ ask, window, showWindow }: PermissionQuestionOptions) {
  return async (request: PermissionRequest, signal: AbortSignal): Promise<Permission> => {
    const owner = window();
    if (!owner || signal.aborted) return 'deny';
    showWindow();
    const { app, launch, remember } = request;
    const question = {
      title: 'Varnok Computer',
      message: launch ? `Open ${app}?` : `Let Varnok use ${app}?`,
      detail: detailOf(request),
      buttons: ["Don't allow", 'Allow for this task', ...(remember ? ['Always allow'] : [])],
      cancel: 0,
    };
    const answer = await ask(owner, question, signal);
    if (signal.aborted) return 'deny';
    return (['deny', 'task', 'always'] as const)[answer] ?? 'deny';
  };
}

function detailOf({ title, launch, remember }: PermissionRequest): string {
  const allowed = launch
    ? 'This lets Varnok launch the app for the current task.'
    : 'Varnok can read this window, take screenshots, click, scroll, press navigation keys and enter text for the current task.';
  const lasting = remember
    ? ' Always allow lets Varnok use it in later tasks too, until you remove it in Settings → Code.'
    : '';
  return allowed + lasting + (title && !launch ? `\n\nWindow: ${title}` : '');
}

export interface TaskPermissionsOptions {
  approve: (request: PermissionRequest, signal: AbortSignal) => Promise<Permission>;
  remembered: RememberedApps;
  /** The user lets agents of this session work without questions. */
  unasked: () => boolean;
  signal: AbortSignal;
  /** Shows that the question is open, and what came of it. */
  asking: (app: string) => void;
  answered: (granted: boolean) => void;
}
/** What the user has allowed and denied in one task. */
export interface TaskPermissions {
  isApproved(id: string): boolean;
  /** `lasting` names the application beyond the task, where it can be told. */
  allow(id: string, lasting: string | undefined, request: Omit<PermissionRequest, 'remember'>): Promise<boolean>;
}

export function taskPermissions(options: TaskPermissionsOptions): TaskPermissions {
  const { approve, remembered, unasked, signal, asking, answered } = options;
  const answers = new Map<string, boolean>();
  return {
    isApproved: (id) => answers.get(id) === true,
    async allow(id, lasting, request) {
      const known = answers.get(id);
      if (known !== undefined) return known;
      if ((lasting && remembered.has(lasting)) || unasked()) {
        answers.set(id, true);
        return true;
      }
      asking(request.app);
      const answer = await approve({ ...request, remember: lasting !== undefined }, signal);
      signal.throwIfAborted();
      const granted = answer !== 'deny';
      if (answer === 'always' && lasting) remembered.add(lasting, request.app);
      answers.set(id, granted);
      answered(granted);
      return granted;
    },
  };
}
