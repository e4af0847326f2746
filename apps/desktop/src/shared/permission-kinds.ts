/** What the user can allow for good, as the settings name it. */
export const PERMISSION_KINDS: ReadonlyMap<string, string> = new Map([
  ['edit', 'Edit files'],
  ['shell', 'Run command'],
  ['external_directory', 'Outside the project'],
  ['read', 'Read files'],
  ['webfetch', 'Open web pages'],
  ['websearch', 'Search the web'],
]);

const KINDS = new Map([
  ['write', 'edit'],
  ['patch', 'edit'],
  ['bash', 'shell'],
]);

/** One rule covers all actions of a kind. */
export function permissionKind(action: string): string {
  return KINDS.get(action) ?? action;
}
