import { testFolder } from '@varnok/common/test-folder';
import { MESSAGE_META, SESSION_META } from '@varnok/common/tool-call-meta';
import { beforeEach, expect, test } from 'vitest';
import { findLayerInDoc } from '../document/find-layer';
import { writtenTexts } from '../engine/replaced-texts';
import { wrapSvg } from '../fonts-and-icons/icon-drawing';
import type { RenderedElement } from '../render/in-page/rendered-metrics';
import type { CanvasRuntime, CompileRequest, CompileResult } from '../render/render-records';
import { box, text } from '../testing/documents';
import { CANVAS_MCP_TOOLS } from '../tools/arguments/catalogue';
import { CanvasMcpServer } from './canvas-server';
import { CANVAS_MCP_INSTRUCTIONS } from './instructions';
import type { CanvasPresenceEvent, CanvasUpdateEvent, CanvasWriteSettledEvent } from './records';

const project = '/project';

let server: CanvasMcpServer;
let updates: CanvasUpdateEvent[];
let presence: CanvasPresenceEvent[];
let settled: CanvasWriteSettledEvent[];
/** Runs while a page is measured. */
let measure: () => Promise<unknown>;
let compile: (request: CompileRequest) => Promise<CompileResult>;
let audit: CanvasRuntime['auditFrame'];

/** Sections become a box of 100 by 50 that holds their HTML as a text. */
const plainCompile = async ({ sections }: CompileRequest): Promise<CompileResult> => ({
  sections: sections.map(({ id, html }) => ({
    id,
    layers: [{ ...box('', [{ ...text(''), content: html }]), style: { width: '100px', height: '50px' } }],
  })),
  sourceStyles: {},
  renderWarnings: [],
});

beforeEach(async () => {
  updates = [];
  presence = [];
  settled = [];
  compile = plainCompile;
  measure = async () => {};
  audit = async () => ['[text-clip] "Title" is cut off.'];
  const runtime: CanvasRuntime = {
    compileSections: (request) => compile(request),
    measureRoots: async () => {
      await measure();
      return {};
    },
    auditFrame: (request) => audit(request),
    captureFrame: async ({ scale = 1 }) => ({ pngBase64: 'iVBO', width: 10, height: 10, scale, warnings: [] }),
    unknownCss: async (declarations) =>
      declarations.filter(([property, value]) => property === 'colour' || value === 'wide'),
    prepare() {},
    close: async () => {},
  };
  server = new CanvasMcpServer({
    codeHome: await testFolder(),
    runtime,
    onUpdated: (event) => void updates.push(event),
    onPresence: (event) => void presence.push(event),
    onWriteSettled: (event) => void settled.push(event),
  });
  return () => server.close();
});

/** What a tool answered. */
async function ask(name: string, args: unknown = {}, agentId = 'ses_1') {
  const { content, isError } = await server.callTool(project, { name, args, agentId });
  const [first] = content;
  const data = JSON.parse(first?.type === 'text' ? first.text : '');
  expect(isError ?? false).toBe('error' in data);
  return data;
}
const createFrame = (more: object = {}) =>
  ask('canvas_create_frame', { name: 'Screen', width: 400, height: 300, ...more });

test('an agent creates a frame, fills it, and edits one layer; each write is saved, announced and reviewed', async () => {
  const { canvas_id, frame_id, revision } = await createFrame({ tokens: { colors: { ink: '#111' } } });
  const args = { canvas_id, frame_id, request_id: 'r1', sections: [{ id: 'hero', name: 'Hero', html: 'Hello' }] };
  const written = await ask('canvas_write_sections', args);
  expect(written).toMatchObject({
    frame_name: 'Screen',
    target_names: ['Hero'],
    saved: true,
    revision: revision + 1,
    review: { status: 'checked' },
    render_warnings: ['[text-clip] "Title" is cut off.'],
  });
  expect(updates.at(-1)).toMatchObject({ actor: 'agent', tool: 'canvas_write_sections', writtenFrameId: frame_id });
  expect(presence.at(-1)).toEqual({
    canvasId: canvas_id,
    revision: revision + 1,
    agentId: 'ses_1',
    action: 'edit',
    targetIds: written.layer_ids,
  });

  const again = await ask('canvas_write_sections', args);
  expect(again).toMatchObject({ replayed: true, layer_ids: written.layer_ids, revision: revision + 1 });
  expect(settled).toEqual([
    { agentId: 'ses_1', projectDir: project, canvasId: canvas_id, frameId: frame_id, ok: true },
  ]);
  expect(await ask('canvas_write_sections', { ...args, sections: [] })).toMatchObject({ error: 'REQUEST_ID_REUSED' });

  const tree = await ask('canvas_get_tree', { canvas_id, frame_id });
  const [{ id: layer_id }] = tree.frame.children[0].children;
  const patches = [{ layer_id, set_text: 'Welcome', set_style: { color: 'red' } }];
  expect(await ask('canvas_edit_layers', { canvas_id, patches })).toMatchObject({ updated_ids: [layer_id] });
  const { matches } = await ask('canvas_get_tree', { canvas_id, layer_ids: [layer_id, 'gone'] });
  expect(matches).toMatchObject([{ frame_id, layer: { content: 'Welcome', typography: { color: 'red' } } }]);
  expect(await ask('canvas_delete_layers', { canvas_id, ids: [frame_id] })).toMatchObject({
    deleted_names: ['Screen'],
  });
  expect((await ask('canvas_list')).canvases).toEqual([]);
});

