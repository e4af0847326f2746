/*
 * Turns untyped answers of the Code host into the typed records the settings pages work with. The
 * exported readers take `unknown` and test each member they use before passing it on. List entries
 * without the members that identify them are dropped, while optional members get a default, so one
 * bad entry doesn't cost the rest of the list.
 */
import type { AlwaysAllowRule, CodeHostSettings, McpServerEntry, McpSignIn } from '@varnok/desktop/shared/code-records';
import { booleanOr, isRecord } from '@varnok/desktop/shared/values';
import { readPermissions } from '../../lib/permission-profile';

/* What the Code host answers to settings pages. A member that can't be read falls back alone. */

const textOr = <T>(value: unknown, otherwise: T) => (typeof value === 'string' ? value : otherwise);
/**
 * Anything but an array counts as an empty list, and entries that aren't records are skipped, so
 * callers can destructure each entry at once.
 */
const recordsOf = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : []);

/**
 * A shell needs a string path. `{ path: '/bin/sh' }` becomes name '/bin/sh' with `acceptable`
 * false, since that flag counts only when it is exactly true.
 */
export function readCodeSettings(value: unknown): CodeHostSettings {
  const given = isRecord(value) ? value : {};
  return {
    permissions: readPermissions(given.permissions),
    shells: recordsOf(given.shells).flatMap(({ path, name, acceptable }) =>
      typeof path === 'string' ? [{ path, name: textOr(name, path), acceptable: acceptable === true }] : [],
    ),
    shell: textOr(given.shell, null),
    instructions: textOr(given.instructions, ''),
    compaction: booleanOr(given.compaction, true),
    snapshots: booleanOr(given.snapshots, true),
  };
}

/**
 * Without a string id and action a rule is left out. A missing directory becomes null, a missing
 * resource the empty string.
 */
export function readAlwaysAllowRules(value: unknown): AlwaysAllowRule[] {
  return recordsOf(value).flatMap(({ id, directory, action, resource }) =>
    typeof id === 'string' && typeof action === 'string'
      ? [{ id, directory: textOr(directory, null), action, resource: textOr(resource, '') }]
      : [],
  );
}

/** The models of the catalogue, by id and name. */
export function readModelNames(value: unknown): (readonly [id: string, name: string])[] {
  return recordsOf(value).flatMap(({ id, name }) => (typeof id === 'string' ? [[id, textOr(name, id)] as const] : []));
}

export function readMcpServers(value: unknown): McpServerEntry[] {
  return recordsOf(value).flatMap(({ name, config, policy, status, failure, missingVariable, oauth }) => {
    // An unreadable config drops the whole server, because the row and the form both rely on its
    // type.
    const read = readMcpConfig(config);
    if (typeof name !== 'string' || !read) return [];
    return [
      {
        name,
        config: read,
        policy: isRecord(policy) ? policy : {},
        status: textOr(status, ''),
        failure: textOr(failure, undefined),
        missingVariable: textOr(missingVariable, undefined),
        oauth: oauth === true,
      },
    ];
  });
}

function readMcpConfig(value: unknown): McpServerEntry['config'] | undefined {
  if (!isRecord(value)) return undefined;
  // Unknown members travel on in `others`: `editServer` prints the config as JSON to be saved
  // again, and whatever was dropped here would be lost then.
  const { type, url, command, disabled, ...others } = value;
  // Spreading false adds nothing, so `disabled` is either true or absent.
  const config = { ...others, ...(disabled === true && { disabled }) };
  if (type === 'remote' && typeof url === 'string') return { type, url, ...config };
  if (type !== 'local' || !Array.isArray(command)) return undefined;
  // Parts that aren't strings are skipped: `['npx', 3, 'x']` becomes `['npx', 'x']`. An empty list
  // is still accepted.
  return { type, command: command.filter((part) => typeof part === 'string'), ...config };
}

export function readMcpSignIn(value: unknown): McpSignIn | undefined {
  if (!isRecord(value) || typeof value.url !== 'string' || typeof value.name !== 'string') return undefined;
  return {
    url: value.url,
    name: value.name,
    mode: textOr(value.mode, ''),
    directory: textOr(value.directory, undefined),
    instructions: textOr(value.instructions, undefined),
  };
}
