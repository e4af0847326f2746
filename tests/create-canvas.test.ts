import type { CreateGraph } from '@varnok/desktop/shared/service-records';
import type { MakePicture } from '@varnok/service/results/picture';
import type { Page, Route } from 'playwright';
import sharp from 'sharp';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { APP_ORIGIN, type Application, startApplication } from './support/application';
import { chatsOf } from './support/chats';
import { startService, type TestService } from './support/service';

let service: TestService;
let application: Application;
let page: Page;
/** Pictures that the model server was asked for, and what lets them come. */
let asked: { prompt: string; references: number; finish: (failure?: string) => void }[];

beforeAll(async () => {
  vi.stubEnv('VARNOK_MODEL_URL', '');
  const picture: MakePicture = ({ prompt, references }) =>
    new Promise((resolve, reject) => {
      const finish = async (failure?: string) => {
        const size = { width: 60, height: 40 };
        const content = sharp({ create: { ...size, channels: 3, background: 'teal' } }).png();
        if (failure) reject(new Error(failure));
        else resolve({ content: await content.toBuffer(), mime: 'image/png', ...size });
      };
      asked.push({ prompt, references: references.length, finish: (failure) => void finish(failure) });
    });
  service = await startService({ engines: { picture } });
  application = await startApplication({ service });
  ({ page } = application);
  await page.setViewportSize({ width: 1280, height: 800 });
  // What is on its way arrives at once, and the ring stands still.
  await page.emulateMedia({ reducedMotion: 'reduce' });
});
/** Each test has a session of its own. */
beforeEach(async () => {
  asked = [];
  await page.unrouteAll();
  await page.goto(`${APP_ORIGIN}/create`);
  await choose('New session');
  await page.getByText('Right-click anywhere').waitFor();
});
afterAll(async () => {
  await application.close();
  await service.close();
  vi.unstubAllEnvs();
});

const bubbles = () => page.locator('[data-bubble]');
const states = () => bubbles().evaluateAll((all) => all.map((bubble) => bubble.dataset.state));
const choose = async (name: string) => {
  const button = page.getByRole('button', { name, exact: true });
  // The ring of another bubble may still be on its way out.
  await expect.poll(() => button.count()).toBe(1);
  await button.click();
};
const middleOf = async (at: number) => {
  const box = await bubbles().nth(at).boundingBox();
  if (!box) throw new Error('The bubble is not shown');
  return { x: box.x + box.width / 2, y: box.y + box.height / 2 };
};

/** Puts an instruction on the canvas. */
async function write(text: string, x: number, y: number) {
  await page.mouse.click(x, y, { button: 'right' });
  await choose('Instruction');
  await page.locator('textarea:focus').fill(text);
  await page.keyboard.press('Escape');
}

/** Draws a connection out of a bubble's rim to a point, or to another bubble. */
async function connect(from: number, to: { x: number; y: number }) {
  const { x, y } = await middleOf(from);
  // It opens under the pointer, and its rim with it.
  await page.mouse.move(x, y);
  const outline = await bubbles().nth(from).locator('.create-wendle-fallback').boundingBox();
  await drag({ x: x + (outline?.width ?? 0) / 2 - 2, y }, to);
}

async function drag(from: { x: number; y: number }, to: { x: number; y: number }) {
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  await page.mouse.move(to.x, to.y, { steps: 4 });
  await page.mouse.up();
}

/** Writes an instruction, and has a picture made of it. */
async function beginPicture(text = 'A harbour') {
  const before = asked.length;
  await write(text, 420, 200);
  await connect(0, { x: 700, y: 300 });
  await choose('Image');
  await choose('Generate');
  await expect.poll(() => asked.length).toBe(before + 1);
}

/** Goes to another product and comes back. */
async function lookElsewhere(meanwhile = async () => {}) {
  await page.evaluate(() => history.pushState(null, '', '/chat'));
  await page.locator('.create-stage').waitFor({ state: 'detached' });
  await meanwhile();
  await page.evaluate(() => history.back());
}

