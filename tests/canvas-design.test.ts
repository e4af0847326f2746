import { mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, startApplication } from './support/application';
import { messageId } from './support/code-host';
import {
  type Answer,
  call,
  type ModelServer,
  type Result,
  say,
  startModelServer,
  stream,
} from './support/model-server';

let application: Application;
let model: ModelServer;
let folder: string;
/** Has no fonts, and says so only when it is told to: until then a design that names one is being drawn. */
let answerFonts = () => {};
const mayAnswer = new Promise<void>((resolve) => {
  answerFonts = resolve;
});
const fonts = createServer((_request, response) => void mayAnswer.then(() => response.writeHead(404).end()));

beforeAll(async () => {
  await new Promise<void>((listening) => fonts.listen(0, '127.0.0.1', listening));
  const { port } = fonts.address() as AddressInfo;
  model = await startModelServer({ memory: 200_000 });
  folder = await realpath(await mkdtemp(join(tmpdir(), 'varnok-project-')));
  application = await startApplication({
    env: { ...model.env, VARNOK_FONTS_URL: `http://127.0.0.1:${port}`, VARNOK_ICONS_URL: '' },
  });
  await application.page.evaluate(async (directory) => {
    const { code, prefs } = window.varnokDesktop;
    await prefs.set({ confirmClose: false });
    await code.addFolder(directory);
    await code.call('project.open', { directory });
  }, folder);
});
afterAll(async () => {
  await application.close();
  model.close();
  fonts.closeAllConnections();
  fonts.close();
  await rm(folder, { recursive: true, force: true });
});

/** A session whose model makes these calls. Completes with what the tools answered. */
async function agent(task: string, ...calls: readonly Answer[]): Promise<Result[]> {
  const results = new Promise<Result[]>((resolve) => {
    const end: Answer = (response, request) => {
      resolve(request.results);
      return say('Done.')(response, request);
    };
    model.about(task, [...calls, end]);
  });
  await application.page.evaluate(
    ([directory, id, text]) => {
      const message = { session: null, id, text, images: [], files: [], skills: [] };
      const choice = { kind: 'auto', profile: 'balanced' } as const;
      return window.varnokDesktop.code.call('session.send', { directory, choice, ...message });
    },
    [folder, messageId(), task] as const,
  );
  return await results;
}

const newCanvas = (name: string): Promise<string> =>
  application.page.evaluate(
    async ([directory, title]) => (await window.varnokDesktop.canvas.create(directory, title)).id,
    [folder, name] as const,
  );

/** What a user does to a layer by hand. */
const paint = (canvasId: string, layerId: string) =>
  application.page.evaluate(
    ([directory, canvas, layer]) =>
      window.varnokDesktop.canvas.editLayers(directory, canvas, [{ layerId: layer, setStyle: { fill: '#ffe' } }]),
    [folder, canvasId, layerId] as const,
  );

const card = (words: string, width: number) =>
  `<div style="width:300px;padding:16px;background:#fff"><p data-layer-name="Price" style="margin:0;width:${width}px;overflow:hidden;white-space:nowrap;font:16px Manrope;color:#111">${words}</p></div>`;

test('an agent reads that a text is clipped, mends it, and reads that it did', async () => {
  const write = (width: number) =>
    call('canvas_write_sections', ([{ canvas_id, frame_id }]) => ({
      canvas_id,
      frame_id,
      sections: [{ id: 'card', name: 'Card', html: card('Only today 9 €', width) }],
    }));
  const [, clipped, mended] = await agent(
    'Draw a card',
    call('canvas_create_frame', { canvas_name: 'Shop', name: 'Card', width: 400, height: 300 }),
    write(40),
    write(200),
  );
  const finding = expect.stringMatching(/^\[text-clip\] Text layer Price /);
  expect(clipped).toMatchObject({ saved: true, review: { status: 'checked' }, warnings: [finding] });
  expect(mended.warnings).toEqual([]);
  expect(mended.review.roots).toMatchObject([{ resolved: [expect.stringMatching(/^text-clip:/)] }]);
});

