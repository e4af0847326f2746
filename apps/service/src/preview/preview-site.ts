import { createServer, type RequestListener } from 'node:http';
import { notedPort, notePort, type Site } from '../kept-ports';
import page from './page.html?raw';

/*
 * Shows HTML and SVG files of conversations on an origin of their own, where they
 * reach nothing of the application. The file's text comes as a message; its frame
 * has no network either, since it inherits this policy.
 */
const POLICY = [
  "default-src 'none'",
  "script-src 'unsafe-inline'",
  "style-src 'unsafe-inline'",
  'img-src data: blob:',
  'font-src data:',
  'media-src data: blob:',
  "form-action 'none'",
  "base-uri 'none'",
  'frame-ancestors https://app.varnok.localhost',
].join('; ');

export const previewSite: RequestListener = (request, response) => {
  const isPage = request.method === 'GET' && request.url === '/';
  const headers = {
    'content-type': isPage ? 'text/html; charset=utf-8' : 'text/plain',
    'content-security-policy': POLICY,
    'cache-control': 'no-cache',
    'x-content-type-options': 'nosniff',
    'referrer-policy': 'no-referrer',
  };
  response.writeHead(isPage ? 200 : 404, headers).end(isPage ? page : '');
};

const HOST = '127.0.0.1';
/** Below the ports of the service itself, and of outgoing connections. */
const FIRST_PORT = 19_500;
const ATTEMPTS = 50;

/**
 * Opens the site, unless its port is `kept` already. `noted` remembers the port: the application is
 * told it once, and the service may come back.
 */
export async function openPreviewSite(noted: string, kept?: string): Promise<Site> {
  const listener = previewSite;
  if (kept) return { origin: kept, listener };
  const last = await notedPort(noted);
  const first = last ?? FIRST_PORT;
  for (let port = first; port < first + ATTEMPTS; port++) {
    const server = createServer(listener);
    const isOpen = await new Promise<boolean>((resolve) => {
      server.once('error', () => resolve(false));
      server.listen(port, HOST, () => resolve(true));
    });
    if (!isOpen) continue;
    if (port !== last) await notePort(noted, port);
    return { origin: `http://${HOST}:${port}`, listener, server };
  }
  throw new Error('No port is free for file previews.');
}