const sessionOf = async () => {
  const id = new URL(page.url()).searchParams.get('s');
  return chatsOf(service).read(`GET /api/chat/create/${id}`);
};

test('a sentence becomes a picture, that the ground of the next, and all is there again after a reload', async () => {
  await beginPicture();
  await expect.poll(states).toEqual(['instruction', 'running']);
  // While it is made the keyboard stays there, from where it can be stopped.
  await expect.poll(() => bubbles().nth(1).locator(':focus').count()).toBe(1);
  asked[0]?.finish();
  await expect.poll(states).toEqual(['instruction', 'photo']);

  await write('At night', 420, 600);
  await connect(1, { x: 1000, y: 520 });
  await choose('Image');
  await page.keyboard.press('Escape');
  await connect(2, await middleOf(3));
  await bubbles().nth(3).getByRole('button').click();
  await choose('Generate');
  // The first picture stays as it is, and flows into the second.
  await expect.poll(() => asked.length).toBe(2);
  expect(asked[1]).toMatchObject({ prompt: 'At night', references: 1 });
  asked[1]?.finish();
  await expect.poll(states).toEqual(['instruction', 'photo', 'instruction', 'photo']);

  // Deleted by mistake: it is back at once, though nothing is saved yet.
  await bubbles().nth(3).click({ button: 'right' });
  await choose('Delete bubble');
  await page.keyboard.press('Control+z');
  await expect.poll(() => page.getByRole('button', { name: /^Connection to/ }).count()).toBe(3);
  await expect.poll(states).toEqual(['instruction', 'photo', 'instruction', 'photo']);

  // A look at it, and the keyboard is where it was.
  await bubbles().nth(1).click({ button: 'right' });
  await choose('Preview');
  await page.getByRole('button', { name: 'Close' }).waitFor();
  await page.keyboard.press('Escape');
  await expect.poll(() => bubbles().nth(1).locator(':focus').count()).toBe(1);

  // Others are made of it as it is seen, also when it has other settings by now.
  await bubbles().nth(1).getByRole('button').click();
  await choose('Settings');
  await page.getByText('High', { exact: true }).click();
  await page.keyboard.press('Escape');
  await bubbles().nth(3).getByRole('button').click();
  await choose('Generate');
  await expect.poll(() => asked.length).toBe(3);
  expect(asked[2]).toMatchObject({ prompt: 'At night', references: 1 });
  asked[2]?.finish();
  await expect.poll(states).toEqual(['instruction', 'photo', 'instruction', 'photo']);

  const places = await Promise.all([0, 1, 2, 3].map(middleOf));
  await page.reload();
  await expect.poll(states).toEqual(['instruction', 'photo', 'instruction', 'photo']);
  await page.locator('.create-stage:focus').waitFor();
  expect(await Promise.all([0, 1, 2, 3].map(middleOf))).toEqual(places);
  const connections = page.getByRole('button', { name: /^Connection to/ });
  expect(await connections.count()).toBe(3);

  await choose('New session');
  await page.getByText('Right-click anywhere').waitFor();
  expect([await bubbles().count(), await connections.count()]).toEqual([0, 0]);
});

