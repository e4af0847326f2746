/*
 * Runs the real shell state, close question, window handling and quit logic against a fake window
 * and application. `open` builds a fresh set from a `Situation`, and the fakes write what is done
 * to them into one list, `done`, so tests can compare order as well as content. Tests drive the
 * code through signals, `window.close()` or `app.quit()`, and may queue button indexes in
 * `answers` first. Decisions about closing are asynchronous, so tests that depend on them wait
 * with `settled` or poll. The last test needs no window and checks the end of services under fake
 * timers.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Cancelable, MainWindow, MainWindowOptions, Question, Rect } from '../host/application-host';
import { permitted, signal } from '../host/signal';
import { createQuit } from '../quit';
import type { WindowBounds } from '../settings/settings-file';
import { createShellState } from '../shell-state';
import { createCloseQuestion } from './close-question';
import { createMainWindows } from './main-windows';

/**
 * Read anew at each call, not copied by `open`: a test that keeps the object can change it while a
 * question is open.
 */
interface Situation {
  working?: boolean;
  unsaved?: boolean;
  /** It is saved when the page is asked for the second time. */
  savesSoon?: boolean;
  /** Nobody answers a question before it goes by itself. */
  hesitates?: boolean;
  tray?: boolean;
  bounds?: WindowBounds;
  workAreas?: Rect[];
  updateReady?: boolean;
}

/** The shell around a window that only notes what happens to it. */
async function open(situation: Situation = {}) {
  // `other` stands in for events no test emits; its `never` type leaves nothing to emit.
  const events = {
    firstFrame: signal(),
    newDocument: signal(),
    navigation: signal<Cancelable & { url: string }>(),
    windowRequest: signal<{ url: string }>(),
    processGone: signal(),
    closeRequest: signal<Cancelable>(),
    closed: signal(),
    beforeQuit: signal<Cancelable & { bySignal: boolean }>(),
    other: signal<never>(),
  };
  const done: string[] = [];
  const note = (text: string) => () => void done.push(text);
  const window = {
    destroyed: false,
    state: 'normal' as MainWindow['state'],
    restoredBounds: { x: 5, y: 6, width: 800, height: 600 },
    onFirstFrame: events.firstFrame.on,
    onNewDocument: events.newDocument.on,
    onNavigationRequest: events.navigation.on,
    onWindowRequest: events.windowRequest.on,
    onProcessGone: events.processGone.on,
    onCloseRequest: events.closeRequest.on,
    onClosed: events.closed.on,
    onContextMenu: events.other.on,
    onShow: events.other.on,
    onHide: events.other.on,
    async hasUnsavedChanges() {
      const { unsaved = false, savesSoon } = situation;
      // Cleared after the value was read, so the first call still answers true and the next one
      // false.
      if (savesSoon) situation.unsaved = false;
      return unsaved;
    },
    load: async (address: string) => void done.push(`load ${address}`),
    send: (channel: string, ...values: unknown[]) => void done.push(`send ${[channel, ...values].join(' ')}`),
    setFrame: () => {},
    reload: note('reload'),
    show: note('show'),
    hide: note('hide'),
    focus: () => {},
    restore: note('restore'),
    maximize: note('maximize'),
    close() {
      // A refused request leaves the window as it was, and nothing is noted. An answer from
      // `mayClose` comes too late for the request that caused it, since `permitted` returns at
      // once.
      if (!permitted(events.closeRequest, {})) return;
      // Set before `closed` is emitted, so listeners already find the window destroyed.
      window.destroyed = true;
      done.push('closed');
      events.closed.emit();
    },
  };
  const answers: number[] = [];
  const questions: Question[] = [];
  const shell = createShellState();
  shell.onPageGone(note('page gone'));
  const question = createCloseQuestion({
    shell,
    async ask(_, asked, needless) {
      questions.push(asked);
      // Waits for the abort signal. The question about unsaved changes is asked without one, so
      // combining `hesitates` with `unsaved` would wait for good.
      if (situation.hesitates) await new Promise((resolve) => needless?.addEventListener('abort', resolve));
      // Without a queued answer the question's own cancel button is chosen: 1 for running work, 0
      // for unsaved changes.
      return answers.shift() ?? asked.cancel;
    },
    shouldConfirmClose: () => situation.working === true,
    saveMs: situation.savesSoon ? 1000 : 0,
  });
  const stored: WindowBounds[] = [];
  let options: MainWindowOptions | undefined;
  const app = {
    // 'exit' is noted even if the window refuses to close, so a test has to look for 'closed' as
    // well.
    quit(bySignal = false) {
      if (!permitted(events.beforeQuit, { bySignal })) return;
      window.close();
      done.push('exit');
    },
    onBeforeQuit: events.beforeQuit.on,
    onWillQuit: events.other.on,
  };
  const windows = createMainWindows({
    host: {
      pages: {
        appOrigin: 'https://app',
        openMainWindow: async (given: MainWindowOptions) => {
          // Kept so that tests can see which bounds the window was opened with.
          options = given;
          return window as unknown as MainWindow;
        },
      },
      desktop: {
        dark: true,
        workAreas: async () => situation.workAreas ?? [],
        openAddress: async (url: string) => void done.push(`outside ${url}`),
      },
    } as never,
    shell,
    settings: {
      bounds: () => situation.bounds,
      setBounds: (bounds) => stored.push(bounds),
      saved: async () => {},
      signedIn: () => true,
    },
    question,
    bridgeScript: '',
    openBrowser: async (url) => void done.push(`browser ${url}`),
    hidesToTray: () => situation.tray === true,
    closed: () => {},
  });
  // Shares `question` and `shell` with the windows, so a quit and a close meet the same open
  // question.
  const quit = createQuit({
    app,
    shell,
    question,
    saved: async () => {},
    update: {
      ready: () => situation.updateReady === true,
      handOver: async (restart) => void done.push(restart ? 'update and restart' : 'update'),
    },
    log: () => {},
  });
  await windows.open();
  // Drops what opening noted. The array is emptied, not replaced, because the fakes hold on to
  // this one.
  done.length = 0;
  return { window, events, done, answers, questions, shell, app, quit, stored, options };
}

