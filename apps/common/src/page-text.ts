const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' };
const SILENT = new Set(['script', 'style', 'noscript', 'svg', 'template', 'title']);
/** Stands before a line whose blanks count. */
const MARGIN = '\0';
const BLOCKS = /^(p|div|tr|table|ul|ol|section|article|header|footer|pre|blockquote|br|h[1-6])$/;

/** The words of a page with its headings, list points and links. One pass: a page may be made to be slow. */
export function pageText(html: string): string {
  // Letters of some languages grow longer as small ones, and every place after them would shift.
  const lower = html.replace(/[A-Z]+/g, (letters) => letters.toLowerCase());
  const out: string[] = [];
  let link = '';
  let newLine = '\n';
  for (let at = 0; at < html.length; ) {
    const open = html.indexOf('<', at);
    const words = html.slice(at, open < 0 ? undefined : open);
    out.push(newLine === '\n' ? words.replace(/\s+/g, ' ') : words.replaceAll('\n', newLine));
    if (open < 0) break;
    const comment = html.startsWith('<!--', open);
    const end = comment ? html.indexOf('-->', open) + 2 : html.indexOf('>', open);
    if (end <= open) break;
    at = end + 1;
    const [, closing, name = ''] = /^<(\/?)([a-z][a-z0-9]*)/.exec(lower.slice(open, open + 20)) ?? [];
    if (comment || !name) continue;
    if (SILENT.has(name) && !closing) {
      const over = lower.indexOf(`</${name}`, at);
      if (over < 0) break;
      at = over;
    } else if (name === 'a') {
      if (closing && link) out.push(` (${link})`);
      link = closing ? '' : (/\shref="(https?:[^"]+)"/i.exec(html.slice(open, end))?.[1] ?? '');
    } else if (name === 'li' && !closing) out.push('\n- ');
    else if (/^t[dh]$/.test(name) && !closing) out.push('\t');
    else if (BLOCKS.test(name)) {
      // Code keeps its lines and how far they are moved in.
      if (name === 'pre') newLine = closing ? '\n' : `\n${MARGIN}`;
      out.push(/^h\d/.test(name) && !closing ? `\n\n${'#'.repeat(Number(name[1]))} ` : newLine);
    }
  }
  const text = out.join('').replace(/&(#x?[\da-f]{1,6}|[a-z]{1,8});/gi, (whole, entity: string) => {
    if (!entity.startsWith('#')) return ENTITIES[entity.toLowerCase()] ?? whole;
    const code = /^#x/i.test(entity) ? Number.parseInt(entity.slice(2), 16) : Number(entity.slice(1));
    return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : ' ';
  });
  const lines = text.split('\n').map((line) => line.trim());
  return lines
    .filter((line, place) => line || lines[place - 1])
    .join('\n')
    .replaceAll(MARGIN, '')
    .trim();
}
