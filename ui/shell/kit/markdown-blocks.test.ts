/*
 * Checks that nextBlocks, fed a growing text, gives the same blocks as a fresh split, hands
 * finished ones back as the same objects and spares the parser costly input. Each result goes into
 * the next call as its state, while NO_BLOCKS starts afresh.
 */
import { expect, it } from 'vitest';
import { type MarkdownBlocks, NO_BLOCKS, nextBlocks } from './markdown-blocks';

/**
 * Holds what growth can change afterwards: a list that goes on after an empty line, a lazy quote
 * line, signs inside code. The last fence has four tildes, so three do not close it and it is
 * still open at the end.
 */
const document = `# Outbox

Orders **survive** a restart, see [the notes](notes.md).

- one
  - inner

  still one
- two

\`\`\`ts
// # no heading
await put(order);

- no list
\`\`\`

| a | b |
|---|---|
| 1 | 2 |

> quoted
lazy

    indented code

~~~~
~~~ stays open
`;

/**
 * Positions are left out, since their offsets count from where a parse began, which differs
 * between a grown text and a fresh one.
 */
const shape = ({ blocks }: MarkdownBlocks) =>
  blocks.map(({ text, nodes }) => [
    text,
    JSON.stringify(nodes, (key, value) => (key === 'position' ? undefined : value)),
  ]);

it.each([1, 3, 17])('gives a text that grows by %d characters the blocks of the whole text', (size) => {
  let blocks = NO_BLOCKS;
  // The bound lies one step past the length, so the last slice is the whole text even where the
  // size does not divide it.
  for (let end = size; end < document.length + size; end += size) {
    const text = document.slice(0, end);
    blocks = nextBlocks(blocks, text);
    expect(shape(blocks)).toEqual(shape(nextBlocks(NO_BLOCKS, text)));
  }
  expect(blocks.blocks.map(({ text }) => text).join('')).toBe(document);
});

it('keeps finished blocks as the same objects', () => {
  const first = nextBlocks(NO_BLOCKS, 'One\n\nTwo\n\nThree');
  const second = nextBlocks(first, 'One\n\nTwo\n\nThree and\n\nfour');
  expect(second.blocks[0]).toBe(first.blocks[0]);
  // Of three blocks the last two are split again; "Two" comes out with equal text, so the older
  // object takes its place.
  expect(second.blocks[1]).toBe(first.blocks[1]);
  expect(second.blocks).toHaveLength(4);
});

it('renders a text with definitions as one, since they count for all of it', () => {
  const defines = '[a]: https://example.org';
  expect(nextBlocks(NO_BLOCKS, `See [a].\n\nMore\n\n${defines}`).blocks).toHaveLength(1);
  // The first fence opens behind a list sign. Were it missed, its closing "~~~" would count as an
  // opening and hide the definition below.
  expect(nextBlocks(NO_BLOCKS, `1. ~~~\n   x\n   ~~~\n\n[a] \`\`\`x\`\`\`\n\n${defines}`).blocks).toHaveLength(1);
  // Code only looks as if it defined something; else each further word would render all of the text again.
  const code = '```ts\ninterface Prices {\n  [name: string]: number;\n}\n```';
  expect(nextBlocks(NO_BLOCKS, `Before\n\n${code}\n\nAfter`).blocks).toHaveLength(3);
});

// Parsed, each would run into the test's time limit.
it.each([
  ['an endless line', 'word '.repeat(1_000_000)],
  ['thousands of nested quotes', '>'.repeat(40_000)],
  ['signs that never pair', '*a_ '.repeat(200_000)],
])('shows %s as it is written, and the rest as Markdown', (_, hard) => {
  // Only the stretch between the empty lines becomes a plain paragraph; its neighbours still reach
  // the parser.
  const { blocks } = nextBlocks(NO_BLOCKS, `# Before\n\n${hard}\n\n- after\n`);
  expect(blocks.map(({ nodes }) => nodes[0]?.type)).toEqual(['heading', 'paragraph', 'list']);
});

it('parses long code, which costs little', () => {
  // The line exceeds both limits, but a stretch with a fence in it is never made plain.
  const { blocks } = nextBlocks(NO_BLOCKS, `\`\`\`\n${'x'.repeat(30_000)}\n\n\`\`\`\n\nAfter`);
  expect(blocks.map(({ nodes }) => nodes[0]?.type)).toEqual(['code', 'paragraph']);
});

it('draws a ruled line however long, and thinks about dashes with spaces no longer than about words', () => {
  const ruled = nextBlocks(NO_BLOCKS, `Title\n${'-'.repeat(40)}\n\n${'*'.repeat(40)}`);
  expect(ruled.blocks.map(({ nodes }) => nodes[0]?.type)).toEqual(['heading', 'thematicBreak']);
  // Each further dash once doubled the time: these lines took minutes.
  const spaced = Array.from({ length: 60 }, () => '- '.repeat(28)).join('\n');
  // 28 signs stay just below the 30 that count as deep nesting, so each line is parsed and becomes
  // a ruled line.
  expect(nextBlocks(NO_BLOCKS, spaced).blocks).toHaveLength(60);
});
