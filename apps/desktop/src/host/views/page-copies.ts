/*
 * Runs in every document of a browser tab, among the page's own scripts. Pages have no
 * permission for the clipboard, so the buttons that copy would fail. The older command does
 * the same, and Chromium carries it out only after a press.
 */

declare global {
  interface Document {
    readonly featurePolicy: { allowsFeature(name: string): boolean };
  }
}

const TEXTS = ['text/plain', 'text/html'];

/** A page decides whether frames of other sites in it may. */
const mayCopy = () => document.featurePolicy.allowsFeature('clipboard-write');

/** Whether Chromium has taken them. */
async function copy(texts: Record<string, string>): Promise<boolean> {
  if (!mayCopy()) return false;
  // A page may ask while it handles the keys for copying, whose own end would replace this.
  await new Promise((resolve) => setTimeout(resolve));
  let done = false;
  const put = (event: ClipboardEvent) => {
    for (const [type, text] of Object.entries(texts)) event.clipboardData?.setData(type, text);
    event.preventDefault();
    event.stopImmediatePropagation();
    done = true;
  };
  window.addEventListener('copy', put, true);
  document.execCommand('copy');
  window.removeEventListener('copy', put, true);
  return done;
}

// Unencrypted pages have no clipboard.
if (window.isSecureContext) {
  const { write, writeText } = Clipboard.prototype;
  const { query } = Permissions.prototype;
  // What can't be done is left to the browser, which says why.
  Object.assign(Clipboard.prototype, {
    async writeText(this: Clipboard, text: string) {
      if (!(await copy({ 'text/plain': String(text) }))) await writeText.call(this, text);
    },
    async write(this: Clipboard, items: ClipboardItems) {
      const [item, ...more] = items;
      if (!item || more.length > 0 || !item.types.every((type) => TEXTS.includes(type))) return write.call(this, items);
      const texts = item.types.map(async (type) => [type, await (await item.getType(type)).text()] as const);
      if (!(await copy(Object.fromEntries(await Promise.all(texts))))) await write.call(this, items);
    },
  });
  // Some pages ask first.
  Object.assign(Permissions.prototype, {
    async query(this: Permissions, asked: PermissionDescriptor) {
      const status = await query.call(this, asked);
      const { name }: { name: string } = asked;
      if (name === 'clipboard-write' && mayCopy()) Object.defineProperty(status, 'state', { value: 'granted' });
      return status;
    },
  });
}

export {};