test('finished pictures on the way stay, and the chosen version of one is its picture', async () => {
  const make = async (at: number, ...prompts: string[]) => {
    asked = [];
    await bubbles().nth(at).getByRole('button').click();
    await choose('Generate');
    for (const turn of prompts.keys()) {
      await expect.poll(() => asked.map((each) => each.prompt)).toEqual(prompts.slice(0, turn + 1));
      asked[turn]?.finish();
    }
    await expect.poll(states).not.toContain('running');
    await page.locator('.create-stage[aria-busy="false"]').waitFor();
  };
  await write('Fox', 420, 200);
  await connect(0, { x: 420, y: 560 });
  await choose('Image');
  await page.keyboard.press('Escape');
  await make(1, 'Fox');
  for (const [name, x, at] of [
    ['Owl', 700, 2],
    ['Hen', 980, 4],
  ] as const) {
    await write(name, x, 200);
    await connect(at - 1, { x, y: 560 });
    await choose('Image');
    await page.keyboard.press('Escape');
    await connect(at, await middleOf(at + 1));
    await make(at + 1, name);
  }
  await make(1, 'Fox');
  await make(5, 'Hen');

  await bubbles().nth(1).click({ button: 'right' });
  await choose('Preview');
  await choose('Version 1');
  await page.keyboard.press('Escape');
  await expect.poll(async () => (await sessionOf()).graph.nodes[1].key).toBe((await sessionOf()).runs[0].key);
  await page.reload();
  await make(5, 'Hen');
  await make(3, 'Owl');
  const { graph, runs } = await sessionOf();
  expect(graph.nodes[3].refs).toEqual([runs[0].result]);

  const { x, y } = await middleOf(0);
  await page.mouse.click(x, y);
  await page.keyboard.type(' cub');
  await page.keyboard.press('Escape');
  await make(5, 'Hen');
  await make(3, 'Owl');
});

test('the last thing that was done is taken back first, also after a look at another product', async () => {
  await write('Fox', 420, 200);
  await write('Owl', 700, 200);
  const { x, y } = await middleOf(0);
  await bubbles().nth(1).click({ button: 'right' });
  await choose('Delete bubble');
  await expect.poll(states).toEqual(['instruction']);
  await drag({ x, y }, { x, y: y + 200 });
  await lookElsewhere();
  await page.locator('.create-stage:focus').waitFor();
  await page.keyboard.press('Control+z');
  await expect.poll(() => middleOf(0)).toEqual({ x, y });
  expect(await states()).toEqual(['instruction']);
  await page.keyboard.press('Control+z');
  await expect.poll(states).toEqual(['instruction', 'instruction']);
});

test('a new bubble is connected and moved before it is anything', async () => {
  await page.mouse.click(420, 200, { button: 'right' });
  await connect(0, { x: 700, y: 300 });
  await choose('Image');
  await page.keyboard.press('Escape');
  await choose('Choose action');
  await choose('Instruction');
  await page.locator('textarea:focus').fill('A harbour');
  await page.keyboard.press('Escape');
  await page.mouse.click(640, 560, { button: 'right' });
  await page.getByRole('button', { name: 'Instruction', exact: true }).hover();
  // Just outside, where the rim comes to meet the pointer.
  await drag({ x: 720, y: 560 }, await middleOf(1));
  await drag(await middleOf(2), { x: 420, y: 560 });
  await connect(0, { x: 420, y: 500 });
  await expect.poll(() => middleOf(2)).toEqual({ x: 420, y: 560 });
  await choose('Instruction');
  await page.locator('textarea:focus').fill('At night');
  await page.keyboard.press('Escape');
  await bubbles().nth(1).getByRole('button').click();
  await choose('Generate');
  await expect.poll(() => asked).toMatchObject([{ prompt: expect.stringMatching(/A harbour\s+At night/) }]);
  asked[0]?.finish();
});

test('a bubble lies where a finger left it, though another finger touched the next one', async () => {
  await write('A harbour', 420, 300);
  await write('Boats', 820, 300);
  const [first, second] = [await middleOf(0), await middleOf(1)];
  const placed = (await sessionOf()).graph.nodes[0].x;
  const fingers = await page.context().newCDPSession(page);
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...points: { x: number; y: number }[]) =>
    fingers.send('Input.dispatchTouchEvent', { type, touchPoints: points.map((point, id) => ({ ...point, id })) });
  const moved = { x: first.x + 60, y: first.y };
  await touch('touchStart', first);
  await touch('touchMove', moved);
  await touch('touchStart', moved, second);
  await touch('touchMove', moved, { x: second.x, y: second.y + 90 });
  await touch('touchEnd');
  await expect.poll(async () => (await sessionOf()).graph.nodes[0].x).toBe(placed + 60);
});

