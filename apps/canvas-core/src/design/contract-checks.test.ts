/*
 * Checks the arguments that agents send with a write: the changes to a frame, and the frame whose
 * revision is meant. Both tests are tables whose last column holds the expected result or refusal.
 */
import { expect, test } from 'vitest';
import { readFrameChanges, readScope, scopeSchemas } from './contract-checks';

// The third column is a part of the expected refusal, undefined where the changes are accepted. Of
// several bad fields the first is named, and 500 characters still fit where 501 don't.
test.each<[unknown, string | null, string | undefined]>([
  [undefined, null, undefined],
  [{}, 'frm', undefined],
  [{ width: 1, direction: 'x'.repeat(500) }, 'frm', undefined],
  [{ width: 5 }, null, 'frame changes require frame_id and a frame object.'],
  [[], 'frm', 'frame changes require frame_id and a frame object.'],
  [{ color: 'red', width: 0 }, 'frm', 'Invalid frame.color. Use name, width, height, background, direction.'],
  [{ width: '5' }, 'frm', 'Invalid frame.width'],
  [{ height: 0.5 }, 'frm', 'Invalid frame.height'],
  [{ width: Number.NaN }, 'frm', 'Invalid frame.width'],
  [{ direction: 'x'.repeat(501) }, 'frm', 'Invalid frame.direction'],
])('frame changes %j of frame %j', (raw, frameId, refusal) => {
  if (refusal) expect(() => readFrameChanges(raw, frameId)).toThrow(refusal);
  else expect(readFrameChanges(raw, frameId)).toBe(raw);
});

// A frame of null stands for a write to the page, undefined for a tool without such a frame. A
// last column of null expects a refusal, undefined the document revision.
test.each<[keyof typeof scopeSchemas, unknown, string | null | undefined, string | undefined | null]>([
  ['write', undefined, 'frm', undefined],
  ['write', false, null, undefined],
  ['write', true, 'frm', 'frm'],
  ['write', true, null, null],
  ['write', 'frm', 'frm', null],
  ['target', ' frm ', 'frm', 'frm'],
  ['target', 'other', 'frm', null],
  ['target', 'frm', null, null],
  ['target', 'frm', undefined, 'frm'],
  ['target', ' ', undefined, null],
  ['target', true, undefined, null],
])('the %s scope %j of a write to %j', (kind, raw, frame, scope) => {
  if (scope === null) expect(() => readScope(kind, raw, frame)).toThrow(scopeSchemas[kind].description);
  else expect(readScope(kind, raw, frame).frameRevisionScope).toBe(scope);
});
