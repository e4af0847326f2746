/*
 * Checks which guide a task name leads to and how long it is, and which scope a review gets for a
 * given picture.
 */
import { expect, test } from 'vitest';
import { getCanvasTaskGuide } from './task-guides';
import { getCanvasVisualReview } from './visual-review';

// 'polish' is no known task and falls back to composing. The line counts are exact, so adding or
// removing a guide line means changing them here.
test.each([
  [undefined, 'Compose', 23],
  ['polish', 'Compose', 23],
  ['EXPLORE-VARIANTS', 'Explore Variants', 28],
  [' Edit-By-ID ', 'Bounded Edit by ID', 5],
  ['review-and-fix', 'Review and Fix', 6],
])('the task %j has its guide, short enough to be sent with every look', (task, title, lines) => {
  const guide = getCanvasTaskGuide(task);
  expect(guide).toContain(`Task: ${title}\n`);
  expect(guide.split('\n')).toHaveLength(lines);
  expect(guide.length).toBeLessThanOrEqual(5500);
});

test('examples stand as agents have to send them', () => {
  // The examples have to stay the last two lines of the guide, each call on a single line.
  expect(getCanvasTaskGuide('explore-variants').split('\n').slice(-2)).toEqual([
    'canvas_write_sections {"frame_id":"<frame_id>","base_revision":2,"frame_revision_scope":true,"frame":{"direction":"Editorial"}}',
    'canvas_edit_layers {"base_revision":2,"frame_revision_scope":"<frame_id>"}',
  ]);
});

// The cases fix an order of precedence: stale wins over variant, and detail wins over the task.
test.each([
  [{ stale: true, variant: true, direction: 'Calm' }, { scope: 'stale' }],
  [{ task: 'edit-by-id' }, { scope: 'detail' }],
  [{ detail: true, task: 'explore-variants' }, { scope: 'detail' }],
  [
    { variant: true, direction: 'Calm' },
    { scope: 'comparison', recorded_direction: 'Calm' },
  ],
  [{ task: 'compose', direction: '' }, { scope: 'composition' }],
])('for a picture with %j it says what to judge', (input, expected) => {
  const { guidance, ...rest } = getCanvasVisualReview(input);
  expect(rest).toEqual(expected);
  expect(guidance).not.toBe('');
});
