/*
 * Lists the apps of the Windows Start menu through PowerShell and opens one through Explorer. The
 * list is parsed from JSON, then cut down to entries with a plain id that aren't blocked and match
 * the query. Opening uses the id as it stands, so an entry should come from that filtered list.
 */
import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { isRecord } from '../shared/values';

const LIST_MS = 5000;
const MOST_APPS = 20;
const LIST_COMMAND =
  '[Console]::OutputEncoding = [Text.Encoding]::UTF8; Get-StartApps | Select-Object Name,AppID | ConvertTo-Json -Compress';

/** Through these an agent would reach all the rest. */
const BLOCKED = /terminal|powershell|command prompt|cmd\.exe|regedit|credentialuibroker|taskmgr|task manager/i;
/**
 * Slashes, backslashes and spaces don't fit, so entries whose id is a file path or a link drop
 * out.
 */
const APP_ID = /^[a-zA-Z0-9._!{}-]{1,200}$/;

/** An entry of the Start menu. */
export interface StartApp {
  name: string;
  appId: string;
}

/**
 * A query that isn't text matches everything, and so does a blank one. Otherwise case and outer
 * spaces don't count: ` note ` finds `Notepad`.
 */
export const matches = (name: string, query: unknown): boolean =>
  typeof query !== 'string' || name.toLowerCase().includes(query.slice(0, 120).trim().toLowerCase());

export async function findInstalledApps(query: string, signal: AbortSignal): Promise<StartApp[]> {
  const program = systemProgram('System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe');
  // Running out of time, an abort and too much output all reject the call and end in the one error
  // below, which keeps the real cause.
  const options = { windowsHide: true, timeout: LIST_MS, signal, maxBuffer: 16 * 1024 * 1024 };
  let apps: StartApp[];
  try {
    const command = ['-NoProfile', '-NonInteractive', '-Command', LIST_COMMAND];
    apps = readApps((await promisify(execFile)(program, command, options)).stdout);
  } catch (error) {
    throw new Error('The Start menu could not be read. Try again, or ask the user to open the app.', { cause: error });
  }
  return apps
    .filter(({ name, appId }) => APP_ID.test(appId) && !BLOCKED.test(`${name} ${appId}`) && matches(name, query))
    .slice(0, MOST_APPS);
}

/** A single entry comes without a list around it. */
function readApps(output: string): StartApp[] {
  // No output at all counts as an empty list.
  const found: unknown = JSON.parse(output.trim() || '[]');
  return (Array.isArray(found) ? found : [found])
    .filter(isRecord)
    .flatMap(({ Name: name, AppID: appId }) =>
      typeof name === 'string' && typeof appId === 'string' ? [{ name, appId }] : [],
    );
}

export async function openInstalledApp({ appId }: StartApp): Promise<void> {
  const child = spawn(systemProgram('explorer.exe'), [`shell:AppsFolder\\${appId}`], {
    windowsHide: true,
    stdio: 'ignore',
    detached: true,
  });
  // Waits only until Explorer has started, and fails if it can't; whether the app then opens isn't
  // known here.
  await once(child, 'spawn');
  // Together with `detached`, this lets the desktop app quit without waiting for the child.
  child.unref();
}

const systemProgram = (...parts: string[]) => join(process.env.SystemRoot ?? 'C:\\Windows', ...parts);
