/*
 * Runs in every document of a browser tab, among the page's own scripts. Pages have no
 * permission for the clipboard, so the buttons that copy would fail. The older command does
 * the same, and Chromium carries it out only after a press.
 */

function copy(texts: Record<string, string>): void {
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
  if (!done) throw new DOMException('Write permission denied.', 'NotAllowedError');
}

// Unencrypted pages have no clipboard.
if (window.isSecureContext) {
  const { write } = Clipboard.prototype;
  Object.assign(Clipboard.prototype, {
    async writeText(text: string) {
      copy({ 'text/plain': String(text) });
    },
    async write(this: Clipboard, items: ClipboardItems) {
      const [item, ...more] = items;
      if (!item || more.length > 0 || !item.types.every((type) => type.startsWith('text/')))
        return write.call(this, items);
      const texts = item.types.map(async (type) => [type, await (await item.getType(type)).text()] as const);
      copy(Object.fromEntries(await Promise.all(texts)));
    },
  });
}