/**
 * Enough for promise chains with immediate answers, but shorter than the 50 ms between save checks
 * and the 250 ms between checks for running work; tests that rely on those poll instead.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 5));

// The first check finds unsaved changes, the one 50 ms later finds none, well within the 1000 ms
// allowed.
test('asks nothing about changes that are saved in a moment', async () => {
  const { window, done, questions } = await open({ unsaved: true, savesSoon: true });
  window.close();
  await expect.poll(() => done).toContain('closed');
  expect(questions).toEqual([]);
});

// Columns: name, situation, button indexes to answer with, expected questions, expected notes. For
// running work 0 goes ahead and 1 cancels; for unsaved changes 0 keeps editing and 1 discards. So
// [0, 1] agrees to both.
test.each<[string, Situation, number[], string[], string[]]>([
  ['closes at once', {}, [], [], ['closed']],
  ['hides to the tray, also while Code works', { tray: true, working: true }, [], [], ['hide']],
  ['keeps the window', { working: true }, [1], ['Code is still working'], []],
  ['stops the work', { working: true }, [0], ['Code is still working'], ['closed']],
  ['keeps editing', { unsaved: true }, [0], ['Discard unsaved changes?'], []],
  [
    'asks for both',
    { working: true, unsaved: true },
    [0, 1],
    ['Code is still working', 'Discard unsaved changes?'],
    ['closed'],
  ],
])('closing the window: %s', async (_, situation, answers, questions, outcome) => {
  const shown = await open(situation);
  shown.answers.push(...answers);
  shown.window.close();
  // A second close during the first must add neither a question nor another 'closed'.
  shown.window.close();
  await settled();
  expect(shown.questions.map((question) => question.message)).toEqual(questions);
  // Hiding to the tray asks nothing, so there both closes take effect: ['hide', 'hide'].
  expect(shown.done.filter((entry) => entry !== 'page gone')).toEqual([...outcome, ...(situation.tray ? outcome : [])]);
  // Bounds are stored in each of these cases, also when the window stays.
  expect(shown.stored[0]).toEqual({ x: 5, y: 6, width: 800, height: 600, maximized: false });
});

// 'update' has to come before 'closed', and must be absent when the user stays.
test.each<[string, Situation, number[], string[]]>([
  ['nothing to ask', {}, [], ['closed', 'exit']],
  ['"Cancel" keeps everything', { working: true }, [1], []],
  ['an update is applied first', { working: true, updateReady: true }, [0], ['update', 'closed', 'exit']],
  ['"Keep editing" also with an update', { unsaved: true, updateReady: true }, [0], []],
])('quitting: %s', async (_, situation, answers, outcome) => {
  const { app, done, answers: given, window } = await open(situation);
  given.push(...answers);
  app.quit();
  app.quit();
  await settled();
  expect(done.filter((entry) => entry !== 'page gone')).toEqual(outcome);
  expect(window.destroyed).toBe(outcome.length > 0);
});

test('the question about running work goes when the system ends the process, and when the work ends', async () => {
  const loggingOut = await open({ working: true, unsaved: true });
  loggingOut.app.quit(true);
  await settled();
  expect(loggingOut.questions.map((question) => question.message)).toEqual(['Discard unsaved changes?']);

  const asked = await open({ working: true, hesitates: true });
  asked.app.quit();
  await settled();
  expect(asked.done).toEqual([]);
  // Confirmed quitting aborts the open question. The fake then answers 1, "Cancel", but
  // `mayStopWork` still returns true because the signal is aborted.
  asked.app.quit(true);
  await expect.poll(() => asked.done).toContain('exit');

  const situation = { working: true, hesitates: true };
  const finishing = await open(situation);
  finishing.window.close();
  await settled();
  // The open question looks every 250 ms whether work goes on, finds it ended and withdraws
  // itself, which counts as consent.
  situation.working = false;
  await expect.poll(() => finishing.done).toContain('closed');
});

test('a restart to update asks for unsaved changes only, and is forgotten when the user stays', async () => {
  const { quit, app, done, answers, questions } = await open({ working: true, unsaved: true, updateReady: true });
  // No answer is queued, so the question falls back to 0, "Keep editing", and the restart is
  // called off.
  quit.restartToUpdate();
  await settled();
  expect(questions.map((question) => question.message)).toEqual(['Discard unsaved changes?']);
  answers.push(0, 1);
  app.quit();
  await settled();
  // A plain 'update', not 'update and restart': the earlier wish to restart must not survive into
  // this quit.
  expect(done).toContain('update');
});

test('remembered bounds are used where a display is, and maximized at the first frame', async () => {
  const bounds = { x: 100, y: 0, width: 800, height: 600, maximized: true };
  // The display ends at x = 100, where the window begins, so they share no area and the bounds are
  // dropped. With a width of 101 they overlap by one column, which is enough.
  const touching = await open({ bounds, workAreas: [{ x: 0, y: 0, width: 100, height: 900 }] });
  expect(touching.options?.bounds).toBeUndefined();
  const overlapping = await open({ bounds, workAreas: [{ x: 0, y: 0, width: 101, height: 900 }] });
  expect(overlapping.options?.bounds).toEqual({ x: 100, y: 0, width: 800, height: 600 });
  // Before the first frame this shows nothing, which is why the tests with questions see no 'show'
  // either.
  overlapping.shell.showWindow();
  expect(overlapping.done).toEqual([]);
  overlapping.events.firstFrame.emit();
  // A repeated first frame must not maximize or show the window again.
  overlapping.events.firstFrame.emit();
  expect(overlapping.done).toEqual(['maximize', 'show']);
});

test('bounds of a minimized window are not kept', async () => {
  const { window, stored } = await open();
  window.state = 'minimized';
  window.close();
  expect(stored).toEqual([]);
});

test('the window leaves the interface for nothing, and hands own and secure addresses on', async () => {
  const { events, done } = await open();
  const goTo = (url: string) => permitted(events.navigation, { url });
  expect(goTo('https://app/settings/general')).toBe(true);
  // The second address merely begins with the product's host name; it must be refused and not
  // handed on.
  for (const url of [
    'https://docs.varnok.app/x',
    'https://varnok.app.example.com/',
    'https://example.com/',
    'file:///etc/passwd',
  ]) {
    expect(goTo(url)).toBe(false);
  }
  events.windowRequest.emit({ url: 'https://example.com/' });
  events.windowRequest.emit({ url: 'http://example.com/' });
  // Navigation to the own documentation is refused in the window but opened outside. Of the two
  // window requests only the https one reaches the browser.
  expect(done).toEqual(['outside https://docs.varnok.app/x', 'browser https://example.com/']);
});

test('a crashed page comes back once; one that crashes again at once stays', async () => {
  const { events, done } = await open();
  events.processGone.emit();
  events.processGone.emit();
  expect(done.filter((entry) => entry === 'reload')).toHaveLength(1);
});

test('a route waits for the page, and again after a reload', async () => {
  const { shell, events, done } = await open();
  // Just the latest route is kept while the page is not ready, so c=2 replaces c=1. After the new
  // document '/create' waits in the same way and is not sent.
  shell.openRoute('/chat?c=1');
  shell.openRoute('/chat?c=2');
  expect(done).toEqual([]);
  shell.pageReady();
  shell.openRoute('/code');
  events.newDocument.emit();
  shell.openRoute('/create');
  expect(done).toEqual(['send app:navigate /chat?c=2', 'send app:navigate /code', 'page gone']);
});

test('services end in their order, and one that fails or hangs keeps neither the others nor the process', async () => {
  // Installed before the services are ended, so that their time limit runs on the fake clock.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const shell = createShellState();
  const done: string[] = [];
  shell.atQuit('code', () => {
    done.push('code');
    // Never settles, so only the time limit can end the wait.
    return new Promise(() => {});
  });
  shell.atQuit('core', async () => void done.push('core'));
  shell.atQuit('computer', () => {
    done.push('computer');
    // Thrown directly instead of as a rejected promise, so the call itself has to be guarded.
    throw new Error('expected here');
  });
  const noted = vi.spyOn(console, 'error').mockReturnValue();
  const ended = shell.endServices().then(() => done.push('gone'));
  await vi.advanceTimersByTimeAsync(4999);
  // One millisecond before the limit all three have been started, last registered first, the one
  // failure is logged, and 'gone' is still missing because 'code' hangs.
  expect([done, noted.mock.calls.length]).toEqual([['computer', 'core', 'code'], 1]);
  await vi.advanceTimersByTimeAsync(1);
  await ended;
  expect(done.at(-1)).toBe('gone');
});
