import { isHttpUrl } from '@varnok/desktop/shared/web-address';

/** Copies a text, and beside it what is seen of it, for programs that take formatted texts. */
export function copyFormatted(text: string, seen: HTMLElement): Promise<void> {
  const kinds = { 'text/plain': text, 'text/html': formattedText(seen) };
  const blobs = Object.entries(kinds).map(([type, value]) => [type, new Blob([value], { type })]);
  return navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))]);
}

/** Words, links and tables, without the colours and controls of the page. */
function formattedText(seen: HTMLElement): string {
  const copy = document.createElement('div');
  copy.append(seen.cloneNode(true));
  for (const element of copy.querySelectorAll<HTMLElement>('*')) {
    const { sourceNumber, sourceAddress = '' } = element.dataset;
    if (sourceNumber) {
      const link = document.createElement('a');
      link.href = sourceAddress;
      link.textContent = `[${sourceNumber}]`;
      element.replaceWith(link);
    } else if (element instanceof HTMLInputElement) element.replaceWith(element.checked ? '☑' : '☐');
    else if (element.matches('button, svg')) element.remove();
    else if (element.matches('div, span, header, i')) element.replaceWith(...element.childNodes);
    else {
      for (const name of element.getAttributeNames()) {
        if (!mayStay(name, element.getAttribute(name) ?? '')) element.removeAttribute(name);
      }
    }
  }
  for (const table of copy.querySelectorAll('table')) {
    // Without lines and room between them, columns run into each other.
    Object.assign(table, { border: '1', cellPadding: '6' });
    table.style.borderCollapse = 'collapse';
  }
  return copy.innerHTML;
}

/** The one style that elements of a text have of their own aligns the cells of tables. */
const mayStay = (name: string, value: string) =>
  name === 'href' ? isHttpUrl(value) : ['dir', 'start', 'style'].includes(name);
