import type { Page } from 'playwright';
import { median } from './measure';

/** At 60 frames a second. */
const FRAME = 1000 / 60;

/**
 * Types into whatever has the focus and measures each key press: handling it, then
 * laying out and painting the frame that shows it. Milliseconds of the middle one.
 */
export async function measureTyping(page: Page, keys = 200): Promise<number> {
  const typing = await page.evaluateHandle(() => {
    const work: number[] = [];
    const stop = new AbortController();
    window.addEventListener(
      'keydown',
      () => {
        const pressed = performance.now();
        // Runs when the key's default action and everything that follows it at once are done.
        const handled = new MessageChannel();
        handled.port1.onmessage = () => {
          const spent = performance.now() - pressed;
          requestAnimationFrame(() => {
            const frame = performance.now();
            const painted = new MessageChannel();
            painted.port1.onmessage = () => work.push(spent + performance.now() - frame);
            painted.port2.postMessage(null);
          });
        };
        handled.port2.postMessage(null);
      },
      { capture: true, signal: stop.signal },
    );
    return { work, stop };
  });
  for (let at = 0; at < keys; at += 1) {
    await page.keyboard.press(at % 6 === 5 ? 'Space' : 'e');
    await page.waitForTimeout(2 * FRAME);
  }
  return median(
    await typing.evaluate(({ work, stop }) => {
      stop.abort();
      return work;
    }),
  );
}

/** The same in an empty text field of the same page: what the machine can do at this moment. */
export async function measurePlainField(page: Page): Promise<number> {
  const field = await page.evaluateHandle(() => {
    const element = document.createElement('textarea');
    element.style.cssText = 'position: fixed; inset: 0 auto auto 0; z-index: 9999';
    document.body.append(element);
    element.focus();
    return element;
  });
  try {
    return await measureTyping(page);
  } finally {
    await field.evaluate((element) => element.remove());
  }
}

/** A draft as long as the figure asks for: 20,000 characters with 50 tokens, in the form it is stored in. */
export function longDraft(): { text: string; blocks: unknown[] } {
  const blocks: unknown[] = [];
  let text = '';
  for (let at = 0; at < 50; at += 1) {
    const name = `src/orders/part-${at}.ts`;
    const start = text.length;
    text += `@${name}`;
    blocks.push({ kind: 'file', file: { uri: `file:///work/${name}`, name }, start, end: text.length });
    text += ' keeps each order until the server has answered, and tries again later. '.repeat(5).padEnd(377, 'x');
    text += at % 2 === 0 ? '\n' : ' ';
  }
  return { text, blocks };
}
