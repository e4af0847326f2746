import { expect, test } from 'vitest';
import { drawCard } from './guide-canvas';
import type { Seen } from './guide-tour';
import type { ModelTask } from './models';

const task = (asked: string): ModelTask => ({
  kind: 'turn',
  session: 'ses_1',
  directory: '/home/ana/shop',
  turn: 'msg_1',
  asked,
  step: 0,
});
const seen = (tool: string, result: unknown, input: Seen['input'] = {}): Seen => ({
  tool,
  input,
  result: typeof result === 'string' ? result : JSON.stringify(result),
});

test('the guide looks around and puts what it found onto the canvas that a message names', () => {
  const reference = 'varnok://canvas/cnv_1?page_id=pg_1';
  const next = (steps: readonly Seen[]) => drawCard(task(`Draw on ${reference}, please`), steps, []);
  expect(drawCard(task('Hello'), [], [])).toBeUndefined();
  const steps = [
    seen('canvas_context', { canvas: { revision: 4 } }, { reference }),
    seen('read', '/home/ana/shop\npackage.json\nsrc/', { path: '.' }),
  ];
  expect(next([])?.calls).toMatchObject([{ tool: 'canvas_context', input: { reference } }, { tool: 'read' }]);
  expect(next(steps)?.calls).toContainEqual({ tool: 'glob', input: { pattern: '*' } });
  expect(next(steps)?.calls).toContainEqual({ tool: 'canvas_get_tree', input: { canvas_id: 'cnv_1', max_depth: 1 } });

  const manifest = '{\n  "name": "shop",\n  "description": "<b>Bread</b> & rolls"\n}';
  const card = { id: 'lyr_1', sectionId: 'project-card' };
  steps.push(
    seen('read', manifest, { path: 'package.json' }),
    seen('glob', 'src/a.ts', { pattern: '*' }),
    seen('canvas_get_tree', { pages: [{ layers: [{ id: 'lyr_0' }, card] }] }),
  );
  const look = { tool: 'canvas_get_tree', input: { canvas_id: 'cnv_1', layer_ids: ['lyr_1'] } };
  expect(next(steps)?.calls).toEqual([look]);
  const cardWith = (...words: string[]) => {
    const children = words.map((content) => ({ kind: 'text', content }));
    return seen(look.tool, { matches: [{ layer: { ...card, children } }] }, look.input);
  };
  const words = ['TypeScript', 'shop', '<b>Bread</b> & rolls', 'All files', '7', 'src', '7'];
  for (const changed of [words.with(1, 'My shop'), words.toReversed(), words.slice(1)]) {
    expect(next([...steps, cardWith(...changed)])?.text).toMatch('so I leave it as it is');
  }
  steps.push(cardWith(...words));
  const [write] = next(steps)?.calls ?? [];
  expect(write).toMatchObject({
    tool: 'canvas_write_sections',
    input: {
      canvas_id: 'cnv_1',
      sections: [{ html: expect.stringContaining('&lt;b&gt;Bread&lt;/b&gt; &amp; rolls') }],
    },
  });

  steps.push(seen('canvas_write_sections', { error: 'NOT_FOUND', message: 'It is gone.' }));
  expect(next(steps)?.text).toMatch('The canvas didn’t take it: It is gone.');
});