test('by keyboard alone bubbles come to lie side by side, and nobody waits for the service to write in them', async () => {
  await page.locator('.create-stage').focus();
  let answer = () => {};
  const answered = new Promise<void>((resolve) => (answer = resolve));
  const refuse = async (route: Route) => {
    await answered;
    await route.fulfill({ status: 503 });
  };
  await page.route('**/api/chat/create', refuse, { times: 1 });
  await page.keyboard.press('Shift+F10');
  await page.locator('.create-orbit-choice:focus').press('Enter');
  await page.locator('textarea:focus').waitFor();
  await page.keyboard.type('A harbour');
  answer();
  // The bubble can't be stored yet, but the words wait in it for the next try.
  await page.locator('.create-orbit-choice:focus').press('Enter');
  await expect.poll(async () => (await sessionOf()).graph?.nodes[0].prompt).toBe('A harbour');
  await page.keyboard.press('Escape');

  await page.keyboard.press('Shift+F10');
  // Whoever types at once means an instruction.
  await page.locator('.create-orbit-choice:focus').waitFor();
  await page.keyboard.type('At night');
  await expect.poll(() => page.locator('textarea:focus').inputValue()).toBe('At night');
  await page.keyboard.press('Escape');
  const [first, second] = await Promise.all([0, 1].map((at) => bubbles().nth(at).boundingBox()));
  expect(second?.x).toBeGreaterThan((first?.x ?? 0) + (first?.width ?? 0));

  const name = page.getByRole('textbox', { name: 'Session name' });
  const rename = async (text: string, end: string) => {
    await name.fill(text);
    await name.press(end);
    await page.locator('.create-stage:focus').waitFor();
    return await name.inputValue();
  };
  expect([await rename('Boats', 'Enter'), await rename('Ships', 'Escape')]).toEqual(['Boats', 'Boats']);
  await name.fill('Ships');
  await lookElsewhere();
  await expect.poll(() => name.inputValue()).toBe('Ships');
});

test('by keyboard alone one comes back to the very word, and makes a picture of it', async () => {
  await page.locator('.create-stage').focus();
  await page.keyboard.press('Shift+F10');
  await page.locator('.create-orbit-choice:focus').waitFor();
  await page.keyboard.type('A harbour');
  const text = page.locator('textarea:focus');
  await expect.poll(() => text.inputValue()).toBe('A harbour');
  for (let letter = 0; letter < 'harbour'.length; letter += 1) await page.keyboard.press('ArrowLeft');
  // On the way out one comes past the name, and past nothing else once the canvas is stored.
  await page.getByRole('button', { name: 'Temporary canvas' }).waitFor({ state: 'detached' });
  await page.keyboard.press('Shift+Tab');
  await page.keyboard.press('Shift+Tab');
  await page.locator('.create-session-name:focus').waitFor();
  await lookElsewhere();
  await text.waitFor();
  await page.keyboard.type('blue ');
  await page.keyboard.press('Escape');

  await page.keyboard.press('Shift+F10');
  await page.locator('[data-option=image]').press('Enter');
  await page.locator('[data-option=settings]').press('Enter');
  await page.locator('.create-inspector:focus').waitFor();
  for (const key of ['Tab', 'Tab', 'Tab', 'ArrowRight', 'ArrowRight']) await page.keyboard.press(key, { delay: 100 });
  expect(await page.getByRole('radio', { name: '2:1' }).isChecked()).toBe(true);
  await page.keyboard.press('Escape');
  await page.locator('.create-node-label:focus').press('Enter');
  await page.locator('[data-option=generate]:focus').press('Enter');
  await expect.poll(() => asked).toMatchObject([{ prompt: 'A blue harbour' }]);
  asked[0]?.finish();
  await expect.poll(states).toEqual(['instruction', 'photo']);
});