test('new things find a place right of what is there', async () => {
  const first = await createFrame({ canvas_name: 'Plan' });
  const { canvas_id } = first;
  expect((await createFrame({ canvas_id })).frame).toMatchObject({ x: 432, y: 0, background: '#ffffff' });
  server.announcements.setSelection(project, { canvasId: canvas_id, selectedIds: [] });
  const layer = await ask('canvas_create_layer', { layer: { kind: 'shape', width: 68, height: 10, y: 7 } });
  expect(layer).toMatchObject({ canvas_name: 'Plan', layer: { style: { x: 864, y: 7 } } });
  const sections = ['a', 'b'].map((id) => ({ id, html: id }));
  await ask('canvas_write_sections', { canvas_id, sections });
  const { canvas } = await ask('canvas_context', { canvas_id });
  expect(canvas.layers.map(({ x }: { x: number }) => x)).toEqual([864, 964, 1088]);
});

test('an agent writes for the state that it was shown, unless its change gets along with the others', async () => {
  const { canvas_id, frame_id } = await createFrame();
  const { layer_id } = await ask('canvas_create_layer', { canvas_id, frame_id, layer: { kind: 'text', content: 'A' } });
  await ask('canvas_get_tree', { canvas_id }, 'ses_2');
  const engine = await server.getEngine(project, canvas_id);
  engine.editLayers([{ layerId: layer_id, setText: 'By the user' }], { actor: 'user' });
  const edit = (patch: object) => ask('canvas_edit_layers', { canvas_id, patches: [{ layer_id, ...patch }] }, 'ses_2');
  expect(await edit({ set_text: 'By the agent' })).toMatchObject({
    error: 'REVISION_CONFLICT',
    details: { reread: { tool: 'canvas_get_tree', canvas_id, layer_ids: [layer_id] } },
  });
  expect(await edit({ rename: 'Title' })).toMatchObject({ saved: true });
  await ask('canvas_get_tree', { canvas_id }, 'ses_2');
  expect(await edit({ set_text: 'By the agent' })).toMatchObject({ saved: true });
});

test('a direction that is the name of a style brings its tokens', async () => {
  const { design_direction } = await ask('canvas_context', { prompt_direction: 'Swiss Grid' });
  expect(design_direction).toMatchObject({
    source: 'prompt',
    style_id: 'swiss-grid',
    effective_tokens: { colors: { accent: '#d9381e' } },
  });
  const other = await ask('canvas_context', { prompt_direction: 'Like a rainy night' });
  expect(other.design_direction).toMatchObject({ source: 'prompt', style_id: null });
});

test('a page that never rests is no place to draw', async () => {
  const { canvas_id } = await createFrame();
  await ask('canvas_create_layer', { canvas_id, layer: { kind: 'shape', width: 10, height: 10 } });
  const engine = await server.getEngine(project, canvas_id);
  measure = async () => engine.setTokens({ colors: { look: String(engine.revision) } }, { actor: 'user' });
  expect(await createFrame({ canvas_id })).toMatchObject({
    error: 'REVISION_CONFLICT',
    message: 'The page changed during placement. Read canvas_context and retry.',
  });
  expect(engine.snapshot().pages[0]?.frames).toHaveLength(1);
});

