import { readFile } from 'node:fs/promises';
import { extname, resolve } from 'node:path';
import { isInside } from '@varnok/common/is-inside';
import { isRecord } from '../shared/values';

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.svg': 'image/svg+xml',
  '.webp': 'image/webp',
  '.png': 'image/png',
  '.wasm': 'application/wasm',
};
const PAGE = 'index.html';
/** The build names these after their content. */
const UNCHANGING = /^\/assets\/.+-[\w-]{8}\.\w+$/;

export interface InterfaceOptions {
  /** Folder of the built interface. */
  root: string;
  /** What the page must know before its first script; without a value an attribute is left out. */
  attributes: () => Readonly<Record<string, string | undefined>>;
  /** Sites beyond its own that the page may show in frames and take pictures from. */
  frames?: string;
  pictures?: string;
}

/** Serves the interface: its files, and its one page for every route. */
export function createInterfaceFiles(options: InterfaceOptions): (pathname: string) => Promise<Response> {
  return async (pathname) => {
    const file = fileOf(pathname, options.root);
    if (!file) return notFound();
    let content: Buffer;
    try {
      content = await readFile(file);
    } catch {
      return notFound();
    }
    const page = file === resolve(options.root, PAGE);
    const html = page && completePage(content.toString(), options, await productFiles(pathname, options));
    return new Response(html || new Uint8Array(content), {
      headers: {
        'content-type': CONTENT_TYPES[extname(file)] ?? 'application/octet-stream',
        // Otherwise an updated application may show files of the last version.
        'cache-control': UNCHANGING.test(pathname) ? 'max-age=31536000, immutable' : 'no-store',
      },
    });
  };
}

function fileOf(pathname: string, root: string): string | undefined {
  if (extname(pathname) === '') return resolve(root, PAGE);
  let path: string;
  try {
    path = decodeURIComponent(pathname);
  } catch {
    return undefined;
  }
  const file = resolve(root, `.${path}`);
  return isInside(root, file) ? file : undefined;
}

/** What the product at this address loads first, as the build has listed it. */
async function productFiles(pathname: string, { root, attributes }: InterfaceOptions): Promise<string[]> {
  const product = pathname === '/' ? `/${attributes()['data-start']}` : pathname;
  try {
    const listed: unknown = JSON.parse(await readFile(resolve(root, 'products.json'), 'utf8'));
    const files = isRecord(listed) && Object.hasOwn(listed, product) ? listed[product] : [];
    return Array.isArray(files) ? files.map(String) : [];
  } catch {
    // The page finds them by itself, only later.
    return [];
  }
}

function completePage(html: string, { attributes, frames, pictures }: InterfaceOptions, files: string[]): string {
  const given = Object.entries(attributes()).filter(([, value]) => value !== undefined);
  const text = given.map(([name, value]) => ` ${name}="${escapeAttribute(String(value))}"`).join('');
  const links = files.map((file) =>
    file.endsWith('.css')
      ? `<link rel="preload" as="style" crossorigin href="/${file}">`
      : `<link rel="modulepreload" crossorigin href="/${file}">`,
  );
  return html
    .replace('</head>', () => `${links.join('')}</head>`)
    .replace('<html lang="en">', () => `<html lang="en"${text}>`)
    .replace("frame-src 'none'", (none) => (frames ? `frame-src ${frames}` : none))
    .replace('img-src ', (start) => (pictures ? `${start}${pictures} ` : start));
}

function escapeAttribute(value: string): string {
  return value.replaceAll('&', '&amp;').replaceAll('"', '&quot;').replaceAll('<', '&lt;');
}

export function notFound(): Response {
  return new Response(null, { status: 404 });
}
