/*
 * Maps each request channel of these five groups to one call on the service that owns it, passing
 * the page's values on unread and returning the service's answer. The handlers keep no state, and
 * checking the values is left to the services. A few do more than forward: opening or revealing a
 * local file first takes its path through `files.check`, removing a project also closes its
 * browser tabs, and retrying appshots answers with their status.
 */
import type { Appshots } from '../appshots/appshots';
import type { Browser } from '../browser/tabs';
import type { Folders } from '../code/folders';
import type { Computer } from '../computer/task';
import type { Attachments } from '../files/attachments';
import type { LocalFiles } from '../files/local-files';
import type { AppLogoCache } from '../files/logo-cache';
import type { Desktop } from '../host/application-host';
import type { RequestChannel } from '../shared/channels';
import type { AppLogo } from '../shared/desktop-records';
import type { PageWatches } from './page-watches';
import type { Handlers } from './register';

export interface CodeChannelsOptions {
  /**
   * Only these two functions are needed, so a caller can pass a small object in place of the whole
   * desktop.
   */
  desktop: Pick<Desktop, 'openPath' | 'showInFolder'>;
  /** Passes a request on to the Code host. */
  callCode: (method: unknown, params?: unknown) => Promise<unknown>;
  folders: Folders;
  /**
   * Beside its own channels this supplies `check`, whose result is the path that `desktop` opens
   * or shows.
   */
  files: LocalFiles;
  /**
   * Gives the page a number for each watch; the page sends that number back to end it.
   */
  watches: PageWatches;
  attachments: Attachments;
  /**
   * May resolve to `undefined`, so the page has to manage without a logo.
   */
  fetchLogo: (source: unknown) => Promise<AppLogo | undefined>;
  logos: AppLogoCache;
  computer: Computer;
  appshots: Appshots;
  /** Brings the picture of a capture to its card. */
  landAppshot: (flight: unknown, card: unknown) => Promise<void>;
  /**
   * Also told when a project is removed, so that it can close what belongs to that folder.
   */
  browser: Browser;
}

/**
 * `appshot:test` fits the prefix but is taken out, so it has to be answered elsewhere. `Handlers`
 * needs an entry for each remaining name: a new channel with one of these prefixes does not
 * compile until it is handled below.
 */
type CodeChannel = Exclude<
  Extract<
    RequestChannel,
    `code:${string}` | `files:${string}` | `appshot:${string}` | `computer:${string}` | `browser:${string}`
  >,
  'appshot:test'
>;

/** Code, local files, appshots, computer use and browser tabs. */
export function codeChannels(options: CodeChannelsOptions): Handlers<CodeChannel> {
  const { desktop, folders, files, watches, computer, appshots, browser } = options;
  return {
    'code:call': options.callCode,
    'code:projects': () => folders.projects(),
    'code:knownProjects': () => folders.knownProjects(),
    'code:pickFolder': () => folders.pickFolder(),
    'code:pickSkill': (kind) => folders.pickSkill(kind),
    'code:addFolder': (folder) => folders.addFolder(folder),
    'code:removeProject': (folder) => {
      // Runs first, so if it throws, the browser tabs of the folder stay open.
      folders.removeProject(folder);
      browser.closeFolder(folder);
    },
    'code:reveal': (folder) => folders.reveal(folder),
    'code:saveAttachment': (name, bytes) => options.attachments.saveAttachment(name, bytes),
    'code:appLogo': (source) => options.fetchLogo(source),
    'code:cacheAppLogo': (id, source) => options.logos.refresh(id, source),

    'files:grant': (file) => files.grant(file),
    'files:info': (file) => files.info(file),
    'files:readText': (file) => files.readText(file),
    'files:writeText': (file, text, modified) => files.writeText(file, text, modified),
    'files:openDefault': (file) => desktop.openPath(files.check(file)),
    'files:reveal': (file) => desktop.showInFolder(files.check(file)),
    'files:watch': (file) => watches.watch(file),
    'files:unwatch': (id) => watches.unwatch(id),

    'computer:status': () => computer.status(),
    'computer:stop': () => computer.stop(),
    'appshot:retry': () => {
      // Comes before the status is read, so the page gets the state after the restart and need not
      // ask again.
      appshots.restart();
      return appshots.status();
    },
    'appshot:recent': () => appshots.recent(),
    'appshot:captureRecent': (id) => appshots.captureRecent(id),
    'appshot:land': (flight, card) => options.landAppshot(flight, card),

    'browser:open': (id, url, folder) => browser.open(id, url, folder),
    'browser:go': (id, url) => browser.go(id, url),
    'browser:action': (id, action) => browser.action(id, action),
    'browser:bounds': (id, rect) => browser.bounds(id, rect),
    'browser:close': (id) => browser.close(id),
    'browser:leave': (id) => browser.leave(id),
    'browser:pick': (id) => browser.pick(id),
    'browser:cancelPick': (id) => browser.cancelPick(id),
  };
}
