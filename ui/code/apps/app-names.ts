/** Display names of the apps known in this run; every app list that comes in adds to them. */
const appNames = new Map([
  ['googledocs', 'Google Docs'],
  ['googlesheets', 'Google Sheets'],
  ['googleslides', 'Google Slides'],
  ['googledrive', 'Google Drive'],
  ['googlecalendar', 'Google Calendar'],
  ['gmail', 'Gmail'],
  ['github', 'GitHub'],
  ['linear', 'Linear'],
  ['notion', 'Notion'],
  ['slack', 'Slack'],
]);

export function isAppId(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z0-9_-]{1,40}$/.test(value);
}

export function addAppNames(apps: readonly { id: string; name: string }[]) {
  for (const { id, name } of apps) {
    if (isAppId(id) && name.trim() !== '' && name.length <= 100) appNames.set(id, name.trim());
  }
}

export function appDisplayName(id: string): string {
  const words = id.replace(/[-_]+/g, ' ');
  return appNames.get(id) ?? words.charAt(0).toUpperCase() + words.slice(1);
}

/** How the names of an app's actions begin. */
export function appActionPrefix(id: string): string {
  return `${id.replaceAll('-', '_')}_`;
}

/** The app that an action belongs to by its name; of two that fit, the longer id. */
export function appIdOfToolName(text: string): string | undefined {
  let best: string | undefined;
  for (const id of appNames.keys()) {
    if (text.startsWith(appActionPrefix(id)) && id.length > (best?.length ?? 0)) best = id;
  }
  return best;
}
