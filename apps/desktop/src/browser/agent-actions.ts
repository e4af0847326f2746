import { randomUUID } from 'node:crypto';
import { resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type { BrowserCommand, BrowserOutcome } from '../shared/code-protocol';
import { isRecord } from '../shared/values';
import { allowedURL } from './address-policy';
import { callOn, centerOf, check, choose, clickAt, elementOf, evaluateIn, fill, moveTo } from './agent-elements';
import { Failure, failures, short } from './agent-failures';
import { MODIFIER_BITS, pressChord } from './agent-keys';
import { type AgentPage, type AgentTabs, isAtLeast, tabInfo, textOf } from './agent-tabs';
import { outline } from './page-outline';
import { type BrowserFile, screenshot } from './page-screenshot';

const MOST_JSON = 512_000;
const LOAD_MS = 30_000;
const BEGIN_MS = 3000;
/** After a dialog has opened, an action that it does not hold up has this long to end. */
const HELD_MS = 150;

const UNSUPPORTED = new Set(
  [
    'drag files.upload files.drop files.list files.get network.list network.get trace.start trace.stop trace.analyze',
    'cpu.start cpu.stop cpu.analyze heap.snapshot heap.summary heap.query heap.object heap.compare lighthouse',
  ].flatMap((names) => names.split(' ')),
);

const WITHOUT_TAB = new Set<unknown>(['tabs.list', 'tabs.open', 'preview']);

export interface AgentHooks {
  open(folder: string, id: string, url: string, focus: boolean): Promise<void>;
  focus(folder: string, id: string): void;
  close(id: string): void;
  /** The tab is on screen. */
  visible(id: string): boolean;
  /** An action begins or ends on a tab. */
  busy(id: string, busy: boolean, session: string): void;
  changed(folder: string): void;
}
type Fields = BrowserCommand['action'];
interface Result {
  value: unknown;
  files: BrowserFile[];
}

/** Runs what agents ask of the browser tabs; never rejects. */
export function agentActions(tabs: AgentTabs, hooks: AgentHooks) {
  return async function run(folder: string, command: unknown, session: string): Promise<BrowserOutcome> {
    const action = isRecord(command) && isRecord(command.action) ? command.action : {};
    const used = WITHOUT_TAB.has(action.type) ? undefined : tabs.page(action.tabID, folder);
    if (used) hooks.busy(used.id, true, session);
    try {
      return { type: 'success', result: await execute(folder, command) };
    } catch (error) {
      if (error instanceof Failure) return { type: 'failure', code: short(error.code), message: short(error.message) };
      const message = error instanceof Error ? error.message : '';
      return { type: 'failure', code: 'failed', message: short(message || 'Browser action failed') };
    } finally {
      if (used) hooks.busy(used.id, false, session);
    }
  };

  async function execute(folder: string, command: unknown): Promise<Result> {
    const action = isRecord(command) ? command.action : undefined;
    if (!isRecord(command) || !isRecord(action) || typeof action.type !== 'string') throw failures.invalid();
    const fields: Fields = { ...action, type: action.type };
    const { type, tabID } = fields;
    if (UNSUPPORTED.has(type)) throw failures.unsupported(type);
    if (type === 'tabs.list') return answer(tabs.state(folder));
    if (type === 'tabs.open') {
      const url = textOf(fields.url) || 'about:blank';
      if (!allowedURL(url, folder)) throw failures.refusedURL();
      return answer(tabInfo(await openTab(folder, url, fields.focus !== false)));
    }
    if (type === 'preview') {
      const url = pathToFileURL(resolve(folder, textOf(fields.path))).href;
      if (!allowedURL(url, folder)) {
        throw new Failure('outside_project', 'Varnok previews files inside this project only.');
      }
      await openTab(folder, url, true);
      return answer({ path: short(textOf(fields.path)) });
    }
    const page = tabs.page(tabID, folder);
    // Whoever closes a tab has to name it.
    if (!page || (type === 'tabs.close' && tabID === undefined)) throw failures.unavailable();
    if (command.inspect === true) {
      return answer({ resources: [tabInfo(page).url], key: `${page.id}:${page.generation}` });
    }
    if (command.generation !== undefined && command.generation !== page.generation) throw failures.documentChanged();
    return await unlessHeld(
      page,
      page.view.unasked(() => onPage(page, fields)),
    );
  }

  async function openTab(folder: string, url: string, focus: boolean): Promise<AgentPage> {
    const id = `tab_${randomUUID()}`;
    await hooks.open(folder, id, url, focus);
    if (focus) tabs.focus(folder, id);
    const page = tabs.page(id, folder);
    if (!page) throw new Failure('open_failed', 'The tab could not be opened.');
    await page.view.unasked(async () => {
      if (page.generation === 0) await begun(page);
      // A slow page is open all the same.
      await settle(page).catch(() => undefined);
    });
    hooks.changed(folder);
    return page;
  }

  /** What an agent does on one tab. */
  async function onPage(page: AgentPage, action: Fields): Promise<Result> {
    const { view, folder, id } = page;
    const tab = () => answer(tabInfo(page));
    switch (action.type) {
      case 'tabs.focus':
        hooks.focus(folder, id);
        tabs.focus(folder, id);
        hooks.changed(folder);
        return tab();
      case 'tabs.close':
        hooks.close(id);
        tabs.untrack(id);
        return answer(tabs.state(folder));
      case 'navigate':
        if (!allowedURL(textOf(action.url), folder)) throw failures.refusedURL();
        await begun(page, () => void view.load(textOf(action.url)).catch(() => undefined));
        await settle(page).catch(() => undefined);
        return tab();
      case 'back':
      case 'forward':
        if (action.type === 'back' ? view.canGoBack : view.canGoForward) {
          await begun(page, action.type === 'back' ? view.back : view.forward);
          await settle(page);
        }
        return tab();
      case 'reload':
        await begun(page, () => view.reload());
        await settle(page);
        return tab();
      case 'stop':
        view.stop();
        return tab();
      case 'frames':
        return answer({ tab: tabInfo(page), frames: readFrames(await page.send('Page.getFrameTree')) });
      case 'snapshot':
      case 'find':
        return answer(await outline(page, action));
      case 'evaluate': {
        const script = textOf(action.script);
        const run =
          action.ref === undefined ? evaluateIn(page, script) : callOn(page, elementOf(page, action.ref), script);
        return answer({ value: (await run) ?? null, tab: tabInfo(page) });
      }
      case 'click': {
        const { button, count, modifiers } = action;
        const names = Array.isArray(modifiers) ? modifiers : [];
        page.wantsFiles = false;
        await clickAt(page, await centerOf(page, elementOf(page, action.ref)), {
          button: button === 'right' || button === 'middle' ? button : 'left',
          count: count === 2 ? 2 : 1,
          modifiers: names.reduce((bits: number, name) => bits | (MODIFIER_BITS[textOf(name)] ?? 0), 0),
        });
        await delay(80);
        if (page.wantsFiles) throw failures.filesWanted();
        return tab();
      }
      case 'hover':
        await moveTo(page, await centerOf(page, elementOf(page, action.ref)));
        return tab();
      case 'fill':
        await fill(page, action.ref, textOf(action.text));
        return tab();
      case 'fill_form':
        for (const field of Array.isArray(action.fields) ? action.fields : []) await fillField(page, field);
        return tab();
      case 'select':
        await choose(page, action.ref, texts(action.values));
        return tab();
      case 'check':
        await check(page, action.ref, action.checked === true);
        return tab();
      case 'press':
        page.wantsFiles = false;
        await pressChord(page, textOf(action.key));
        await delay(50);
        if (page.wantsFiles) throw failures.filesWanted();
        return tab();
      case 'scroll': {
        const size = await evaluateIn(page, '({ x: innerWidth / 2, y: innerHeight / 2 })');
        const { deltaX = 0, deltaY = 0 } = action;
        await page.send('Input.dispatchMouseEvent', {
          type: 'mouseWheel',
          ...(isRecord(size) ? size : {}),
          deltaX,
          deltaY,
        });
        await delay(80);
        return tab();
      }
      case 'wait':
        await waitFor(page, action);
        return tab();
      case 'screenshot': {
        if (!hooks.visible(id)) {
          throw new Failure(
            'not_visible',
            'Screenshots need the tab on screen: call browser.tabs.focus({tabID}) first and keep the Varnok window visible. ' +
              'While the user writes in its place it stays behind: try again after a pause of 10 seconds.',
          );
        }
        const file = await screenshot(page, action);
        return { value: { tab: tabInfo(page) }, files: [file] };
      }
      case 'dialog':
        return answer(await answerDialog(page, action));
      case 'console':
        return answer(readConsole(page, action));
      default:
        throw failures.unsupported(action.type);
    }
  }
}

const texts = (values: unknown): string[] =>
  Array.isArray(values) ? values.filter((value) => typeof value === 'string') : [];

async function fillField(page: AgentPage, field: unknown): Promise<void> {
  if (!isRecord(field)) return;
  const { type, ref, value, values, checked } = field;
  if (type === 'text') await fill(page, ref, textOf(value));
  else if (type === 'select') await choose(page, ref, texts(values));
  else if (type === 'check') await check(page, ref, checked === true);
}

/** As plain data, as far as it isn't too much for a model. */
function answer(value: unknown): Result {
  const text = JSON.stringify(value ?? null) ?? 'null';
  if (text.length > MOST_JSON) {
    throw new Failure(
      'too_large',
      `Browser result exceeds ${MOST_JSON} JSON characters. Return only the fields you need.`,
    );
  }
  return { value: JSON.parse(text), files: [] };
}

/**
 * A page stands still while its dialog is open, and so does what was asked of it. The agent
 * gets to know the dialog instead, and can answer it.
 */
async function unlessHeld(page: AgentPage, action: Promise<Result>): Promise<Result> {
  let stop = () => {};
  let timer: NodeJS.Timeout | undefined;
  const held = new Promise<Result>((resolve) => {
    const tell = () => {
      clearTimeout(timer);
      timer = setTimeout(() => {
        if (page.dialog) resolve(answer({ ...tabInfo(page), dialog: page.dialog }));
      }, HELD_MS);
    };
    stop = page.dialogOpened(tell);
    if (page.dialog) tell();
  });
  // It may fail later, when nobody waits for it any more.
  action.catch(() => undefined);
  return await Promise.race([action, held]).finally(() => {
    stop();
    clearTimeout(timer);
  });
}

/** What was asked for begins to load a moment later, on a busy machine much later. */
async function begun({ view }: AgentPage, start?: () => void): Promise<void> {
  const limit = new AbortController();
  const stop = view.onChange((what) => {
    if (what === 'loading' || what === 'in-page') limit.abort();
  });
  start?.();
  if (!view.loading) await delay(BEGIN_MS, undefined, limit).catch(() => undefined);
  stop();
}

/** Waits until the page has loaded. */
async function settle(page: AgentPage, timeout = LOAD_MS): Promise<void> {
  const limit = performance.now() + timeout;
  await delay(60);
  while (page.view.loading) {
    if (performance.now() > limit) throw failures.stillLoading();
    await delay(50);
  }
}

async function waitFor(page: AgentPage, { condition, text, timeoutMs }: Fields): Promise<void> {
  const timeout = typeof timeoutMs === 'number' ? timeoutMs : 10_000;
  if (condition === 'load') return await settle(page, timeout);
  const wanted = textOf(text);
  if (!wanted) throw new Failure('invalid_command', 'browser.wait with a text condition needs text.');
  const limit = performance.now() + timeout;
  for (;;) {
    // Compared here: the page's scripts must not get to know what the agent has in mind.
    const shown = await evaluateIn(page, 'document.body.innerText').catch(() => '');
    if (textOf(shown).includes(wanted) === (condition === 'text')) return;
    if (performance.now() > limit) throw failures.noText(condition !== 'text', timeout);
    await delay(100);
  }
}

async function answerDialog(page: AgentPage, { action, promptText }: Fields) {
  if (action === 'get') return { tab: tabInfo(page), dialog: page.dialog };
  if (page.dialog) {
    await page.send('Page.handleJavaScriptDialog', {
      accept: action === 'accept',
      ...(typeof promptText === 'string' ? { promptText } : {}),
    });
    page.dialog = null;
  }
  return { tab: tabInfo(page), dialog: null };
}

function readConsole(page: AgentPage, { level = 'debug', limit = 100 }: Fields) {
  const selected = page.console.filter((entry) => isAtLeast(entry.level, level));
  const most = typeof limit === 'number' ? limit : 100;
  const messages = most > 0 ? selected.slice(-most) : [];
  return {
    tab: tabInfo(page),
    messages,
    truncated: selected.length > messages.length,
    dropped: page.dropped,
  };
}

interface FrameInfo {
  id: string;
  parentID?: string;
  url: string;
  name: string;
}

/** The main frame first, each before those within it. */
function readFrames(tree: unknown): FrameInfo[] {
  const node = isRecord(tree) && isRecord(tree.frameTree) ? tree.frameTree : tree;
  if (!isRecord(node) || !isRecord(node.frame)) return [];
  const { id, parentId, url, name } = node.frame;
  const frame: FrameInfo = {
    id: short(textOf(id)),
    ...(parentId ? { parentID: short(textOf(parentId)) } : {}),
    url: short(textOf(url), 100_000),
    name: short(textOf(name)),
  };
  return [frame, ...(Array.isArray(node.childFrames) ? node.childFrames.flatMap(readFrames) : [])];
}
