#!/usr/bin/env node
// Stands in for the Windows helper, in both of its modes. It has a small desktop of its own, kept in the
// file named by HELPER_DESKTOP, which a test changes as a user would, and notes there what was done to it.
import { readFileSync, renameSync, watch, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { createInterface } from 'node:readline';

const file = process.env.HELPER_DESKTOP;
const read = () => JSON.parse(readFileSync(file, 'utf8'));
const change = (edit) => {
  const desktop = read();
  edit(desktop);
  // The test must never find half of it.
  const next = `${file}.${process.pid}`;
  writeFileSync(next, JSON.stringify(desktop));
  renameSync(next, file);
};
const say = (message) => process.stdout.write(`${JSON.stringify(message)}\n`);
const forComputer = process.argv.includes('--computer');
const excluded = Number(process.argv[process.argv.indexOf('--exclude') + 1]);
const image = (window) => window.image ?? read().image;

let selected;
function target() {
  const window = read().windows.find(({ hwnd }) => hwnd === selected);
  if (!window) throw new Error('The window is gone.');
  return window;
}
const inFront = () => read().windows[0];
function status() {
  const window = target();
  const front = inFront();
  const behind = front.hwnd === window.hwnd ? {} : { front: front.app };
  return { foreground: front.hwnd === window.hwnd, frontPid: front.pid, area: window.area, ...behind };
}
function bringForward(desktop, hwnd) {
  const window = desktop.windows.find((open) => open.hwnd === hwnd);
  desktop.windows = [window, ...desktop.windows.filter((open) => open !== window)];
}
/** Controls are numbered from 1; passwords can't be read. */
const controls = ({ fields }) =>
  fields.map(({ name, value, password }, at) => ({ element: at + 1, name, value: password ? '•••' : value }));
function placeOf({ element, x, y }) {
  const { area, fields } = target();
  if (element === undefined) return { x: area.x + x, y: area.y + y };
  if (!fields[element - 1]) throw new Error('There is no such control. Observe the window again.');
  return { x: area.x + 100, y: area.y + 50 + element * 40 };
}

const actions = {
  status,
  front: () => ({ pid: inFront().pid }),
  windows: () =>
    read()
      .windows.filter(({ pid }) => pid !== excluded)
      .map(({ pid, hwnd, app, title, identity }) => ({ pid, hwnd, app, title, identity })),
  select({ hwnd }) {
    selected = hwnd;
  },
  focus() {
    change((desktop) => bringForward(desktop, selected));
    return status();
  },
  observe: ({ screenshot }) => ({
    area: target().area,
    controls: controls(target()),
    ...(screenshot ? { image: image(target()) } : {}),
  }),
  point: (input) => ({ point: placeOf(input), area: target().area }),
  click: (input) => note({ click: input }),
  scroll: (input) => note({ scroll: input }),
  press: (input) => note({ press: input }),
  type({ element, text }) {
    if (target().fields[element - 1]?.password) throw new Error('Password fields are unavailable.');
    change((desktop) => {
      desktop.windows.find(({ hwnd }) => hwnd === selected).fields[element - 1].value = text;
    });
  },
};
const note = (what) => change((desktop) => desktop.done.push(what));

function answerComputer({ id, action, ...input }) {
  const { fault } = read();
  if (fault?.action === action) {
    if (fault.kind === 'die') process.exit(3);
    if (fault.kind === 'silence') return;
    if (fault.kind === 'nonsense') return void process.stdout.write('{"id":\n');
    if (fault.kind === 'answer') return say({ id, result: fault.result });
  }
  try {
    say({ id, result: actions[action](input) ?? null });
  } catch (error) {
    say({ id, error: error.message });
  }
}

function answerAppshots({ type, id, hwnd, shortcut }) {
  const { fault } = read();
  if (type === 'hotkey' && shortcut === 'double-alt') say({ event: 'hotkeyReady' });
  if (fault?.action === type && fault.kind === 'die') process.exit(3);
  if (fault?.action === type && fault.kind === 'silence') return;
  const others = read().windows.filter(({ pid }) => pid !== excluded);
  if (type === 'recent') {
    const [window] = others;
    say({ id, window: { hwnd: window.hwnd, pid: window.pid, app: window.app, icon: image(window) } });
  }
  if (type !== 'capture') return;
  const window = hwnd ? read().windows.find((open) => open.hwnd === hwnd) : inFront();
  if (!window) return say({ id, error: 'The window is gone.' });
  if (window.pid === excluded) return say({ id, error: 'self' });
  const { app, title, area, text = '' } = window;
  say({ id, event: 'shot', window: area });
  say({ id, window: { app, title, ...area }, image: image(window), icon: image(window), text, complete: true });
}

createInterface({ input: process.stdin })
  .on('line', (line) => (forComputer ? answerComputer : answerAppshots)(JSON.parse(line)))
  .on('close', () => process.exit());

if (!forComputer) {
  // Both Alt keys.
  let presses = read().presses;
  // The file itself is another one after each change.
  watch(dirname(file), () => {
    const now = read().presses;
    if (now > presses) say({ event: 'hotkey', hwnd: 0 });
    presses = Math.max(presses, now);
  });
}