test('alternatives are stopped, tried again, changed and deleted, and the agent is told what became of each', async () => {
  const canvas_id = await newCanvas('Cards');
  const items = ['Calm', 'Loud', 'Dense', 'Airy'].map((name) => ({
    name,
    direction: `${name} and clear`,
    html: card('Only today 9 €', 200).replace('Manrope', name === 'Dense' ? 'Late Font' : 'Manrope'),
  }));
  const batch = { canvas_id, request_id: 'cards', base_revision: 0, width: 340, height: 80, items };
  await application.page.evaluate((directory) => {
    const { canvas } = window.varnokDesktop;
    canvas.onVariantBatch(({ canvasId, batchId, items: [, , third] }) => {
      if (third?.status !== 'drawing' || third.attempt > 1) return;
      void canvas.controlVariants(directory, canvasId, batchId, 'stop');
    });
  }, folder);
  const [stopped] = await agent('Four cards', call('canvas_variants', batch));
  answerFonts();
  expect(stopped).toMatchObject({ complete: false });
  const [first, second, third, fourth] = stopped.items;
  expect([first, second, third, fourth].map(({ status }) => status)).toEqual(['ready', 'ready', 'stopped', 'stopped']);

  await application.page.evaluate(
    async ([directory, id, batchId, again, gone]) => {
      const { canvas } = window.varnokDesktop;
      for (const target of again) await canvas.controlVariants(directory, id, batchId, 'retry', target);
      await canvas.deleteLayers(directory, id, [gone]);
    },
    [folder, canvas_id, stopped.batch_id, [third.target_id, fourth.target_id], second.target_id] as const,
  );
  await paint(canvas_id, first.target_id);
  const [context, report] = await agent(
    'How are the cards',
    call('canvas_context', { canvas_id }),
    call('canvas_variants', batch),
  );
  expect(context).toMatchObject({
    pending_variants: [],
    variants: [{ name: 'Calm' }, { name: 'Dense' }, { name: 'Airy' }],
  });
  expect(report.items).toMatchObject([
    { status: 'ready' },
    { status: 'removed' },
    { status: 'ready', attempt: 2 },
    { status: 'ready' },
  ]);
  expect(report.items[0].target_revision).not.toBe(first.target_revision);
});

test('an alternative without a fact that all must show fails alone, and a corrected one takes its place', async () => {
  const canvas_id = await newCanvas('Prices');
  const design = (name: string, words: string) => ({ name, direction: 'Plain', html: card(words, 200) });
  const [failed, corrected] = await agent(
    'Two prices',
    call('canvas_variants', {
      canvas_id,
      request_id: 'prices',
      base_revision: 0,
      width: 340,
      height: 80,
      shared_text: ['9 €'],
      items: [design('Left', 'Only 9 €'), design('Right', 'Only today')],
    }),
    call('canvas_variants', ([{ batch_id, items }]) => ({
      canvas_id,
      batch_id,
      target_id: items[1].target_id,
      replacement: design('Right', 'Today 9 €'),
    })),
  );
  expect(failed.items).toMatchObject([
    { status: 'ready' },
    { status: 'failed', error: expect.stringContaining('9 €') },
  ]);
  expect(corrected).toMatchObject({ complete: true, items: [{ attempt: 1 }, { attempt: 2 }] });
});