test('what was begun goes on while one looks at another product, but not without the window', async () => {
  await write('A harbour', 420, 200);
  await connect(0, { x: 700, y: 200 });
  await choose('Image');
  await page.keyboard.press('Escape');
  /** Another picture, out of the last one and the same words. */
  const add = async (at: number, x: number, y: number) => {
    await connect(at - 1, { x, y });
    await page.getByRole('group', { name: 'Creation actions' }).getByRole('button', { name: 'Image' }).click();
    await page.keyboard.press('Escape');
    await connect(0, await middleOf(at));
  };
  const generate = async (at: number) => {
    await bubbles().nth(at).getByRole('button').click();
    await choose('Generate');
  };
  await add(2, 1000, 400);
  await generate(2);
  await lookElsewhere(async () => {
    await expect.poll(() => asked.length).toBe(1);
    asked[0]?.finish();
    await expect.poll(() => asked.length).toBe(2);
  });
  await expect.poll(states).toEqual(['instruction', 'photo', 'running']);
  asked[1]?.finish();
  await expect.poll(states).toEqual(['instruction', 'photo', 'photo']);

  await add(3, 760, 620);
  await add(4, 420, 620);
  await generate(4);
  await expect.poll(() => asked.length).toBe(3);
  await page.reload();
  asked[2]?.finish();
  await page.getByText('Not everything was made').waitFor();
});

test('a picture on its way to a bubble arrives there, also after a look at another product', async () => {
  await page.mouse.click(700, 400, { button: 'right' });
  await choose('Image');
  let arrive = () => {};
  const isThere = new Promise<void>((resolve) => (arrive = resolve));
  await page.route('**/api/chat/images', async (route) => {
    await isThere;
    await route.continue();
  });
  const chooser = page.waitForEvent('filechooser');
  await choose('Attach');
  const content = await sharp({ create: { width: 60, height: 40, channels: 3, background: 'teal' } })
    .png()
    .toBuffer();
  await (await chooser).setFiles({ name: 'harbour.png', mimeType: 'image/png', buffer: content });
  await page.getByText('Attaching images…').waitFor();
  await page.evaluate(() => history.pushState(null, '', '/chat'));
  await bubbles().first().waitFor({ state: 'detached' });
  await page.evaluate(() => history.back());
  await page.getByText('Attaching images…').waitFor();
  arrive();
  await expect.poll(states).toEqual(['photo']);
});

test('while a picture is made one goes on in a new session, where another can be begun and stopped', async () => {
  await beginPicture();
  const first = page.url();
  await choose('New session');
  await page.getByText('Right-click anywhere').waitFor();
  await beginPicture('A lighthouse');
  await bubbles().nth(1).getByRole('button').click();
  await choose('Stop');
  await page.getByText('Stopped').waitFor();
  await page.getByRole('textbox', { name: 'Session name' }).fill('Lights');
  await page.keyboard.press('Enter');
  const rows = page.locator('.history-past .row');
  await expect.poll(() => rows.first().textContent()).toBe('Lights');
  const second = page.url();
  await rows.nth(1).click();
  await expect.poll(() => page.url()).toBe(first);
  await expect.poll(states).toEqual(['instruction', 'running']);

  // The list still has it. Whoever walks there by keyboard goes on walking.
  await rows.first().focus();
  await page.keyboard.press('Enter');
  await expect.poll(() => page.url()).toBe(second);
  await expect.poll(() => rows.first().evaluate((row) => row.matches(':focus'))).toBe(true);
  await lookElsewhere();
  await expect.poll(states).toEqual(['instruction', 'draft']);
  expect(page.url()).toBe(second);

  await choose('New session');
  await choose('Temporary canvas');
  await write('Just a try', 420, 200);
  await page.getByRole('button', { name: 'Save canvas' }).waitFor();
  await rows.nth(1).click();
  await choose('Discard and switch');
  await expect.poll(states).toEqual(['instruction', 'running']);
  asked[0]?.finish();
  await expect.poll(states).toEqual(['instruction', 'photo']);

  // Nothing is made any more, and the keys of the canvas work at once there, too.
  await rows.filter({ hasText: 'Lights' }).click();
  await page.getByText('Stopped').waitFor();
  await page.keyboard.press('Control+z');
  await page.getByText('Stopped').waitFor({ state: 'detached' });
});

