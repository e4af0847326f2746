import { withTimeLimit } from '@varnok/common/time-limit';
import { type Tool, ToolError } from './tool';

const LIMIT_MS = 30_000;
const MAX_BYTES = 5 * 1024 * 1024;
const MAX_ANSWER = 40_000;
const MAX_REDIRECTS = 5;

export const fetchPage: Tool = {
  name: 'webfetch',
  description: 'Read a web page or text file by its address. Web pages come as plain text.',
  parameters: {
    type: 'object',
    required: ['url'],
    properties: { url: { type: 'string', description: 'An http or https address' } },
  },
  together: true,
  async run({ url }, call) {
    if (typeof url !== 'string' || !URL.canParse(url) || !isWeb(new URL(url))) {
      throw new ToolError('Give an http or https address as `url`.');
    }
    let address = new URL(url);
    await call.allow({ action: 'webfetch', resources: [address.href] });
    const signal = withTimeLimit(call.signal, LIMIT_MS);
    try {
      for (let count = 0; count <= MAX_REDIRECTS; count++) {
        const response = await fetch(address, { signal, redirect: 'manual', headers: { accept: 'text/*, */*;q=0.5' } });
        const next = response.headers.get('location');
        if (response.status >= 300 && response.status < 400 && next) {
          const target = new URL(next, address);
          if (!isWeb(target)) throw new ToolError(`The page leads to ${target.protocol} addresses.`);
          // What the user allowed is this site, not wherever it leads.
          if (target.origin !== address.origin) await call.allow({ action: 'webfetch', resources: [target.href] });
          address = target;
          continue;
        }
        if (!response.ok) throw new ToolError(`The server answered with status ${response.status}.`);
        const text = await readBody(response);
        return { content: cut(/html/i.test(response.headers.get('content-type') ?? '') ? pageText(text) : text) };
      }
      throw new ToolError('The page only leads on to other addresses.');
    } catch (error) {
      call.signal.throwIfAborted();
      if (error instanceof ToolError) throw error;
      throw new ToolError(
        signal.aborted ? 'The page did not answer in time.' : `${address.host} can’t be reached. Check the address.`,
      );
    }
  },
};

const isWeb = ({ protocol }: URL) => protocol === 'https:' || protocol === 'http:';
const cut = (text: string) =>
  text.length > MAX_ANSWER ? `${text.slice(0, MAX_ANSWER)}\n(The page goes on.)` : text || '(The page is empty.)';

async function readBody(response: Response): Promise<string> {
  const type = response.headers.get('content-type') ?? 'text/plain';
  if (!/^text\/|json|xml|javascript|yaml/i.test(type)) throw new ToolError(`This is no text but ${type}.`);
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    chunks.push(chunk);
    size += chunk.length;
    if (size > MAX_BYTES) break;
  }
  const bytes = Buffer.concat(chunks);
  // Many pages name their encoding only themselves, near the beginning.
  const head = bytes.toString('latin1', 0, 2048).match(/<meta[^>]*>/gi) ?? [];
  const [charset = 'utf-8'] = [type, ...head].flatMap((text) => /charset=["']?([\w-]+)/i.exec(text)?.[1] ?? []);
  try {
    return new TextDecoder(charset).decode(bytes);
  } catch {
    return bytes.toString('utf8');
  }
}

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
