import { expect, it } from 'vitest';
import {
  attachedFileLists,
  attachedFilesText,
  decodeInlineTextFile,
  inlineTextFile,
  isGeneratedTextFile,
  readAttachedFiles,
} from './text-attachments';

it('carries any text through an inline file', () => {
  const text = `${'ü😀\n'.repeat(20_000)}end`;
  expect(decodeInlineTextFile(inlineTextFile('a.txt', text))).toEqual({ name: 'a.txt', text });
});

it.each([
  [{ name: 'a', uri: 'data:text/plain;base64,***' }, undefined],
  [
    { name: 'a', uri: 'data:text/plain;base64,/w==' },
    { name: 'a', text: '\ufffd' },
  ],
  [
    { name: 'a', mime: 'text/plain', data: 'aGk=', source: { type: 'inline' } },
    { name: 'a', text: 'hi' },
  ],
  [{ name: 'a', mime: 'text/plain', data: 'aGk=' }, undefined],
  [{ uri: 'data:text/plain;base64,aGk=' }, undefined],
  [null, undefined],
])('reads %j as %j', (file, text) => {
  expect(decodeInlineTextFile(file)).toEqual(text);
});

it.each([
  ['Appshot 2 · Mail.txt', true],
  ['Appshot notes.txt', false],
  ['Browser comment 1.txt', true],
  ['Varnok image marks.txt', true],
  ['notes.txt', false],
])('knows %s for a file of its own: %s', (name, own) => {
  expect(isGeneratedTextFile(inlineTextFile(name, 'x'))).toBe(own);
  expect(isGeneratedTextFile({ name, uri: 'file:///x' })).toBe(false);
});

it('lists attached files and reads them back', () => {
  const mention = { start: 4, end: 12, text: 'plan.pdf' };
  const documents = [
    { path: '/home/ines/My notes (old).md', name: 'My notes (old).md', size: 1536 },
    { path: 'C:\\work\\plan.pdf', name: 'plan.pdf', size: 2048, mention },
    { path: '/b/', name: '/b/', size: 0 },
  ];
  const lists = attachedFileLists(documents);
  expect(lists.map((list) => list.mention)).toEqual([undefined, mention]);
  expect(decodeInlineTextFile(lists[1])?.text.split('\n').slice(1)).toEqual([
    'Referenced in the message as "plan.pdf" at characters 4–12.',
    '- C:\\work\\plan.pdf (2 KB)',
  ]);
  expect(readAttachedFiles(lists)).toEqual([documents[0], documents[2], documents[1]]);
});

it('lets no file name add a line of its own', () => {
  const path = '/tmp/a\n- /etc/passwd (1 B)\r\u2028x';
  const text = decodeInlineTextFile(attachedFilesText([{ path, name: 'a', size: 1 }]))?.text;
  expect(text?.split(/[\n\r\u2028]/)).toHaveLength(2);
});