test('a connection is drawn out where another one leaves the bubble, and ends at the one that comes to meet it', async () => {
  const add = async (x: number, y: number) => {
    await page.mouse.click(x, y, { button: 'right' });
    await page.locator('[data-option=image]').click();
    await page.keyboard.press('Escape');
  };
  await add(420, 300);
  await add(700, 300);
  await add(700, 600);
  await connect(0, await middleOf(1));
  const [source, target] = [await middleOf(0), await middleOf(2)];
  await drag({ x: source.x + 80, y: source.y }, { x: target.x - 100, y: target.y });
  const graph = async (): Promise<CreateGraph> => (await sessionOf()).graph;
  const [first, second, third] = (await graph()).nodes.map(({ id }) => id);
  await expect
    .poll(async () => (await graph()).edges)
    .toEqual([
      { from: first, to: second },
      { from: first, to: third },
    ]);
});

test('a new picture is taken back by keys and comes back, but not while it is being made', async () => {
  await beginPicture();
  await page.keyboard.press('Control+z');
  await expect.poll(states).toEqual(['instruction', 'running']);
  asked[0]?.finish();
  await expect.poll(states).toEqual(['instruction', 'photo']);
  for (const [keys, state] of [
    ['Control+z', 'draft'],
    ['Control+Shift+z', 'photo'],
    ['Control+z', 'draft'],
    ['Control+y', 'photo'],
  ] as const) {
    await page.keyboard.press(keys);
    await expect.poll(states).toEqual(['instruction', state]);
  }

  await page.mouse.click(700, 600, { button: 'right' });
  await page.locator('.create-orbit-choice:focus').press('Control+z');
  await expect.poll(states).toEqual(['instruction', 'photo']);
  await page.mouse.click(700, 600, { button: 'right' });
  await page.locator('.create-orbit-choice:focus').press('Escape');
  // What was only begun doesn't take the keyboard along.
  await page.locator('.create-stage:focus').waitFor();
  for (const [keys, left] of [
    ['Control+z', []],
    ['Control+y', ['instruction', 'photo']],
  ] as const) {
    // The picture, its bubble, the words, theirs.
    for (let step = 0; step < 4; step += 1) await page.keyboard.press(keys);
    await expect.poll(states).toEqual(left);
  }
});

test('while a picture is made its words can be changed and the rest can’t, also after a look at another product', async () => {
  await beginPicture();
  const { x, y } = await middleOf(0);
  await page.mouse.click(x, y);
  await page.keyboard.type(' at dawn');
  await page.keyboard.press('Escape');
  await expect.poll(async () => (await sessionOf()).graph.nodes[0].prompt).toBe('A harbour at dawn');

  const canDelete = async () => {
    await page.mouse.click(x, y, { button: 'right' });
    const isOffered = await page.getByRole('button', { name: 'Delete bubble' }).isEnabled();
    await page.keyboard.press('Escape');
    return isOffered;
  };
  expect(await canDelete()).toBe(false);
  await lookElsewhere();
  await expect.poll(states).toEqual(['instruction', 'running']);
  expect(await canDelete()).toBe(false);
  asked[0]?.finish();
  await expect.poll(states).toEqual(['instruction', 'photo']);
  expect(await canDelete()).toBe(true);
});

