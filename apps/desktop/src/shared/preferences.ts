import { type CodeAppearance, defaultCodeAppearance, readCodeAppearance } from './code-appearance';
import { booleanOr, isRecord, oneOf } from './values';

export type Theme = 'system' | 'light' | 'dark';

const startRoutes = ['last', 'chat', 'create', 'code'] as const;
const shortcuts = ['double-alt', 'ctrl-alt-space'] as const;
const destinations = ['automatic', 'current', 'new'] as const;

export interface Preferences {
  startIn: (typeof startRoutes)[number];
  confirmClose: boolean;
  computerAuto: boolean;
  computerApps: { id: string; name: string }[];
  notifications: { chat: boolean; finished: boolean; input: boolean; background: boolean; sound: boolean };
  appshots: {
    enabled: boolean;
    shortcut: (typeof shortcuts)[number];
    destination: (typeof destinations)[number];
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

const LONGEST_APP_ID = 600;
const LONGEST_APP_NAME = 200;
const MOST_APPS = 100;

/** Any value as preferences; what is missing or wrong comes from the base, field by field. */
export function readPreferences(value: unknown, base: Preferences = defaultPreferences()): Preferences {
  const given = isRecord(value) ? value : {};
  const notifications = isRecord(given.notifications) ? given.notifications : {};
  const appshots = isRecord(given.appshots) ? given.appshots : {};
  return {
    startIn: oneOf(startRoutes, given.startIn) ?? base.startIn,
    confirmClose: booleanOr(given.confirmClose, base.confirmClose),
    computerAuto: booleanOr(given.computerAuto, base.computerAuto),
    computerApps: Array.isArray(given.computerApps) ? readApps(given.computerApps) : base.computerApps,
    notifications: {
      chat: booleanOr(notifications.chat, base.notifications.chat),
      finished: booleanOr(notifications.finished, base.notifications.finished),
      input: booleanOr(notifications.input, base.notifications.input),
      background: booleanOr(notifications.background, base.notifications.background),
      sound: booleanOr(notifications.sound, base.notifications.sound),
    },
    appshots: {
      enabled: booleanOr(appshots.enabled, base.appshots.enabled),
      shortcut: oneOf(shortcuts, appshots.shortcut) ?? base.appshots.shortcut,
      destination: oneOf(destinations, appshots.destination) ?? base.appshots.destination,
      sound: booleanOr(appshots.sound, base.appshots.sound),
    },
    codeAppearance: readCodeAppearance(given.codeAppearance, base.codeAppearance),
  };
}

/** The first entry of an id decides: when that one is wrong, a later one with the same id doesn't count either. */
function readApps(items: readonly unknown[]): Preferences['computerApps'] {
  const seen = new Set<string>();
  const apps: Preferences['computerApps'] = [];
  for (const item of items) {
    if (!isRecord(item) || typeof item.id !== 'string' || seen.has(item.id)) continue;
    const { id, name } = item;
    seen.add(id);
    const valid = /^(window|launch):/.test(id) && id.length <= LONGEST_APP_ID;
    if (valid && typeof name === 'string' && name.length <= LONGEST_APP_NAME) apps.push({ id, name });
  }
  return apps.slice(0, MOST_APPS);
}
