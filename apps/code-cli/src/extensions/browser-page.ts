import type { IncomingMessage, ServerResponse } from 'node:http';
import { html, type Markup } from '@varnok/common/markup';
import base from '@varnok/shell/base.css?raw';
import controls from '@varnok/shell/kit/controls.css?raw';
import font from '@varnok/shell/public/fonts/manrope.woff2?inline';
import tokens from '@varnok/shell/tokens.css?raw';
import pageStyle from './browser-page.css?raw';

const style = [tokens, base.replace('/fonts/manrope.woff2', font), controls, pageStyle].join('\n');
const mark =
  '<path d="m4.6 4.8 6.7 14.4M19.4 4.8 15 14.2" stroke-width="3" stroke-linecap="round" stroke="currentColor" fill="none"/>';

/** Nothing comes from elsewhere, nothing runs, and no other page can frame it or be sent its forms. */
const policy =
  "default-src 'none'; style-src 'unsafe-inline'; font-src data:; form-action 'self'; base-uri 'none'; frame-ancestors 'none'";

/** A whole page that the Code host shows in the user's browser. */
export function sendPage(response: ServerResponse, title: string, content: Markup, status = 200): void {
  const { markup } = html`<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <title>${title}</title>
    <style>${{ markup: style }}</style>
  </head>
  <body>
    <main>
      <svg class="brand" viewBox="0 0 24 24" aria-hidden="true">${{ markup: mark }}</svg>
      <h1>${title}</h1>
      ${content}
    </main>
  </body>
</html>
`;
  response.writeHead(status, {
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-store',
    'content-security-policy': policy,
    // The address holds what lets people in.
    'referrer-policy': 'same-origin',
  });
  response.end(markup);
}

/** A form's values; undefined when it is too long to be one of ours. */
export async function readForm(request: IncomingMessage): Promise<URLSearchParams | undefined> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of request) {
    size += piece.length;
    if (size > 100_000) return undefined;
    pieces.push(piece);
  }
  return new URLSearchParams(Buffer.concat(pieces).toString('utf8'));
}