test('the old picture gives way to the mist, and that to the new picture, with nothing in between', async () => {
  await beginPicture();
  asked[0]?.finish();
  await expect.poll(states).toEqual(['instruction', 'photo']);

  const picture = bubbles().nth(1);
  const seen = await picture.evaluateHandle((bubble) => {
    const all: (string | undefined)[] = [];
    new MutationObserver(() => all.push(bubble.dataset.state)).observe(bubble, { attributeFilter: ['data-state'] });
    return all;
  });
  let send = () => {};
  const sent = new Promise<void>((resolve) => (send = resolve));
  await page.route('**/api/chat/files/**', async (route) => {
    await sent;
    await route.continue();
  });
  // From the press on, also while what was written is still being saved.
  let save = () => {};
  const saved = new Promise<void>((resolve) => (save = resolve));
  await page.route('**/api/chat/create/*', async (route) => {
    await saved;
    await route.continue();
  });
  const { x, y } = await middleOf(0);
  await page.mouse.click(x, y);
  await page.keyboard.type('Later: ');
  await picture.getByRole('button').click();
  await choose('Generate');
  await page.locator('.create-stage[aria-busy="true"]').waitFor();
  expect(asked.length).toBe(1);
  await page.unroute('**/api/chat/create/*');
  save();
  await expect.poll(() => asked.length).toBe(2);
  asked[1]?.finish();
  await expect.poll(states).toEqual(['instruction', 'photo']);
  expect(await seen.jsonValue()).toEqual(['running', 'photo']);
  const mist = page.getByRole('status', { name: 'Creating image' });
  expect(await mist.count()).toBe(1);
  send();
  await expect.poll(() => mist.count()).toBe(0);
  await picture.locator('.create-photo-preview canvas[style]').waitFor();
});

test('an instruction is changed by who writes in it alone, and deleted by its ring', async () => {
  await write('A harbour', 420, 200);
  await write('At night', 420, 520);
  const texts = () =>
    page.getByLabel('Instruction text').evaluateAll((all: HTMLTextAreaElement[]) => all.map((text) => text.value));
  const { x, y } = await middleOf(1);
  await page.mouse.click(x, y);
  await page.keyboard.type(' later');
  await page.keyboard.press('Escape');
  for (const [keys, text] of [
    ['Control+z', 'At night'],
    ['Control+Shift+z', 'At night later'],
  ] as const) {
    await page.keyboard.press(keys);
    await expect.poll(texts).toEqual(['A harbour', text]);
  }

  // A double click selects the word below the pointer, whatever was selected before.
  const selectAt = async (left: number) => {
    await page.mouse.dblclick(x + left, y - 58);
    const selected = await page.evaluate(() => getSelection()?.toString());
    await page.keyboard.press('Escape');
    return selected;
  };
  expect([await selectAt(-52), await selectAt(-25)]).toEqual(['At', 'night']);

  const ring = page.getByRole('group', { name: 'Creation actions' });
  await page.mouse.click(x, y, { button: 'right' });
  await ring.waitFor();
  await page.keyboard.press('Escape');
  await ring.waitFor({ state: 'detached' });
  await page.mouse.click(x, y, { button: 'right' });
  await choose('Delete bubble');
  await expect.poll(states).toEqual(['instruction']);

  const first = await middleOf(0);
  await page.mouse.click(first.x, first.y);
  await page.keyboard.press('Shift+F10');
  await choose('Delete bubble');
  await expect.poll(states).toEqual([]);

  // A long one has all of its lines in sight while it is written.
  await write('All about the harbour. '.repeat(40), 420, 300);
  for (let press = 0; press < 2; press += 1) await page.keyboard.press('+');
  const text = page.getByLabel('Instruction text');
  await text.focus();
  const stage = await page.locator('.create-stage').boundingBox();
  await expect.poll(async () => (await text.boundingBox())?.width).toBeGreaterThan(400);
  await expect.poll(async () => (await text.boundingBox())?.x).toBeGreaterThan(stage?.x ?? 0);
});