test.each<[string, string, [name: string, args: unknown]]>([
  ['UNKNOWN_TOOL', 'Unknown Canvas tool "canvas_paint".', ['canvas_paint', {}]],
  ['INVALID_INPUT', 'Tool arguments must be a JSON object.', ['canvas_list', []]],
  ['INVALID_INPUT', 'canvas_id is required.', ['canvas_get_tree', {}]],
  ['INVALID_INPUT', 'Invalid canvas_id "../x".', ['canvas_get_tree', { canvas_id: '../x' }]],
  ['NOT_FOUND', 'Canvas "cnv_gone" not found in this project.', ['canvas_capture', { canvas_id: 'cnv_gone' }]],
  ['INVALID_INPUT', 'Expected a varnok://canvas URI.', ['canvas_context', { reference: 'cnv_1' }]],
  [
    'INVALID_INPUT',
    'Expected sizing to be content or authored.',
    ['canvas_write_sections', { sections: [{ id: 'a', html: 'b', sizing: 'Content' }] }],
  ],
  [
    'INVALID_INPUT',
    'canvas_id is required when frame_id is specified.',
    ['canvas_write_sections', { frame_id: 'frm_1', sections: [] }],
  ],
])('%s: %s', async (error, message, [name, args]) => {
  expect(await ask(name, args)).toEqual({ error, message });
  expect(settled).toEqual([]);
});

test('a write into a frame that fails tells the editor to drop its preview', async () => {
  const { canvas_id, frame_id } = await createFrame();
  const write = (frame: string) =>
    ask('canvas_write_sections', { canvas_id, frame_id: frame, sections: [{ id: 'a', html: 'a' }] });
  compile = () => Promise.reject(new Error('The browser is gone.'));
  expect(await write(frame_id)).toEqual({ error: 'INTERNAL_ERROR', message: 'The browser is gone.' });
  expect(await write('frm_gone')).toMatchObject({ error: 'NOT_FOUND' });
  expect(settled).toMatchObject([
    { frameId: frame_id, ok: false, errorCode: 'INTERNAL_ERROR' },
    { frameId: 'frm_gone', ok: false, errorCode: 'NOT_FOUND' },
  ]);
});

test('a stopped session writes nothing more', async () => {
  const { canvas_id, frame_id } = await createFrame();
  const before = (await server.getEngine(project, canvas_id)).revision;
  compile = async (request) => {
    server.cancelSession(project, 'ses_1');
    return plainCompile(request);
  };
  const stopped = await ask('canvas_write_sections', { canvas_id, frame_id, sections: [{ id: 'a', html: 'a' }] });
  expect(stopped).toMatchObject({ error: 'INTERNAL_ERROR' });
  expect((await server.getEngine(project, canvas_id)).revision).toBe(before);
});

test('what moved along with its screen is not told', async () => {
  const { canvas_id, frame_id } = await createFrame();
  audit = async ({ frame, onMetrics }) => {
    const rect = { x: 0, y: 0, width: 10, height: 10 };
    const elements = (frame?.children ?? []).map(({ id }) => ({ layerId: id, rect }) as unknown as RenderedElement);
    onMetrics?.({ elapsedMs: 0, frameRect: rect, elements, fonts: [] }, []);
    return [];
  };
  await ask('canvas_create_layer', { canvas_id, frame_id, layer: { kind: 'text', content: 'A' } });
  const patches = [{ layer_id: frame_id, move: { x: 500 } }];
  const { review } = await ask('canvas_edit_layers', { canvas_id, patches });
  expect(review.roots).toMatchObject([{ change_count: 1, changes: [{ id: frame_id, dx: 500 }] }]);
});

test('agents are told how wide the lines of an icon are drawn', async () => {
  const { canvas_id, frame_id } = await createFrame();
  for (const more of [{}, { strokeWidth: 3 }]) {
    const layer = { kind: 'icon', iconName: 'sun', ...more };
    await ask('canvas_create_layer', { canvas_id, frame_id, layer });
  }
  const { frame } = await ask('canvas_get_tree', { canvas_id, frame_id });
  const [usual, own] = frame.children;
  expect(wrapSvg('', 24)).toContain(`stroke-width="${usual.strokeWidth}"`);
  expect(own.strokeWidth).toBe(3);
});

