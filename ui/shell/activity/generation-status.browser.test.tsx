import type { ChatImageOptions } from '@varnok/desktop/shared/service-records';
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { settled, show } from '../testing/show';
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

test('an answer whose words stay away is awaited again, until the next one', async () => {
  vi.useFakeTimers();
  let write = (_: string) => {};
  function Growing() {
    const [text, setText] = useState('Well');
    write = setText;
    return <GenerationStatus state="responding" text={text} />;
  }
  const place = await show(<Growing />);
  await settled(() => vi.advanceTimersByTime(4000));
  await settled(() => write('Well, I'));
  await settled(() => vi.advanceTimersByTime(4000));
  expect(place.textContent).toBe('');
  await settled(() => vi.advanceTimersByTime(1000));
  expect(place.querySelector('[role=status]')?.ariaLabel).toBe('Preparing response…');
  await settled(() => write('Well, I think'));
  expect(place.textContent).toBe('');
  vi.useRealTimers();
});
