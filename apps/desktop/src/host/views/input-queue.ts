import { setTimeout as delay } from 'node:timers/promises';
import type { KeyPress } from '../application-host';
import type { KeyInput, ViewInput } from '../window/view-client';
import type { PageReporter } from './page-news';
import type { PagePresses } from './page-presses';
import type { TabPage } from './tab-page';
import type { ViewClipboard } from './view-clipboard';
import type { ViewInputs } from './view-input';

type PasteInput = Extract<ViewInput, { kind: 'paste' }>;

/** A page that is busy for longer may paste what was copied before. */
const COPIED_MS = 300;

interface Target {
  page: TabPage;
  inputs: ViewInputs;
  reporter: PageReporter;
}
export interface InputQueueOptions {
  clipboard: ViewClipboard;
  presses: PagePresses;
  /** Nothing reaches a page that nobody sees. */
  shown: () => boolean;
  permitKey: (press: KeyPress) => boolean;
}

/** What the user does to a page, in its order. */
export interface InputQueue {
  take(to: Target, input: ViewInput): void;
  /** What comes from now on waits until then. */
  hold(until: Promise<unknown>): void;
  /** What the user's keys have copied is told by then. */
  copiesTold(to: Target): Promise<void>;
}

export function inputQueue({ clipboard, presses, shown, permitKey }: InputQueueOptions): InputQueue {
  let ready: Promise<unknown> = Promise.resolve();
  /** The page has seen the last key. */
  let pressed: Promise<unknown> = Promise.resolve();

  async function press({ inputs, reporter }: Target, input: KeyInput): Promise<void> {
    if (input.action === 'down' && !permitKey(input.press)) return;
    // The browser's own list of suggestions, which nobody sees, would take this key.
    if (input.action === 'down' && input.press.key === 'ArrowDown' && !input.modifiers && reporter.suggest()) return;
    pressed = inputs.key(input);
    await pressed;
  }

  async function copiesTold(to: Target): Promise<void> {
    const last = pressed;
    await Promise.race([last.then(to.reporter.heard), delay(COPIED_MS, undefined, { ref: false })]);
    if (last !== pressed) await copiesTold(to);
  }

  async function paste(to: Target, { items, key }: PasteInput, copies: number): Promise<void> {
    await copiesTold(to);
    await clipboard.write(items, copies);
    if (key) await press(to, key);
    else to.page.edit('paste');
  }

  /** `copies`: those that the user's clipboard knew when the input came. What comes next waits for a paste. */
  function takeNow(to: Target, input: ViewInput, copies: number): Promise<void> | void {
    const { inputs, reporter } = to;
    if (!shown()) return;
    switch (input.kind) {
      case 'mouse':
        // A button acts when it is let go, and an agent may have pressed something meanwhile.
        if (input.action !== 'move') presses.byUser();
        if (input.action === 'down') reporter.pressed(input.x, input.y);
        return inputs.mouse(input);
      case 'wheel':
        return inputs.wheel(input);
      case 'key':
        if (input.action === 'down') presses.byUser(input.text !== '');
        return void press(to, input).catch(() => undefined);
      case 'compose':
        return inputs.compose(input.text);
      case 'text':
        return inputs.type(input.text);
      case 'drop':
        return inputs.drop(input);
      case 'chosen':
        return reporter.choose(input.value);
      case 'paste':
        return paste(to, input, copies);
    }
  }

  return {
    take(to, input) {
      const copies = clipboard.passedOn;
      ready = ready.then(() => takeNow(to, input, copies)).catch(console.error);
    },
    hold(until) {
      ready = Promise.all([ready, until]);
    },
    copiesTold,
  };
}