test('a large canvas is told as deep as it has room, and says where more is', async () => {
  const { canvas_id, frame_id } = await createFrame();
  const texts = Array.from({ length: 400 }, () => ({ kind: 'text', content: 'x'.repeat(100) }));
  const layer = { kind: 'frame', name: 'Outer', children: [{ kind: 'frame', name: 'Inner', children: texts }] };
  const { layer_id } = await ask('canvas_create_layer', { canvas_id, frame_id, layer });
  const { pages } = await ask('canvas_get_tree', { canvas_id });
  expect(pages[0].frames[0].children[0]).toMatchObject({ id: layer_id, children: [{ childCount: 400 }] });
  const whole = await ask('canvas_get_tree', { canvas_id, max_depth: 30 });
  expect(whole.pages[0].frames[0].children[0].children[0].children).toHaveLength(400);
});

test('without a browser for pictures agents still read, edit and undo', async () => {
  const { canvas_id, frame_id } = await createFrame();
  Object.assign(server.options, { runtime: undefined });
  expect(await ask('canvas_edit_layers', { canvas_id, patches: [{ layer_id: frame_id, rename: 'A' }] })).toMatchObject({
    saved: true,
  });
  expect(await ask('canvas_capture', { canvas_id })).toEqual({
    error: 'CAPTURE_UNAVAILABLE',
    message: 'Canvas visual capture renderer is not attached.',
  });
  expect(await ask('canvas_write_sections', { canvas_id, sections: [{ id: 'a', html: 'a' }] })).toEqual({
    error: 'RUNTIME_UNAVAILABLE',
    message: 'Canvas Chromium runtime is not attached.',
  });
});