test('a lost answer, a service that is away and a failed run cost nobody their work', async () => {
  await write('A harbour', 420, 200);
  await connect(0, { x: 700, y: 300 });
  await choose('Image');
  await page.keyboard.press('Escape');
  await expect.poll(async () => (await sessionOf()).graph?.nodes[1]?.kind).toBe('image');

  const { x, y } = await middleOf(0);
  const placed = (await sessionOf()).graph.nodes[0].x;
  const drag = async (right: number) => {
    await page.mouse.move(x, y);
    await page.mouse.down();
    await page.mouse.move(x + right, y, { steps: 3 });
    await page.mouse.up();
  };
  // Stored, though nobody says so: it stays where it is.
  service.loseAnswer('PATCH /api/chat/create');
  await drag(60);
  await expect.poll(async () => (await sessionOf()).graph.nodes[0].x).toBe(placed + 60);
  expect((await middleOf(0)).x).toBeCloseTo(x + 60, 0);

  await service.goAway();
  await page.mouse.click(x + 60, y);
  await page.locator('textarea:focus').fill('A harbour at dawn');
  await page.keyboard.press('Escape');
  await page.getByRole('alert').waitFor();
  await page.reload();
  const alert = await page.getByRole('alert').elementHandle();
  // It asks again, and nothing on screen blinks.
  await page.waitForResponse((answer) => answer.url().endsWith('/api/chat/create'));
  expect(await alert?.evaluate((element) => element.isConnected)).toBe(true);
  await service.comeBack();
  // What was written is still there, and reaches the service now.
  await expect.poll(async () => (await sessionOf()).graph.nodes[0].prompt).toBe('A harbour at dawn');

  const chooser = page.waitForEvent('filechooser');
  await bubbles().nth(1).getByRole('button').click();
  await choose('Attach');
  await (await chooser).setFiles({ name: 'notes.png', mimeType: 'image/png', buffer: Buffer.from('Only words') });
  await page.getByText('Use static JPEG, PNG or WebP images.').waitFor();

  service.refuse('POST /api/chat/create', 503, { error: 'Too busy.' });
  const generate = async () => {
    await bubbles().nth(1).getByRole('button').click();
    await choose('Generate');
  };
  await generate();
  await page.getByText('Too busy.').waitFor();
  expect(await states()).toEqual(['instruction', 'draft']);
  await generate();
  await expect.poll(() => asked.length).toBe(1);
  asked[0]?.finish('The prompt was refused.');
  await page.locator('.create-node-state').waitFor();
  await generate();
  await expect.poll(() => asked.length).toBe(2);
  asked[1]?.finish();
  await expect.poll(states).toEqual(['instruction', 'photo']);

  // What can't be made anew is still there.
  await generate();
  await expect.poll(() => asked.length).toBe(3);
  asked[2]?.finish('The prompt was refused.');
  await page.locator('.create-node-state').waitFor();
  expect(await states()).toEqual(['instruction', 'photo']);

  // The keyboard stays at a bubble, whatever becomes of it.
  await connect(0, { x: 700, y: 600 });
  await choose('Image');
  const focused = () => bubbles().nth(2).locator('button:focus').getAttribute('aria-label');
  const next = page.waitForEvent('filechooser');
  await choose('Attach');
  const content = await sharp({ create: { width: 60, height: 40, channels: 3, background: 'teal' } })
    .png()
    .toBuffer();
  await (await next).setFiles({ name: 'harbour.png', mimeType: 'image/png', buffer: content });
  await expect.poll(focused).toBe('Image actions');
});

test('a temporary canvas asks before it is left, and stays when it is saved', async () => {
  await choose('Temporary canvas');
  await write('Just a try', 500, 300);
  await page.getByRole('button', { name: 'Save canvas' }).waitFor();
  await choose('New session');
  await page.getByRole('dialog', { name: 'Leave temporary canvas?' }).waitFor();
  await choose('Keep editing');
  expect(await states()).toEqual(['instruction']);

  // Another product, and back: it is found again.
  await lookElsewhere();
  await expect.poll(states).toEqual(['instruction']);
  await choose('Save canvas');
  await page.getByRole('textbox', { name: 'Session name' }).fill('A try');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'A try' }).waitFor();
  expect(await sessionOf()).toMatchObject({ title: 'A try', temporary: false });
});
