import type { CodeViewEvent } from '@varnok/desktop/shared/session-records';
import { isHttpUrl } from '@varnok/desktop/shared/web-address';
import { code, desktop } from '@varnok/shell/bridge';
import { decodedPath } from '@varnok/shell/files/file-paths';
import { isFocusFree } from '@varnok/shell/lib/is-focus-free';
import { watch } from '@varnok/shell/lib/watch';
import { onWindowEvent } from '@varnok/shell/lib/window-events';
import { buildTurns } from '../turns/build-turns';
import { stepsOf } from '../turns/turn';
import { wouldPanelCover } from './covering';
import { currentPlace } from './current-session';
import type { LiveViews } from './live-views';
import { pageTab } from './page-tab';
import { addBehind, openSidePanelTab, type SidePanelState } from './panel-tabs';
import type { PanelActions } from './panels';
import { rememberBrowserPage } from './web-addresses';
import type { WorkspaceStore } from './workspace-state';

interface PanelEventsOptions {
  store: WorkspaceStore;
  views: LiveViews;
  panels: PanelActions;
}

/** Opens tabs for the rest of the workspace. Answers the function that ends it. */
export function followPanelEvents({ store, views, panels }: PanelEventsOptions): () => void {
  const { files } = desktop;
  const hasFolder = () => currentPlace(store.getState()).folder !== undefined;

  const stops = [
    onWindowEvent('varnok:open-file', (file) => {
      if (!hasFolder()) return;
      const { path, line } = typeof file === 'string' ? { path: file, line: undefined } : file;
      void store.run(async () => {
        await files.grant(path);
        // What an agent names is shown where it lies, never opened.
        panels.openTab({ kind: 'file', path, ...(line !== undefined && { wantedLine: line }) });
      });
    }),
    onWindowEvent('varnok:open-url', (url) => {
      // Varnok writes no mail.
      if (/^mailto:/i.test(url)) store.notify(`Write to this address yourself: ${mailAddress(url)}`);
      const { folder } = currentPlace(store.getState());
      if (isHttpUrl(url) && folder !== undefined) panels.openTab(pageTab(url, folder));
    }),
    onWindowEvent('varnok:focus-canvas', ({ canvasId, canvasName, layerIds }) => {
      if (!canvasId) return;
      const wantedIds = layerIds.length > 0 ? layerIds : undefined;
      panels.openTab({ kind: 'canvas', canvasId, name: canvasName ?? 'Canvas', wantedIds });
    }),
    followBrowserSession(store, views),
  ];
  return () => stops.forEach((stop) => stop());
}

/** Opens, names and closes tabs for agents and pages, which go on while another product is shown. */
export function followShellTabs({ store, views, panels }: PanelEventsOptions): void {
  const { browser, canvas } = desktop;
  const isWrittenIn = followWriting(store);
  endClosedPages(store);
  browser.onAgentTab(({ folder, id, url, focus }) =>
    panels.updateUnasked(folder, (panel) => {
      if (panel.tabs.some((tab) => tab.id === id)) return panel;
      const tab = { id, kind: 'browser' as const, url };
      return focus && !isWrittenIn(folder) ? openSidePanelTab(panel, tab) : addBehind(panel, tab);
    }),
  );
  browser.onFocusTab(({ folder, id, asks }) => {
    if (asks || !isWrittenIn(folder)) panels.updateUnasked(folder, (panel) => ({ ...panel, open: true, active: id }));
  });
  browser.onClosed(({ id }) => panels.closeEverywhere(id));
  browser.onPopup(({ id, url }) => panels.openBeside(id, { kind: 'browser', url }));
  browser.onState((state) => {
    rememberBrowserPage(state.url);
    panels.changeTabs((tab) => (tab.kind === 'browser' && tab.id === state.id ? { ...tab, state } : tab));
  });
  canvas.onUpdated(({ actor, agentId, projectDir, canvasId, background, doc: { name } }) => {
    if (actor !== 'agent') return;
    // Beside the conversation that draws; the project's own panel may be out of sight.
    const folder = agentId && folderOfAgent(agentId, store, views);
    const place = folder || projectDir;
    panels.updateUnasked(place, (panel) => {
      const known = panel.tabs.find((tab) => tab.kind === 'canvas' && tab.canvasId === canvasId);
      if (known) return { ...panel, tabs: panel.tabs.map((tab) => (tab === known ? { ...known, name } : tab)) };
      const tab = { kind: 'canvas' as const, canvasId, name };
      // The shell goes by the canvas that was in front last, and its tab may be closed.
      const isBehind = background && panel.tabs.some(({ kind }) => kind === 'canvas');
      return isBehind || isWrittenIn(place) ? addBehind(panel, tab) : openSidePanelTab(panel, tab);
    });
  });
}

