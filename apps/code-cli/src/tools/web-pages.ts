/*
 * Fetches a web address for the model and returns its text, shortened. Redirects are followed by
 * hand, so that permission can be asked again before a request goes to another origin. The body is
 * then read up to a size limit, decoded by the encoding it names, and reduced to plain text if it
 * is HTML. Failures reach the model as a `ToolError`, except a stop by the user.
 */
import { pageText } from '@varnok/common/page-text';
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
    try {
      // Counts 0 to 5 allow six requests, so five redirects can be followed; a sixth ends in the
      // error below the loop.
      for (let count = 0; count <= MAX_REDIRECTS; count++) {
        // Made anew for each request, so time spent waiting for permission does not count against
        // the next site.
        const signal = withTimeLimit(call.signal, LIMIT_MS);
        const response = await fetch(address, { signal, redirect: 'manual', headers: { accept: 'text/*, */*;q=0.5' } });
        const next = response.headers.get('location');
        if (response.status >= 300 && response.status < 400 && next) {
          const target = new URL(next, address);
          if (!isWeb(target)) throw new ToolError(`The page leads to ${target.protocol} addresses.`);
          // What the user allowed is this site, not wherever it leads.
          if (target.origin !== address.origin)
            await call.allow({ action: 'webfetch', resources: [target.href] }, true);
          // A relative `location` is resolved against the page that sent it, so this must advance
          // with every hop.
          address = target;
          continue;
        }
        if (!response.ok) throw new ToolError(`The server answered with status ${response.status}.`);
        const text = await readBody(response);
        return { content: cut(/html/i.test(response.headers.get('content-type') ?? '') ? pageText(text) : text) };
      }
      throw new ToolError('The page only leads on to other addresses.');
    } catch (error) {
      // Must come first: a stopped call ends with the stop's own reason and is not reported as an
      // unreachable page.
      call.signal.throwIfAborted();
      if (error instanceof ToolError) throw error;
      const isLate = error instanceof Error && error.name === 'TimeoutError';
      throw new ToolError(
        isLate ? 'The page did not answer in time.' : `${address.host} can’t be reached. Check the address.`,
      );
    }
  },
};

const isWeb = ({ protocol }: URL) => protocol === 'https:' || protocol === 'http:';
const cut = (text: string) =>
  text.length > MAX_ANSWER
    ? `${text.slice(0, MAX_ANSWER)}\n(The page goes on; save it by a command to read the rest.)`
    : text || '(The page is empty.)';

async function readBody(response: Response): Promise<string> {
  const type = response.headers.get('content-type') ?? 'text/plain';
  if (!/^text\/|json|xml|javascript|yaml/i.test(type)) throw new ToolError(`This is no text but ${type}.`);
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    chunks.push(chunk);
    size += chunk.length;
    // The chunk that crosses the limit is kept, and leaving the loop cancels the rest of the
    // download.
    if (size > MAX_BYTES) break;
  }
  const bytes = Buffer.concat(chunks);
  // Many pages name their encoding only themselves, near the beginning.
  const head = bytes.toString('latin1', 0, 2048).match(/<meta[^>]*>/gi) ?? [];
  // The header comes first, then the meta tags in order. A bare "text/html" with a tag naming
  // windows-1251 gives windows-1251.
  const [charset = 'utf-8'] = [type, ...head].flatMap((text) => /charset=["']?([\w-]+)/i.exec(text)?.[1] ?? []);
  try {
    return new TextDecoder(charset).decode(bytes);
  } catch {
    // `TextDecoder` throws for an encoding name it doesn't know.
    return bytes.toString('utf8');
  }
}
