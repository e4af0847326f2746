/*
 * Checks that a browser comment, sent as a text file with its content inline, comes back as words
 * after the message and is no longer listed as a file, while the picture beside it stays an image.
 */
import { INLINE_TEXT_PREFIX } from '@varnok/desktop/shared/message-texts';
import { expect, test } from 'vitest';
import { restoredDraft } from './restored-draft';

test('comments on a page come back as words behind the message, with their pictures', () => {
  const note = 'Comment on localhost:5173, element `h1`:\nMake it bigger';
  const uri = INLINE_TEXT_PREFIX + Buffer.from(note).toString('base64');
  const picture = { name: 'h1.png', mime: 'image/png', data: 'AA==' };
  const files = [picture, { uri, name: 'Browser comment 1.txt' }];
  const draft = restoredDraft({ type: 'user', id: 'm', text: 'Please', files, time: { created: 0 } });
  expect(draft).toMatchObject({ text: `Please\n\n${note}`, files: [], images: [picture] });
});