/** Where the conversation runs that an agent works for; a subagent counts for whoever started it. */
function folderOfAgent(id: string, store: WorkspaceStore, views: LiveViews): string | undefined {
  const entry = store.getState().conversations.find((conversation) => conversation.id === id);
  if (entry) return entry.directory;
  const isOf = ({ directory, view }: CodeViewEvent) =>
    view.session?.id === id ||
    buildTurns(view, directory).some(({ blocks }) => stepsOf(blocks).some(({ child }) => child === id));
  return [...views.store.getState().values()].find(isOf)?.directory;
}

function mailAddress(url: string): string {
  const address = url.replace(/^mailto:|\?.*$/gis, '');
  return decodedPath(address) ?? address;
}

/** Longer than somebody who writes thinks about the next word. */
const THOUGHT_MS = 10_000;

/** Whether somebody writes where a new tab in front of a folder's side panel would lie. */
function followWriting(store: WorkspaceStore): (folder: string) => boolean {
  let last: { place: Element; folder: string | undefined; at: number } | undefined;
  const pressed = () => {
    const place = document.activeElement?.closest('.side-panel-page, .composer-dock');
    if (place && !isFocusFree()) last = { place, folder: currentPlace(store.getState()).folder, at: performance.now() };
  };
  window.addEventListener('keydown', pressed, { capture: true });
  // The keys of web pages are told in this way only.
  window.addEventListener('host:typed', pressed);
  return (folder) =>
    last?.folder === folder &&
    performance.now() - last.at < THOUGHT_MS &&
    last.place.contains(document.activeElement) &&
    last.place.checkVisibility() &&
    (last.place.matches('.side-panel-page') || wouldPanelCover(last.place));
}

/** A page lives as long as its tab, seen or not: in other products and settings too. */
function endClosedPages(store: WorkspaceStore) {
  const pages = (panels: ReadonlyMap<string, SidePanelState>) =>
    Array.from(panels.values()).flatMap(({ tabs }) => tabs.flatMap(({ id, kind }) => (kind === 'browser' ? [id] : [])));
  let open = pages(store.getState().panels);
  watch(
    store,
    ({ panels }) => panels,
    (panels) => {
      const left = new Set(pages(panels));
      for (const id of open) if (!left.has(id)) void desktop.browser.close(id).catch(() => undefined);
      open = [...left];
    },
  );
}

/** Tells the host which session the browser tabs of the folder serve, anew whenever it has started. */
function followBrowserSession(store: WorkspaceStore, views: LiveViews): () => void {
  let last: string | undefined;
  const attach = () => {
    const { folder, key } = currentPlace(store.getState());
    const session = views.store.getState().get(key)?.view.session?.id;
    const next = folder && session ? { directory: folder, session } : undefined;
    const place = JSON.stringify(next);
    if (place === last) return;
    last = place;
    if (next) void code.call('browser.attach', next).catch(() => undefined);
  };
  const stops = [store.subscribe(attach), views.store.subscribe(attach)];
  return () => stops.forEach((stop) => stop());
}
