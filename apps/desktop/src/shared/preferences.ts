import { type CodeAppearance, defaultCodeAppearance } from './code-appearance';

export type Theme = 'system' | 'light' | 'dark';

export interface Preferences {
  startIn: 'last' | 'chat' | 'create' | 'code';
  confirmClose: boolean;
  computerAuto: boolean;
  computerApps: { id: string; name: string }[];
  notifications: { chat: boolean; finished: boolean; input: boolean; background: boolean; sound: boolean };
  appshots: {
    enabled: boolean;
    shortcut: 'double-alt' | 'ctrl-alt-space';
    destination: 'automatic' | 'current' | 'new';
    sound: boolean;
  };
  codeAppearance: CodeAppearance;
}

/** What the page may send: any members, the nested records in part. */
export type PreferencesChange = Partial<Omit<Preferences, 'notifications' | 'appshots' | 'codeAppearance'>> & {
  notifications?: Partial<Preferences['notifications']>;
  appshots?: Partial<Preferences['appshots']>;
  codeAppearance?: Partial<CodeAppearance>;
};

export function defaultPreferences(): Preferences {
  return {
    startIn: 'last',
    confirmClose: true,
    computerAuto: true,
    computerApps: [],
    notifications: { chat: true, finished: true, input: true, background: true, sound: false },
    appshots: { enabled: true, shortcut: 'double-alt', destination: 'automatic', sound: true },
    codeAppearance: { ...defaultCodeAppearance },
  };
}
