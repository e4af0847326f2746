import type { Session } from '../chromium/devtools-pipe';
import copiesScript from './page-copies.ts?script';
import type { PageNews, PageWatcher } from './page-watcher';
import watcherScript from './page-watcher.ts?script';

const WORLD = 'varnok-view';
/** The function that the watcher calls. */
const TELL = 'varnokTell';

const NEXT = 'new Promise((resolve) => setTimeout(resolve))';

/** What others than the reporter act on. */
export type ReportedNews = Exclude<PageNews, { kind: 'suggesting' }>;

/** A watcher. */
interface Place {
  frame: Session;
  contextId: number;
}

export interface PageReporter {
  /** Watches one more frame that has a process of its own. */
  watch(frame: Session): Promise<void>;
  /** Gives the control that was opened last what the user has chosen. */
  choose(value: string | number): void;
  /** Opens the suggestions of the field with the keyboard; false when it has none. */
  suggest(): boolean;
  /** Whether the user's keys are for the tab. */
  focused(on: boolean): void;
  /** The user has pressed here, in pixels of the tab. */
  pressed(x: number, y: number): void;
  /** Completes when the page's frames have told of the last key. */
  heard(): Promise<unknown>;
}

/** What the watchers in the frames of a tab tell, with places in pixels of the tab. */
export function pageReporter(report: (news: ReportedNews) => void): PageReporter {
  const watched: Session[] = [];
  let lastPress = { x: 0, y: 0 };
  let asking: Place | undefined;
  let suggesting: Place | undefined;
  let caret: Place | undefined;
  let hasKeyboard = false;
  const call = (place: Place | undefined, name: keyof PageWatcher, value = '') =>
    void place?.frame
      .send('Runtime.evaluate', {
        contextId: place.contextId,
        expression: `${name}(${value})`,
        // A page that gets the keyboard by itself may do no more for it.
        userGesture: name !== 'showCaret',
      })
      .catch(() => undefined);
  const showCaret = () => call(caret, 'showCaret', String(hasKeyboard));

  function take(
    frame: Session,
    contextId: number,
    offsets: Map<number, { x: number; y: number }>,
    news: PageNews,
  ): void {
    // A frame doesn't know where it lies; the same press, seen from both sides, tells.
    if (news.kind === 'pressed') offsets.set(contextId, { x: lastPress.x - news.x, y: lastPress.y - news.y });
    const { x, y } = offsets.get(contextId) ?? { x: 0, y: 0 };
    if (news.kind === 'control') {
      asking = { frame, contextId };
      const { control } = news;
      report({ ...news, control: { ...control, x: control.x + x, y: control.y + y } });
    } else if (news.kind === 'suggesting') {
      suggesting = news.on ? { frame, contextId } : undefined;
    } else if (news.kind === 'menu') {
      report({ ...news, menu: { ...news.menu, x: news.menu.x + x, y: news.menu.y + y } });
    } else if (news.kind === 'caret') {
      if (caret?.frame !== frame || caret.contextId !== contextId) {
        caret = { frame, contextId };
        showCaret();
      }
      report({ ...news, x: news.x + x, y: news.y + y });
    } else {
      report(news);
    }
  }

  return {
    async watch(frame) {
      watched.push(frame);
      const offsets = new Map<number, { x: number; y: number }>();
      frame.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
        if (name === TELL) take(frame, executionContextId, offsets, JSON.parse(payload) as PageNews);
      });
      // A document that goes tells of no field that is left.
      frame.on('Runtime.executionContextsCleared', () => {
        if (suggesting?.frame === frame) suggesting = undefined;
      });
      frame.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
        if (suggesting?.contextId === executionContextId) suggesting = undefined;
      });
      // A document that is written anew has lost its listeners, as the texts of older editors are.
      frame.on('Page.documentOpened', async ({ frame: { id: frameId } }) => {
        try {
          const { executionContextId: contextId } = await frame.send('Page.createIsolatedWorld', {
            frameId,
            worldName: WORLD,
          });
          await frame.send('Runtime.evaluate', { contextId, expression: watcherScript });
        } catch {
          // It may be gone by then.
        }
      });
      await Promise.all([
        // Bindings of a world reach it only while contexts are followed.
        frame.send('Runtime.enable'),
        frame.send('Runtime.addBinding', { name: TELL, executionContextName: WORLD }),
        frame.send('Page.addScriptToEvaluateOnNewDocument', {
          source: watcherScript,
          worldName: WORLD,
          runImmediately: true,
        }),
        frame.send('Page.addScriptToEvaluateOnNewDocument', { source: copiesScript, runImmediately: true }),
      ]);
    },
    choose: (value) => call(asking, 'choose', JSON.stringify(value)),
    suggest() {
      call(suggesting, 'suggest');
      return suggesting !== undefined;
    },
    focused(on) {
      hasKeyboard = on;
      showCaret();
    },
    pressed(x, y) {
      lastPress = { x, y };
    },
    // Those that are gone refuse at once.
    heard: () =>
      Promise.allSettled(
        watched.map((frame) => frame.send('Runtime.evaluate', { expression: NEXT, awaitPromise: true })),
      ),
  };
}
