import { once } from 'node:events';
import { createServer } from 'node:http';
import { expect, test } from 'vitest';
import type { ToolCall } from './tool';
import { fetchPage, pageText } from './web-pages';

test('a page becomes its words', () => {
  const html = `<!doctype html><head><title>No</title></head><body><!-- no --><script>if (a < b) no()</script>
    <h2>Tea &amp; more</h2><p>Read
    <a class="x" href="https://tea.example/a">this</a>.</p><ul><li>One<li>T&#119;o</ul><style>no</style>`;
  expect(pageText(html)).toBe('## Tea & more\n\nRead this (https://tea.example/a).\n\n- One\n- Two');
});

test('words come whole after letters that grow, and without the end of the head', () => {
  const html = `<head><title>${'İ'.repeat(30)}</title><body><p>Tea</p><script>no()</script><p>More</p>`;
  expect(pageText(html)).toBe('Tea\n\nMore');
});

test('code keeps its lines, and the cells of a table stay apart', () => {
  const html = `<p>So:</p><pre><code>if <b>tea</b>:\n    drink()\n\n\n    rest()</code></pre>
    <table><tr><th>Cups<th>Price</tr><tr><td>1</td><td>20</td></tr></table>`;
  expect(pageText(html)).toBe('So:\n\nif tea:\n    drink()\n\n\n    rest()\n\nCups\tPrice\n\n1\t20');
});

test('a page that names its encoding only itself is readable', async () => {
  const words = Buffer.from([0xcf, 0xf0, 0xe8, 0xe2, 0xe5, 0xf2]);
  const server = createServer((_, response) => {
    response.writeHead(200, { 'content-type': 'text/html' });
    response.end(Buffer.concat([Buffer.from('<head><meta charset="windows-1251"><p>'), words]));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  const port = address && typeof address !== 'string' ? address.port : 0;
  const call = { allow: async () => {}, signal: new AbortController().signal } as unknown as ToolCall;
  try {
    expect(await fetchPage.run({ url: `http://127.0.0.1:${port}/` }, call)).toEqual({ content: 'Привет' });
  } finally {
    server.close();
    server.closeAllConnections();
  }
});

// Work that grows with the square of the page would run into the test's time limit.
test.each(['<script>', '<a href="', '<!--', '<', '&#'])('a page full of %s is read in one go', (piece) => {
  expect(pageText(`<p>Tea</p>${piece.repeat(1_000_000)}`)).toMatch(/^Tea/);
});
