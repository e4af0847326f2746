/*
 * Carries out calls that readCall has checked, by asking the helper and turning its answers into
 * text for the agent. Each listing fills one of two maps with fresh random ids, and switching to a
 * window or opening an app looks its id up there, so a listing has to come first. Acting on a
 * window also needs the selection kept in the shared target, which is made here only after
 * permission was given. Those calls wait for the window to be in front before the helper reads or
 * touches it.
 */
import { randomUUID } from 'node:crypto';
import type { ComputerHelper } from './computer-helper';
import { type AppWindow, readObserved, readPoint, readStatus, readWindows } from './helper-answers';
import { findInstalledApps, matches, openInstalledApp, type StartApp } from './installed-apps';
import type { TaskPermissions } from './permission';
import type { TargetWindow } from './target-window';
import { type ReadCall, type ToolResult, toolContent } from './tools';

/**
 * Keyed by the calls that work on the selected window; the lookup by call name below compiles only
 * while each of them has an entry.
 */
const LABELS = {
  observe: 'Reading window',
  click: 'Clicking',
  type: 'Entering text',
  scroll: 'Scrolling',
  press: 'Pressing key',
} as const;

export interface ToolCallsOptions {
  helper: () => ComputerHelper;
  target: TargetWindow;
  permissions: TaskPermissions;
  signal: AbortSignal;
}

/** Runs the checked calls of one task; a failure's message is for the agent. */
export function toolCalls({ helper, target, permissions, signal }: ToolCallsOptions) {
  /** Of the last listings, by the ids that the agent knows. */
  let windows = new Map<string, AppWindow>();
  // Kept apart from the windows, so an id from one kind of listing is unknown to the other kind's
  // call.
  let installed = new Map<string, StartApp>();

  async function switchApp(id: unknown): Promise<ToolResult> {
    const listed = windows.get(String(id));
    if (!listed) throw new Error('List open apps before selecting one.');
    const key = windowKey(listed);
    // Listed anew, as the window may have closed since the agent saw it. The title is no part of
    // the key, so a window whose title changed is still found, and the question to the user shows
    // the current one.
    const window = readWindows(await helper().call('windows')).find((open) => windowKey(open) === key);
    if (!window) throw new Error('That window changed or closed. List apps again.');
    const { app, title, identity, entry } = window;
    const lasting = identity && `window:${identity.toLowerCase()}`;
    if (!(await permissions.allow(key, lasting, { app, title, launch: false }))) {
      // A refusal also drops the window selected before, so later actions fail until a switch
      // succeeds.
      target.select(undefined);
      throw new Error('The user declined access to this app. Do not ask again during this task.');
    }
    // The target takes the window only once the helper has accepted it.
    await helper().call('select', entry);
    target.select(window);
    await target.paint(readStatus(await helper().call('focus')), 'Ready');
    return toolContent(`Selected ${app}. Observe the window before acting.`);
  }

  async function openApp(id: unknown): Promise<ToolResult> {
    const listed = installed.get(String(id));
    if (!listed) throw new Error('Find the installed app before launching it.');
    const permission = `launch:${listed.appId}`;
    if (!(await permissions.allow(permission, permission, { app: listed.name, launch: true }))) {
      throw new Error('The user declined to open this app.');
    }
    await openInstalledApp(listed);
    return toolContent('Windows was asked to open the app. Use list_apps to find its window.');
  }

  async function observe(app: string, screenshot: boolean): Promise<ToolResult> {
    const { area, controls, image } = readObserved(await helper().call('observe', { screenshot }));
    target.setArea(area);
    const { width, height } = area;
    // False when no screenshot was asked for or one arrived; the spread below then leaves the
    // field out.
    const note = screenshot && !image && 'This window did not provide a screenshot. The control list is available.';
    const result = toolContent(JSON.stringify({ window: app, width, height, controls, ...(note ? { note } : {}) }));
    if (image) result.content.push({ type: 'image', mimeType: 'image/png', data: image });
    return result;
  }

  return async (call: ReadCall): Promise<ToolResult> => {
    switch (call.name) {
      case 'list_apps': {
        const open = readWindows(await helper().call('windows')).filter(({ app }) => matches(app, call.args.query));
        // Replaced even when nothing matches, so ids of the earlier listing stop working.
        windows = withIds(open);
        const apps = Array.from(windows, ([id, window]) => {
          return { id, app: window.app, approved: permissions.isApproved(windowKey(window)) };
        });
        return toolContent(JSON.stringify({ apps }));
      }
      case 'find_installed_apps': {
        const { query } = call.args;
        // Thrown before the map is replaced, so the ids of the last search remain usable.
        if (typeof query !== 'string' || query.trim() === '') throw new Error('Enter an application name.');
        installed = withIds(await findInstalledApps(query, signal));
        return toolContent(JSON.stringify({ apps: Array.from(installed, ([id, { name }]) => ({ id, app: name })) }));
      }
      case 'open_app':
        return await openApp(call.args.app);
      case 'switch_app':
        return await switchApp(call.args.window);
    }
    const { selected } = target;
    if (!selected) throw new Error('List the open apps and select a window with switch_app first.');
    const label = LABELS[call.name];
    await target.waitForFront(label);
    if (call.name === 'observe') return await observe(selected.app, call.screenshot);
    // The point is read and shown before the action is sent; if either step fails, nothing is done
    // to the window.
    const { point, area } = readPoint(await helper().call('point', call.input));
    await target.pointAt(point, area, label);
    await helper().call(call.name, call.input);
    return toolContent('Action completed. Observe the window to verify the result.');
  };
}

/** Fresh ids, so that nothing of an older listing is taken for something else. */
const withIds = <T>(entries: readonly T[]) => new Map(entries.map((entry) => [randomUUID() as string, entry]));

/**
 * With pid 12, hwnd 34, no identity and the app Notes this gives "12:34:Notes". A window handle
 * taken over by another process therefore yields another key.
 */
const windowKey = ({ pid, hwnd, identity, app }: AppWindow) => [pid, hwnd, identity ?? app].join(':');