test('two subagents design one product, and their coordinator sees what the user changed since', async () => {
  const canvas_id = await newCanvas('Product');
  const drawn: string[] = [];
  const piece = (name: string, at: number) =>
    model.about(`Draw ${name}`, [
      call('canvas_context', () => ({ canvas_id, assignment_id: assignments[at] })),
      call('canvas_write_sections', {
        canvas_id,
        sections: [{ id: name, name, html: card(name, 200) }],
      }),
      call('canvas_team', ([joined, written]) => {
        drawn[at] = written.layer_ids[0];
        const { assignment_id } = joined.team;
        return { action: 'submit', canvas_id, assignment_id, result_ids: written.layer_ids };
      }),
      say(`${name} is there.`),
    ]);
  let assignments: string[] = [];
  piece('the menu', 0);
  piece('the bill', 1);
  const delegate: Answer = (response, request) => {
    assignments = request.results[0].assignments.map((row: Result) => row.assignment_id);
    const subagents = ['the menu', 'the bill'].map((name, index) => {
      const input = { description: name, prompt: `Draw ${name} on ${canvas_id}` };
      return { index, id: `call_${index}`, function: { name: 'subagent', arguments: JSON.stringify(input) } };
    });
    return stream([{ tool_calls: subagents }], 'tool_calls')(response, request);
  };
  const reviewAfterEdit: Answer = async (response, request) => {
    await paint(canvas_id, drawn[0] ?? '');
    return call('canvas_team', { action: 'review', canvas_id })(response, request);
  };
  const results = await agent(
    'A product for a café',
    call('canvas_team', {
      action: 'plan',
      canvas_id,
      mode: 'coordinated',
      brief: 'A café',
      assignments: [{ task: 'The menu' }, { task: 'The bill' }],
    }),
    delegate,
    reviewAfterEdit,
  );
  expect(results.at(-1)).toMatchObject({
    complete: false,
    stale: false,
    assignments: [
      { status: 'changed', result_ids: [drawn[0]] },
      { status: 'submitted', result_ids: [drawn[1]] },
    ],
    references: [{ image: 1 }, { image: 2 }],
  });
  expect(model.requests.at(-1)?.body.split('"image_url":{')).toHaveLength(3);
});

test('a part of a screen looks the same out on the page', async () => {
  const card =
    '<div style="padding:20px;font:18px/1.5 Manrope;color:#a11"><div id="part" style="background:#fee">A word</div></div>';
  const [{ canvas_id }, { layer_ids }, tree, , context, after] = await agent(
    'The card alone',
    call('canvas_create_frame', { canvas_name: 'Parts', name: 'Card', width: 400, height: 300 }),
    call('canvas_write_sections', ([{ canvas_id, frame_id }]) => ({
      canvas_id,
      frame_id,
      sections: [{ id: 'card', html: card }],
    })),
    call('canvas_get_tree', ([{ canvas_id }, { layer_ids }]) => ({ canvas_id, layer_ids })),
    call('canvas_edit_layers', ([{ canvas_id }, , { matches }]) => ({
      canvas_id,
      patches: [{ layer_id: matches[0].layer.children[0].id, reorder: { frameId: null, parentId: null } }],
    })),
    call('canvas_context', ([{ canvas_id }]) => ({ canvas_id })),
    call('canvas_get_tree', ([{ canvas_id }, , { matches }]) => ({
      canvas_id,
      layer_ids: [matches[0].layer.children[0].id],
    })),
  );
  expect(tree).toMatchObject({ canvas_id, matches: [{ layer: { id: layer_ids[0] } }] });
  expect(context.canvas.layers).toMatchObject([{ x: 432, width: 360, height: 27 }]);
  expect(after.matches[0].layer.typography).toMatchObject({ color: 'rgb(170, 17, 17)', fontSize: 18 });
});

test('the next design follows what the project says about its look', async () => {
  await writeFile(join(folder, 'DESIGN.md'), '# Look\nWarm and quiet, with one strong colour.');
  await writeFile(join(folder, 'tokens.css'), ':root { --color-clay: #b5533c; --radius-card: 14px; }');
  const [context] = await agent('Design a poster', call('canvas_context', { canvas_id: await newCanvas('Poster') }));
  expect(context).toMatchObject({
    design_direction: {
      source: 'repo',
      effective_tokens: { colors: { 'color-clay': '#b5533c' }, radii: { 'radius-card': '14px' } },
    },
    repo_design: { design_doc_path: 'DESIGN.md', design_doc_summary: expect.stringContaining('Warm and quiet') },
  });
});
