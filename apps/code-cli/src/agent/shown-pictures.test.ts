/*
 * Checks how many pictures `hiddenPictures` leaves as a conversation grows, and that the oldest go
 * first.
 */
import type { Message } from '@varnok/desktop/shared/session-records';
import { expect, test } from 'vitest';
import { hiddenPictures } from './shown-pictures';

/**
 * The default data begins as a PNG does, which is what makes it count as a picture.
 */
const answer = (id: number, uri = 'data:image/png;base64,iVBORw0KGgo='): Message => ({
  type: 'assistant',
  id: `msg_${id}`,
  content: [
    {
      type: 'tool',
      id: `call_${id}`,
      name: 'canvas_capture',
      state: { status: 'completed', input: {}, content: [{ type: 'file', uri }] },
    },
  ],
  time: { created: id },
});

test('the newest four to seven pictures stay, and the others leave four at a time', () => {
  // SVG is not among the recognised kinds, so these five must not shift the counts.
  const texts = Array.from({ length: 5 }, (_, at) => answer(100 + at, 'data:image/svg+xml;base64,PHN2Zy8+'));
  const shown = Array.from({ length: 17 }, (_, count) => {
    const pictures = Array.from({ length: count }, (_each, at) => answer(at));
    return count - hiddenPictures([...texts, ...pictures]).size;
  });
  // Seven pictures all stay; the eighth hides four and leaves four.
  expect(shown).toEqual([0, 1, 2, 3, 4, 5, 6, 7, 4, 5, 6, 7, 4, 5, 6, 7, 4]);
  const [oldest] = hiddenPictures(Array.from({ length: 8 }, (_, at) => answer(at)));
  expect(oldest?.id).toBe('call_0');
});