test('over the loopback each folder has its own token', async () => {
  const [here, there] = [await server.registerProject(project), await server.registerProject('/other')];
  const post = (url: string, token: string, method: string, params: object = {}) =>
    fetch(url, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}` },
      body: JSON.stringify({ jsonrpc: '2.0', id: 1, method, params }),
    });
  expect((await post(here.url, there.token, 'ping')).status).toBe(403);
  const { result: started } = await (await post(here.url, here.token, 'initialize')).json();
  expect(started).toMatchObject({ serverInfo: { name: 'varnok-canvas' }, instructions: CANVAS_MCP_INSTRUCTIONS });
  const { result: listed } = await (await post(here.url, here.token, 'tools/list')).json();
  expect(listed.tools).toHaveLength(16);
  const params = {
    name: 'canvas_create_frame',
    arguments: { name: 'Screen', width: 1, height: 1 },
    _meta: { [SESSION_META]: 'ses_9', [MESSAGE_META]: 'msg_9' },
  };
  expect((await post(here.url, here.token, 'tools/call', params)).status).toBe(200);
  expect(updates[0]).toMatchObject({ projectDir: project, agentId: 'ses_9', turnId: 'msg_9' });
  expect(await server.registerProject(`${project}/`)).toEqual(here);
});

test('every word for agents names tools that exist', () => {
  const names = new Set<string>(CANVAS_MCP_TOOLS.map(({ name }) => name));
  const text = JSON.stringify(CANVAS_MCP_TOOLS) + CANVAS_MCP_INSTRUCTIONS;
  const others = ['canvas_id', 'canvas_name', 'canvas_subagent'];
  expect(
    [...new Set(text.match(/\bcanvas_\w+/g))].filter((word) => !names.has(word) && !others.includes(word)),
  ).toEqual([]);
});

test('a second wish keeps what there is: places, names, and the way out of a container', async () => {
  const { canvas_id, frame_id } = await createFrame({ canvas_name: 'Plan' });
  const onPage = (html: string) => ask('canvas_write_sections', { canvas_id, sections: [{ id: 'card', html }] });
  await onPage('Small');
  await createFrame({ canvas_id });
  await onPage('Big');
  const { canvas } = await ask('canvas_context', { canvas_id });
  expect(canvas.layers).toMatchObject([{ x: 432 }]);

  const flag = { kind: 'frame', width: 90, height: 60, children: [{ kind: 'shape', y: 20, width: 90, height: 20 }] };
  const { layer } = await ask('canvas_create_layer', { canvas_id, frame_id, layer: flag });
  expect(layer).toMatchObject({
    style: { position: 'relative' },
    children: [{ style: { position: 'absolute', y: 20 } }],
  });
  const [stripe] = layer.children;
  const out = { layer_id: stripe.id, reorder: { frameId: null, parentId: null } };
  await ask('canvas_edit_layers', { canvas_id, patches: [out] });
  const { matches } = await ask('canvas_get_tree', { canvas_id, layer_ids: [stripe.id] });
  // Right of the frames and the card.
  expect(matches[0].layer.style).toMatchObject({ x: 996, y: 0 });
  expect(matches[0].layer.style).not.toHaveProperty('position');
});

test.each<[string, (ids: Record<string, string>) => object, string]>([
  ['words for a button', ({ button }) => ({ layer_id: button, set_text: 'Buy' }), '"Order" holds its text in lyr_'],
  ['words for a screen', ({ frame }) => ({ layer_id: frame, set_text: 'Buy' }), 'holds its text in lyr_'],
  ['a word for yes or no', ({ label }) => ({ layer_id: label, visible: 'false' }), 'visible takes true or false.'],
  ['an icon for a text', ({ label }) => ({ layer_id: label, set_icon: { iconName: 'sun' } }), 'holds no icon'],
  ['a place in the flow', ({ label }) => ({ layer_id: label, set_style: { x: 20 } }), 'is in layout flow'],
  ['a side in the flow', ({ label }) => ({ layer_id: label, set_style: { right: '10%' } }), 'is in layout flow'],
  ['a key of its own', ({ label }) => ({ layer_id: label, text: 'Buy' }), 'Unknown patch fields: text.'],
  ['a place in per cent', ({ frame }) => ({ layer_id: frame, move: { x: '50%' } }), 'move.x takes pixels'],
  [
    'an unknown property',
    ({ label }) => ({ layer_id: label, set_style: { colour: 'red' } }),
    'nothing on a canvas: colour: red.',
  ],
  ['an unknown size', ({ label }) => ({ layer_id: label, resize: { width: 'wide' } }), 'canvas: width: wide.'],
  ['what would move', ({ label }) => ({ layer_id: label, set_style: { animation: 'spin 1s' } }), 'animation: spin 1s.'],
  ['a position for a screen', ({ frame }) => ({ layer_id: frame, set_style: { inset: 0 } }), 'out of this screen'],
])('%s is refused with the way out', async (_, patch, message) => {
  const { canvas_id, frame_id: frame } = await createFrame();
  const layer = { kind: 'frame', name: 'Order', children: [{ kind: 'text', content: 'Order now' }] };
  const made = await ask('canvas_create_layer', { canvas_id, frame_id: frame, layer });
  const ids = { frame, button: made.layer_id, label: made.layer.children[0].id };
  const refusal = await ask('canvas_edit_layers', { canvas_id, patches: [patch(ids)] });
  expect(refusal).toMatchObject({ error: 'INVALID_INPUT', message: expect.stringContaining(message) });
});

test('an agent is told that a picture, also one in a group, is not shown', async () => {
  const layer = { kind: 'frame', children: [{ kind: 'image', assetId: 'photo.jpg', width: 90, height: 60 }] };
  const { warnings } = await ask('canvas_create_layer', { layer });
  expect(warnings).toContainEqual(expect.stringContaining('not shown'));
});

test('layers in each other that would make a canvas too large to open are refused', async () => {
  const { canvas_id, frame_id } = await createFrame();
  let layer: object = { kind: 'text', content: 'a' };
  for (let level = 0; level < 100; level += 1) layer = { kind: 'frame', children: [layer] };
  expect(await ask('canvas_create_layer', { canvas_id, frame_id, layer })).toMatchObject({ error: 'INVALID_SUBSET' });
});

test('“move the screen” moves it, its tokens have forgiving names, and a new one is called by its tool', async () => {
  const { canvas_id, frame_id } = await createFrame({ tokens: { color: { ink: '#111' } } });
  const patches = [{ layer_id: frame_id, set_style: { left: '500px', width: 390, position: null } }];
  await ask('canvas_edit_layers', { canvas_id, patches });
  const { canvas } = await ask('canvas_context', { canvas_id });
  expect(canvas).toMatchObject({ tokens: { colors: { ink: '#111' } }, frames: [{ x: 500, width: 390 }] });
  expect(await createFrame({ tokens: 'dark' })).toMatchObject({ message: expect.stringContaining('tokens takes') });
  expect(await ask('canvas_write_sections', { canvas_id, frame: { width: 5 }, sections: [] })).toMatchObject({
    message: expect.stringContaining('canvas_create_frame'),
  });
});

test('an agent’s new name for a text that the user reworded meanwhile is no conflict', async () => {
  const { canvas_id, frame_id } = await createFrame();
  const made = await ask('canvas_create_layer', { canvas_id, frame_id, layer: { kind: 'text', content: 'Welcome' } });
  const engine = await server.getEngine(project, canvas_id);
  engine.editLayers([{ layerId: made.layer_id, setText: 'Good morning' }], { actor: 'user' });
  const { matches } = await ask('canvas_get_tree', { canvas_id, layer_ids: [made.layer_id] });
  expect(matches[0].layer.name).toBe('Good morning');
  const patches = [{ layer_id: made.layer_id, rename: 'Greeting' }];
  const edit = { canvas_id, base_revision: made.revision, patches };
  expect(await ask('canvas_edit_layers', edit)).toMatchObject({ saved: true });
});

test.each([false, true])('what a write went together with is still news to the agent (frame: %s)', async (isFrame) => {
  const { canvas_id, frame_id } = await createFrame();
  const add = (content: string) =>
    ask('canvas_create_layer', { canvas_id, frame_id, layer: { kind: 'text', content } });
  const [title, note] = [await add('Welcome'), await add('Note')];
  const read = async () => {
    const { revision, frame } = await ask('canvas_get_tree', { canvas_id, frame_id });
    return { revision, frame_revision: frame.revision };
  };
  const say = (layer_id: string, set_text: string, known: Awaited<ReturnType<typeof read>>) => {
    const base = isFrame
      ? { base_revision: known.frame_revision, frame_revision_scope: frame_id }
      : { base_revision: known.revision };
    return ask('canvas_edit_layers', { canvas_id, ...base, patches: [{ layer_id, set_text }] });
  };
  const known = await read();
  const engine = await server.getEngine(project, canvas_id);
  engine.editLayers([{ layerId: title.layer_id, setText: 'Good morning' }], { actor: 'user' });
  const answer = await say(note.layer_id, 'Notes', known);
  expect(answer).toMatchObject({ saved: true });
  expect(await say(title.layer_id, 'Hello', answer)).toMatchObject({ error: 'REVISION_CONFLICT' });
  expect(await say(title.layer_id, 'Hello', await read())).toMatchObject({ saved: true });
});

test('so is what the user wrote while a section was being drawn', async () => {
  const { canvas_id, frame_id } = await createFrame();
  const title = await ask('canvas_create_layer', { canvas_id, frame_id, layer: { kind: 'text', content: 'Welcome' } });
  const engine = await server.getEngine(project, canvas_id);
  compile = async (request) => {
    engine.editLayers([{ layerId: title.layer_id, setText: 'Good morning' }], { actor: 'user' });
    return plainCompile(request);
  };
  const sections = [{ id: 'menu', html: 'Soup' }];
  const { revision } = await ask('canvas_write_sections', { canvas_id, frame_id, sections });
  const patches = [{ layer_id: title.layer_id, set_text: 'Hello' }];
  const edit = { canvas_id, base_revision: revision, patches };
  expect(await ask('canvas_edit_layers', edit)).toMatchObject({ error: 'REVISION_CONFLICT' });
});

type Ids = Readonly<Record<'canvas_id' | 'frame_id' | 'title' | 'note', string>>;

test.each<[string, (ids: Ids) => Promise<number | undefined>]>([
  ['the context', async ({ canvas_id }) => (await ask('canvas_context', { canvas_id })).canvas.revision],
  [
    'another layer',
    async ({ canvas_id, note }) => (await ask('canvas_get_tree', { canvas_id, layer_ids: [note] })).revision,
  ],
  ['a picture', async ({ canvas_id }) => (await ask('canvas_capture', { canvas_id })).revision],
  ['the list', async () => (await ask('canvas_list')).canvases[0].revision],
  [
    'its plan for a team',
    async ({ canvas_id, frame_id }) => {
      const plan = { mode: 'explore', brief: 'b', assignments: [{ task: 't', target_ids: [frame_id] }] };
      return (await ask('canvas_team', { canvas_id, action: 'plan', ...plan })).revision;
    },
  ],
  [
    'a refusal',
    async ({ canvas_id }) =>
      (await ask('canvas_variants', { canvas_id, request_id: 'r' })).details.currentRevision ?? expect.fail(),
  ],
  ['nothing', async () => undefined],
])('words that an agent was not shown are safe from it, though it knows the revision from %s', async (_, learn) => {
  const { canvas_id, frame_id } = await createFrame();
  const add = async (content: string) =>
    (await ask('canvas_create_layer', { canvas_id, frame_id, layer: { kind: 'text', content } })).layer_id;
  const ids = { canvas_id, frame_id, title: await add('Welcome'), note: await add('Note') };
  const { title } = ids;
  const engine = await server.getEngine(project, canvas_id);
  engine.editLayers([{ layerId: title, setText: 'Good morning' }], { actor: 'user' });
  await server.saveAndNotify(engine, { projectDir: project, changedIds: [title] });
  const base_revision = await learn(ids);
  if (_ !== 'nothing') expect(base_revision).toBe(engine.revision);

  const reword = { canvas_id, base_revision, patches: [{ layer_id: title, set_text: 'Hello' }] };
  const reread = { tool: 'canvas_get_tree', canvas_id, layer_ids: [title] };
  for (const [tool, args] of [
    ['canvas_edit_layers', reword],
    ['canvas_delete_layers', { canvas_id, base_revision, ids: [title] }],
  ] as const) {
    expect(await ask(tool, args)).toMatchObject({
      error: 'REVISION_CONFLICT',
      details: { changedIds: [title], reread },
    });
  }
  const { revision } = await ask(reread.tool, reread);
  // Who groups a text writes nothing.
  engine.groupLayers({ ids: [title] }, { actor: 'user' });
  expect(await ask('canvas_edit_layers', { ...reword, base_revision: revision })).toMatchObject({ saved: true });
});

test('what the user does in one frame is no news for an agent that works in another', async () => {
  const { canvas_id, frame_id } = await createFrame();
  const aside = await createFrame({ canvas_id });
  const engine = await server.getEngine(project, canvas_id);
  let { revision } = (await ask('canvas_get_tree', { canvas_id, frame_id })).frame;
  for (const html of ['Soup', 'Salad', 'Cake']) {
    engine.editLayers([{ layerId: aside.frame_id, rename: html }], { actor: 'user' });
    const sections = [{ id: 'menu', html }];
    const write = { canvas_id, frame_id, base_revision: revision, frame_revision_scope: true, replace_all: true };
    const written = await ask('canvas_write_sections', { ...write, sections });
    expect(written).toMatchObject({ saved: true });
    revision = written.frame_revision;
  }
});

test('a section written again from memory leaves new words of the user alone, until they were read', async () => {
  const { canvas_id, frame_id } = await createFrame();
  const write = (html: string) =>
    ask('canvas_write_sections', { canvas_id, frame_id, sections: [{ id: 'hero', html }] });
  await write('Welcome');
  const engine = await server.getEngine(project, canvas_id);
  const text = [...writtenTexts(engine.changes().at(-1)?.ops.at(-1) ?? expect.fail())][0]?.id ?? '';
  engine.editLayers([{ layerId: text, setText: 'Good morning' }], { actor: 'user' });
  const parentId = findLayerInDoc(engine.snapshot(), text)?.parent?.layer.id;
  const hours = { kind: 'text', id: 'hours', name: 'Hours', content: 'Open from nine' } as const;
  engine.createLayer({ frameId: frame_id, parentId, layer: hours }, { actor: 'user' });
  await ask('canvas_context', { canvas_id });
  // Not the words alone: the user may have moved and recoloured things, too.
  const reread = { tool: 'canvas_get_tree', canvas_id, layer_ids: [parentId] };
  expect(await write('Welcome, friends')).toMatchObject({
    error: 'REVISION_CONFLICT',
    details: { changedIds: [text, 'hours'], reread },
  });
  await ask(reread.tool, reread);
  expect(await write('Good morning, friends. Open from nine')).toMatchObject({ saved: true });
});

test('a section that the user changed is drawn again only by who read all of it since', async () => {
  const { canvas_id, frame_id } = await createFrame();
  const draw = (...ids: string[]) =>
    ask('canvas_write_sections', { canvas_id, frame_id, sections: ids.map((id) => ({ id, html: id })) });
  const { layer_ids } = await draw('rye', 'oat');
  const engine = await server.getEngine(project, canvas_id);
  const texts = (engine.changes().at(-1)?.ops ?? []).flatMap(writtenTexts).map(({ id }) => id);
  const patches = texts.map((layerId) => ({ layerId, setTypography: { color: 'red' } }));
  engine.editLayers(patches, { actor: 'user' });
  await ask('canvas_context', { canvas_id });
  for (const part of [{ layer_ids: texts }, { frame_id, max_depth: 1 }, { layer_ids, max_depth: 1 }]) {
    await ask('canvas_get_tree', { canvas_id, ...part });
    expect(await draw('rye')).toMatchObject({ error: 'REVISION_CONFLICT', details: { changedIds: [texts[0]] } });
  }
  await ask('canvas_get_tree', { canvas_id, layer_ids: layer_ids.slice(0, 1) });
  expect(await draw('rye', 'oat')).toMatchObject({ details: { reread: { layer_ids: layer_ids.slice(1) } } });
  // What it drew itself, another agent has to read as well.
  expect(await draw('rye')).toMatchObject({ saved: true });
  expect(await draw('rye')).toMatchObject({ saved: true });
  await ask('canvas_context', { canvas_id }, 'ses_2');
  const sections = [{ id: 'rye', html: 'Rye' }];
  expect(await ask('canvas_write_sections', { canvas_id, frame_id, sections }, 'ses_2')).toHaveProperty('error');
});

test('places counted in an old order, and sections that the user deleted, wait for a look at what is there', async () => {
  const { canvas_id, frame_id } = await createFrame();
  const sections = ['a', 'b', 'c'].map((id) => ({ id, html: id }));
  const { layer_ids } = await ask('canvas_write_sections', { canvas_id, frame_id, sections });
  const engine = await server.getEngine(project, canvas_id);
  engine.editLayers([{ layerId: layer_ids[2], reorder: { index: 0 } }], { actor: 'user' });
  engine.deleteLayers([layer_ids[1]], { actor: 'user' });
  await ask('canvas_context', { canvas_id });
  const move = { canvas_id, patches: [{ layer_id: layer_ids[0], reorder: { index: 0 } }] };
  const redraw = { canvas_id, frame_id, sections: sections.slice(1, 2) };
  const reread = { tool: 'canvas_get_tree', canvas_id, layer_ids: [frame_id] };
  expect(await ask('canvas_edit_layers', move)).toMatchObject({ details: { reread } });
  expect(await ask('canvas_write_sections', redraw)).toMatchObject({ details: { reread } });
  await ask(reread.tool, reread);
  expect(await ask('canvas_edit_layers', move)).toMatchObject({ saved: true });
  expect(await ask('canvas_write_sections', redraw)).toMatchObject({ saved: true });
});

test('what a refusal says to read again is enough, however large the frame', async () => {
  const { canvas_id, frame_id } = await createFrame();
  const texts = Array.from({ length: 400 }, () => ({ kind: 'text', content: 'x'.repeat(100) }));
  const layer = { kind: 'frame', children: [{ kind: 'frame', children: texts }] };
  const { layer: outer } = await ask('canvas_create_layer', { canvas_id, frame_id, layer });
  const engine = await server.getEngine(project, canvas_id);
  const title = outer.children[0].children[9].id;
  engine.editLayers([{ layerId: title, setText: 'Good morning' }], { actor: 'user' });
  await ask('canvas_context', { canvas_id });
  const redraw = { canvas_id, frame_id, replace_all: true, sections: [{ id: 'hero', html: 'Welcome' }] };
  // The tree of a large frame leaves out words, which the second refusal names.
  for (const _ of ['frame', 'words']) {
    const { details } = await ask('canvas_write_sections', redraw);
    await ask(details.reread.tool, details.reread);
  }
  expect(await ask('canvas_write_sections', redraw)).toMatchObject({ saved: true });
});

test.each([false, true])(
  'a write that names no revision is for what the agent was shown (frame: %s)',
  async (isFrame) => {
    const { canvas_id, frame_id } = await createFrame();
    const { layer_id } = await ask('canvas_create_layer', { canvas_id, frame_id, layer: { kind: 'shape' } });
    const engine = await server.getEngine(project, canvas_id);
    engine.editLayers([{ layerId: layer_id, setStyle: { fill: 'blue' } }], { actor: 'user' });
    const scope = isFrame && { frame_revision_scope: frame_id };
    const paint = { canvas_id, ...scope, patches: [{ layer_id, set_style: { fill: 'red' } }] };
    expect(await ask('canvas_edit_layers', paint)).toMatchObject({ error: 'REVISION_CONFLICT' });
    await ask('canvas_get_tree', { canvas_id, frame_id });
    expect(await ask('canvas_edit_layers', paint)).toMatchObject({ saved: true });
  },
);
