import { expect, test } from 'vitest';
import { decodeInlineTextFile } from '../records/text-attachments';
import type { MarkedViews, MarkedViewsRequest } from './marked-views';
import type { MarkItem } from './marks-record';
import { buildVisualParts, type MarkedImage } from './visual-parts';

/**
 * The corners run from right to left on purpose: the index must still give left 12.5% and right
 * 60%.
 */
const zone = (number: number): MarkItem => ({
  kind: 'rectangle',
  zone: number,
  points: [
    [6000, 500],
    [1250, 10000],
  ],
});
const stroke: MarkItem = { kind: 'ink', points: [[1, 1]] };

function picture(id: string, ...items: MarkItem[]): MarkedImage {
  const marks = { id: '123e4567-e89b-12d3-a456-426614174000', width: 30, height: 20, items };
  return { id, mime: 'image/png', data: 'x', name: 'shot.png', ...(items.length > 0 && { marks }) };
}

const view = { mime: 'image/png' as const, data: 'v', name: 'varnok-visual-v1:reference' };
/** One view for each zone and one for all that is drawn. */
const viewsOf = async ({ marks }: MarkedViewsRequest): Promise<MarkedViews> => {
  // One zone and one stroke make 2 - 1 + 1 = 2 views; more strokes would still share a single one.
  const drawn = marks.items.filter(({ kind }) => kind === 'ink').length;
  const count = marks.items.length - drawn + Math.min(1, drawn);
  return { views: Array.from({ length: count }, () => view), drawing: drawn > 0 ? ['Brush (1): thin.'] : [] };
};
/**
 * `prior` is the number of captures ahead of the pictures; only their count matters here, so the
 * slots are empty.
 */
const build = (images: MarkedImage[], prior = 0, mentions = {}) =>
  buildVisualParts(images, Array(prior).fill(undefined), mentions, viewsOf);
/**
 * Leaves out the first and last line, which frame the index.
 */
const indexOf = ({ files }: Awaited<ReturnType<typeof build>>) =>
  decodeInlineTextFile(files[0])?.text.split('\n').slice(1, -1);

test('each picture is followed by what its marks show, and the index says what is what', async () => {
  const mention = (start: number) => ({ start, end: start + 8, text: 'shot.png' });
  const parts = await build([picture('a'), picture('b', zone(1), stroke), picture('c')], 1, {
    a: mention(0),
    b: mention(9),
  });
  expect(parts.images.map(({ name }) => name)).toEqual([
    'shot.png',
    'Image 2: shot.png',
    view.name,
    view.name,
    'shot.png',
  ]);
  // One capture comes first, so Image 1 is part 2. Zones count from 0, which makes zone 1 the
  // letter B.
  expect(indexOf(parts)).toEqual([
    'Visual parts 1 through 1 are appshots or browser captures supplied separately.',
    'Visual part 2: Image 1, the unmodified original. Referenced in the message as "shot.png" at characters 0–8.',
    'Visual part 3: Image 2, the unmodified original. Referenced in the message as "shot.png" at characters 9–17.',
    'Visual part 4: Zone B of Image 2, a rectangle selection. Bounding box in the original: left 12.5%, top 5%, right 60%, bottom 100%.',
    'Visual part 5: user drawing layer of Image 2. Canvas 30 × 20 source pixels, origin at top left. The original does not contain these marks. Coordinates and dimensions below are before any preview scaling.',
    'Drawing on Image 2: Brush (1): thin.',
    'Visual part 6: Image 3, the unmodified original.',
  ]);
});

test('a message with marks holds eight pictures, one without any number', async () => {
  // One original, four zones and one drawing layer make six parts. Two captures fill the limit of
  // eight, so one more picture is refused.
  const marked = picture('a', zone(0), zone(1), zone(2), zone(3), stroke);
  expect((await build([marked], 2)).images.length).toBe(6);
  await expect(build([marked, picture('b')], 2)).rejects.toThrow(
    'These images and marks exceed the attachment limit. Remove a zone or split the message.',
  );
  // Eight pictures and four captures are twelve, yet they pass: without marks there is neither a
  // limit here nor an index file.
  const plain = await build(
    Array.from({ length: 8 }, (_, at) => picture(String(at))),
    4,
  );
  expect([plain.images.length, plain.files.length]).toEqual([8, 0]);
});
