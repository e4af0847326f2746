import { expect, test } from 'vitest';
import { pageText } from './page-text';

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

// Work that grows with the square of the page would run into the test's time limit.
test.each(['<script>', '<a href="', '<!--', '<', '&#'])('a page full of %s is read in one go', (piece) => {
  expect(pageText(`<p>Tea</p>${piece.repeat(1_000_000)}`)).toMatch(/^Tea/);
});
