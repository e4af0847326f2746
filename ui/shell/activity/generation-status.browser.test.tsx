import type { ChatImageOptions } from '@varnok/desktop/shared/service-records';
import { expect, test } from 'vitest';
import { show } from '../testing/show';
import { GenerationStatus, type PendingAnswer } from './generation-status';

const image: ChatImageOptions = {
  model: 'ambrel',
  aspectRatio: '1:1',
  resolution: '1K',
  quality: 'medium',
  transparent: false,
  references: [],
};
const reference = { id: 'v', kind: 'video' };
const result = { id: 'v', name: 'v.webm', kind: 'video', bytes: 1, width: 16, height: 9, reference };

test.each<[Partial<PendingAnswer>, string | null]>([
  [{ state: 'queued' }, 'Preparing response…'],
  [{ state: 'searching' }, 'Searching…'],
  [{ state: 'searching', search_activity: 'sources' }, 'Reading sources…'],
  [{ state: 'responding', text: ' ' }, 'Preparing response…'],
  [{ state: 'responding', text: 'Well' }, null],
  [{ state: 'responding', text: 'Well', file_activity: 'write_file' }, 'Creating file…'],
  [{ state: 'selecting', image }, 'Selecting model…'],
  [{ state: 'responding', image }, 'Creating image'],
  [{ state: 'responding', image: { ...image, references: ['a'] } }, 'Editing image'],
  [{ state: 'responding', image, generated: { id: 'g', width: 1, height: 1 } }, null],
  [{ state: 'queued', video: {} }, 'Preparing video'],
  [{ state: 'responding', video: { state: 'downloading', provider_state: 'running' } }, 'Saving video'],
  [{ state: 'responding', video: { result } }, null],
  [{ state: 'failed' }, null],
])('an answer like %j says %s', async (answer, expected) => {
  const place = await show(<GenerationStatus state="queued" text="" {...answer} />);
  expect(place.querySelector('[role=status]')?.getAttribute('aria-label') ?? null).toBe(expected);
});
