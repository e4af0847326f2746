import { constants } from 'node:fs';
import { access, copyFile, readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { saveJson } from '@varnok/common/atomic-file';
import { readRecord } from '@varnok/common/json-record';
import { createSerialQueue } from '@varnok/common/serial-queue';
import type { CodeHostSettings } from '@varnok/desktop/shared/code-records';
import { permissionModes, permissionRules } from '@varnok/desktop/shared/session-records';
import * as v from 'valibot';

export type StoredSettings = Omit<CodeHostSettings, 'shells'>;

const rule = v.picklist(permissionRules);
export const permissionProfile = v.object({
  mode: v.picklist(permissionModes),
  custom: v.object({ edit: rule, shell: rule, external_directory: rule }),
});
export const settingsChange = v.partial(
  v.object({
    permissions: permissionProfile,
    shell: v.nullable(v.string()),
    instructions: v.string(),
    compaction: v.boolean(),
    snapshots: v.boolean(),
  }),
);

const DEFAULTS: StoredSettings = {
  permissions: { mode: 'ask', custom: { edit: 'ask', shell: 'ask', external_directory: 'ask' } },
  shell: null,
  instructions: '',
  compaction: true,
  snapshots: true,
};

export interface SettingsStore {
  readonly current: StoredSettings;
  read(): Promise<CodeHostSettings>;
  /** Merges only what is given. */
  write(change: v.InferOutput<typeof settingsChange>): Promise<void>;
  /** The program that runs commands. */
  shell(): Promise<string>;
}

export async function openSettings(config: string): Promise<SettingsStore> {
  const file = join(config, 'settings.json');
  const writes = createSerialQueue();
  let current = await readSettings(file);
  let shells: Promise<CodeHostSettings['shells']> | undefined;
  const found = () => {
    shells ??= findShells();
    return shells;
  };
  return {
    get current() {
      return current;
    },
    read: async () => ({ ...current, shells: await found() }),
    write: (change) =>
      writes.run(file, async () => {
        const next = { ...current, ...change };
        await saveJson(file, next);
        current = next;
      }),
    async shell() {
      const usable = (await found()).filter((shell) => shell.acceptable);
      const chosen = usable.find(({ path }) => path === current.shell) ?? usable[0];
      return chosen?.path ?? (process.platform === 'win32' ? 'powershell.exe' : '/bin/sh');
    },
  };
}

/** A damaged member falls back alone, so that one slip doesn't cost the rest. */
async function readSettings(file: string): Promise<StoredSettings> {
  const text = await readFile(file, 'utf8').catch(() => '{}');
  const stored = readRecord(text);
  const kept: [string, unknown][] = [];
  let damaged = !stored || Object.keys(stored).some((name) => !(name in settingsChange.entries));
  for (const [name, entry] of Object.entries(settingsChange.entries)) {
    const read = v.safeParse(entry, stored?.[name]);
    if (!read.success) damaged = true;
    else if (read.output !== undefined) kept.push([name, read.output]);
  }
  // The next change would write over what somebody may still want to mend.
  if (damaged) await copyFile(file, `${file}.damaged`).catch((error: unknown) => console.error(error));
  return { ...DEFAULTS, ...Object.fromEntries(kept) };
}

/** Best first. Shells whose language differs from what agents write are listed, but not offered. */
async function findShells(): Promise<CodeHostSettings['shells']> {
  const candidates =
    process.platform === 'win32'
      ? [
          join(process.env.ProgramFiles ?? 'C:\\Program Files', 'PowerShell\\7\\pwsh.exe'),
          join(process.env.SystemRoot ?? 'C:\\Windows', 'System32\\WindowsPowerShell\\v1.0\\powershell.exe'),
          join(process.env.ProgramFiles ?? 'C:\\Program Files', 'Git\\bin\\bash.exe'),
        ]
      : [
          process.env.SHELL,
          // The list of the machine often begins with the plainest shell, so the comfortable ones stand before it.
          '/bin/bash',
          '/bin/zsh',
          ...(await readFile('/etc/shells', 'utf8').catch(() => '')).split('\n').map((line) => line.trim()),
          '/bin/sh',
        ];
  const shells = new Map<string, CodeHostSettings['shells'][number]>();
  for (const path of candidates) {
    if (!path || path.startsWith('#')) continue;
    const name = basename(path).replace(/\.exe$/, '');
    // The same program often stands in /bin and /usr/bin.
    if (shells.has(name) || !/^(ba|z|da|k|fi|c|tc|power)?sh$|^pwsh$/.test(name)) continue;
    const runs = await access(path, constants.X_OK).then(
      () => true,
      () => false,
    );
    if (runs) shells.set(name, { path, name, acceptable: !/^(fi|c|tc)sh$/.test(name) });
  }
  return [...shells.values()];
}
