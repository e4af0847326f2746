import { Readable } from 'node:stream';
import { html, type Markup } from '@varnok/common/markup';
import base from '@varnok/shell/base.css?raw';
import controls from '@varnok/shell/kit/controls.css?raw';
import font from '@varnok/shell/public/fonts/manrope.woff2?inline';
import tokens from '@varnok/shell/tokens.css?raw';
import type { Answer, Routes } from '../http/answer';
import horizon from './horizon.svg?raw';
import pageStyle from './page.css?raw';

export { html };

const style = [tokens, base, controls, pageStyle].join('\n');
const mark = '<path d="m4.6 4.8 6.7 14.4M19.4 4.8 15 14.2" stroke-width="3" stroke-linecap="round" fill="none"';
const icon = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="-4 -4 32 32"><rect x="-4" y="-4" width="32" height="32" rx="7"/>${mark} stroke="#fff"/></svg>`;

/** Everything comes from this origin, nothing runs, and no other page can frame it or be sent the form. */
const policy =
  "default-src 'none'; style-src 'self'; font-src 'self'; img-src 'self'; form-action 'self'; base-uri 'none'; frame-ancestors 'none'";

/** One of the few pages that open in the user's browser. */
export function page(title: string, content: Markup, status = 200): Answer {
  const { markup } = html`<!doctype html>
<html lang="en" data-theme="dark">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <title>${title}</title>
    <link rel="icon" href="/pages/icon.svg">
    <link rel="stylesheet" href="/pages/style.css">
  </head>
  <body>
    <main>
      <svg class="brand" viewBox="0 0 24 24" aria-hidden="true">${{ markup: `${mark}/>` }}</svg>
      <h1>${title}</h1>
      ${content}
    </main>
  </body>
</html>
`;
  const headers = {
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-store',
    'content-security-policy': policy,
    // The address holds the code. Stricter values would take the origin from the form too.
    'referrer-policy': 'same-origin',
  };
  return { status, headers, body: markup };
}

const asset = (type: string, body: string | Buffer) => (): Answer => ({
  headers: { 'content-type': type, 'cache-control': 'no-cache' },
  body: typeof body === 'string' ? body : Readable.from([body]),
});

export const pageAssets: Routes = {
  'GET /pages/style.css': asset('text/css; charset=utf-8', style),
  'GET /pages/horizon.svg': asset('image/svg+xml', horizon),
  'GET /pages/icon.svg': asset('image/svg+xml', icon),
  // Where the style sheet looks for it.
  'GET /fonts/manrope.woff2': asset('font/woff2', Buffer.from(font.slice(font.indexOf(',') + 1), 'base64')),
};
