import type { HiddenPage } from '../application-host';
import type { ClipboardPart } from '../window/view-client';
import type { HeadlessBrowser } from './headless-browser';
import { openHiddenPage } from './hidden-page';

/** By type: text, or the bytes of a picture in base64. */
export type ClipboardContent = Record<string, string>;

/** The browser of the tabs has a clipboard of its own, which nobody else sees. */
export interface ViewClipboard {
  /** How many copies have reached the user's own. */
  readonly passedOn: number;
  /** Puts there what the user's own held after so many copies, unless pages have copied more. */
  write(parts: readonly ClipboardPart[], after: number): Promise<void>;
  /** Gives the user what a page has just copied there. */
  passOn(keep: (content: ClipboardContent) => Promise<void>): Promise<void>;
  close(): void;
}

/** Whoever copies or pastes often does so again soon. */
const IDLE_MS = 30_000;

/** What every clipboard takes. */
const TYPES = ['text/plain', 'text/html', 'image/png'];

const READ = `(async () => {
  const content = {};
  for (const item of await navigator.clipboard.read()) {
    for (const type of item.types.filter((type) => ${JSON.stringify(TYPES)}.includes(type))) {
      const data = await item.getType(type);
      if (type.startsWith('text/')) content[type] = await data.text();
      else content[type] = btoa(Array.from(new Uint8Array(await data.arrayBuffer()), (byte) => String.fromCharCode(byte)).join(''));
    }
  }
  return content;
})()`;

const write = (content: ClipboardContent) => `(async () => {
  const item = {};
  for (const [type, data] of Object.entries(${JSON.stringify(content)})) {
    const bytes = type.startsWith('text/') ? data : Uint8Array.from(atob(data), (sign) => sign.charCodeAt(0));
    item[type] = new Blob([bytes], { type });
  }
  await navigator.clipboard.write([new ClipboardItem(item)]);
})()`;

export function viewClipboard(browser: HeadlessBrowser): ViewClipboard {
  let page: Promise<HiddenPage> | undefined;
  let idle: NodeJS.Timeout | undefined;
  let copied = 0;
  let passedOn = 0;
  function close(): void {
    clearTimeout(idle);
    const last = page;
    page = undefined;
    last?.then(
      (open) => open.close(),
      () => undefined,
    );
  }
  /** Pages may not touch the clipboard by themselves; this one may. */
  async function run(script: string): Promise<unknown> {
    clearTimeout(idle);
    if (page && (await page.then(({ destroyed }) => destroyed).catch(() => true))) page = undefined;
    page ??= openHiddenPage(browser, { clipboard: true });
    try {
      return await (await page).evaluate(script);
    } finally {
      clearTimeout(idle);
      idle = setTimeout(close, IDLE_MS);
      idle.unref();
    }
  }
  return {
    get passedOn() {
      return passedOn;
    },
    async write(parts, after) {
      if (copied > after) return;
      const texts = parts.map(({ type, data }) => [
        type,
        typeof data === 'string' ? data : Buffer.from(data).toString('base64'),
      ]);
      if (texts.length > 0) await run(write(Object.fromEntries(texts) as ClipboardContent));
    },
    async passOn(keep) {
      copied += 1;
      try {
        await keep((await run(READ)) as ClipboardContent);
      } finally {
        passedOn += 1;
      }
    },
    close,
  };
}
