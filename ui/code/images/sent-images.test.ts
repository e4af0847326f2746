/*
 * Checks how a sent picture is read back from its name, and how a message shows that it has an
 * index at all. Only with an index is a name searched for marks; damaged or unknown ones leave a
 * flag instead of failing. Older messages are recognised by a header in their text.
 */
import { expect, test } from 'vitest';
import { hasVisualIndex, readMessageImage, stripLegacyVisualHeader, visualAppshotCount } from './sent-images';

const id = '123e4567-e89b-12d3-a456-426614174000';
const marks = { id, width: 9, height: 9, items: [{ kind: 'ink', points: [[1, 1]] }] };
const named = (prefix: string, ...packed: unknown[]) => `${prefix}${JSON.stringify(packed)}`;

// An expected `undefined` means the picture is dropped. A name of `undefined` equals a missing
// one, because `toEqual` ignores such properties.
test.each<[string, string, object | undefined]>([
  ['marks and the own name', named('varnok-marks-v2:', 'a.png', marks), { name: 'a.png', marks }],
  ['marks of the version before', named('varnok-marks-v1:', 'a.png', marks), { name: 'a.png', marks }],
  ['marks without a name', named('varnok-marks-v2:', 7, marks), { name: undefined, marks }],
  ['marks beside the picture', named('varnok-marks-v2:', 'a.png', { ...marks, width: 0 }), { hasLostMarks: true }],
  ['marks of a later version', named('varnok-marks-v3:', 'a.png', marks), { hasLostMarks: true }],
  ['a plain name', 'a.png', { name: 'a.png' }],
  ['a view for the agent', 'varnok-visual-v1:reference', undefined],
])('a sent picture with %s', (_, name, expected) => {
  const image = { mime: 'image/png', data: '' };
  expect(readMessageImage({ ...image, name }, true)).toEqual(expected && { ...image, ...expected });
  // Without an index the name is only a name.
  expect(readMessageImage({ ...image, name }, false)).toEqual({ ...image, name });
});

test('earlier messages carry the index at the start of their text', () => {
  const header = '[Varnok visual attachments v1]\nVisual parts 1 through 2 are appshots\n';
  const text = `${header}[/Varnok visual attachments]\nMake it red`;
  expect(stripLegacyVisualHeader(text)).toBe('Make it red');
  expect([hasVisualIndex(text, []), visualAppshotCount(text, [])]).toEqual([true, 2]);
  // Without the closing line the header doesn't count as an index, and the text stays whole.
  expect([hasVisualIndex(header, []), stripLegacyVisualHeader(header)]).toEqual([false, header]);
});
