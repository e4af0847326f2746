import { settled } from '@varnok/shell/testing/show';
import { bridge } from '@varnok/shell/testing/stub-bridge';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { TextFileEditor } from './text-editor';

let disk: { text: string; modified: number };
let root: Root;
const writeText = vi.fn(bridge.files.writeText);
const onUnsaved = vi.fn();

beforeEach(() => {
  writeText.mockReset();
  writeText.mockImplementation(async (_path, text) => {
    disk = { text, modified: disk.modified + 1 };
    return disk.modified;
  });
  onUnsaved.mockReset();
  Object.assign(bridge.files, { writeText, readText: async () => disk, info: async () => ({ kind: 'text', ...disk }) });
  root = createRoot(document.body.appendChild(document.createElement('div')));
});
afterEach(async () => {
  await settled(() => root.unmount());
  document.body.replaceChildren();
});

const editor = page.getByRole('textbox', { name: 'menu.py' });

/** What was left in a file stays with it, so each test has its own. */
async function openFile(text: string, name = 'menu.py') {
  disk = { text, modified: 1 };
  const file = `/${crypto.randomUUID()}/${name}`;
  const open = async () => {
    const told = { onUnsaved, onDiscarded: vi.fn() };
    await settled(() => root.render(<TextFileEditor file={file} name={name} active {...told} />));
    await expect.element(page.getByRole('textbox', { name })).toHaveFocus();
  };
  await open();
  return { open, lookElsewhere: () => settled(() => root.render(null)) };
}

/** Right before the editor saves. */
const othersWrite = (text: string) =>
  writeText.mockImplementationOnce(async () => {
    disk = { text, modified: 9 };
    return 'changed';
  });

test('Enter and Tab leave the words as they are typed, until a suggestion is chosen', async () => {
  await openFile('');
  // Suggestions come with the language, which is loaded beside the text.
  await expect.element(editor).toHaveAttribute('data-language', 'python');
  const offered = async () => {
    await expect.element(page.getByRole('listbox', { name: 'Completions' })).toBeVisible();
    // Right after it has come up, keys are still meant for the text.
    await new Promise((resolve) => setTimeout(resolve, 300));
  };
  await userEvent.keyboard('import re');
  await offered();
  await userEvent.keyboard('{Enter}pri');
  await offered();
  await userEvent.keyboard('{Tab}{Enter}{Home}pri');
  await offered();
  await userEvent.keyboard('{ArrowDown}');
  await expect.element(page.getByRole('option', { selected: true })).toBeVisible();
  await userEvent.keyboard('{Tab}');
  await expect.poll(() => disk.text).toMatch(/^import re\n +pri\n *pri[a-z]+ *$/);
});

test('whoever comes by Tab passes through, and indents only once they work in the text', async () => {
  const button = document.createElement('button');
  document.body.prepend(button);
  await openFile('one\n');
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  await expect.element(editor).toHaveFocus();
  button.focus();
  await userEvent.keyboard('{Tab}');
  await expect.element(editor).toHaveFocus();
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  expect(document.activeElement).toBe(button);
  await userEvent.keyboard('{Tab}{Tab}');
  await expect.element(editor).not.toHaveFocus();
  button.focus();
  await userEvent.keyboard('{Tab}{ArrowRight}{Tab}');
  await expect.poll(() => disk.text).toMatch(/^ +one\n$/);
});

test('undo outlasts a look elsewhere, and leaves alone what others wrote meanwhile', async () => {
  const { open, lookElsewhere } = await openFile('one\ntwo\n');
  await userEvent.keyboard('my ');
  await lookElsewhere();
  await expect.poll(() => disk.text).toBe('my one\ntwo\n');
  disk = { text: 'my one\ntwo\nthree\n', modified: 9 };
  await open();
  await userEvent.keyboard('{Control>}z{/Control}');
  await expect.poll(() => disk.text).toBe('one\ntwo\nthree\n');
  await userEvent.keyboard('{Control>}{Shift>}z{/Shift}{/Control}');
  await expect.poll(() => disk.text).toBe('my one\ntwo\nthree\n');
});

test('a word that others correct beside the user’s own comes in at once, and goes when the user takes back all around it', async () => {
  await openFile('They wait by the sea.\n', 'story.md');
  await userEvent.keyboard('{End} Rook looks at the sea.');
  othersWrite('All wait by the sea.\n');
  await expect.poll(() => disk.text).toBe('All wait by the sea. Rook looks at the sea.\n');
  othersWrite('All wait by the sea. Thorne looks at the sea.\n');
  await userEvent.keyboard(' ');
  await expect.poll(() => disk.text).toBe('All wait by the sea. Thorne looks at the sea. \n');
  await userEvent.keyboard('{Control>}zz{/Control}');
  await expect.poll(() => disk.text).toBe('All wait by the sea.\n');
  await userEvent.keyboard('{Control>}y{/Control}');
  await expect.poll(() => disk.text.trimEnd()).toBe('All wait by the sea. Thorne looks at the sea.');
});

test('undo and redo go on past a sentence in which others have corrected a word', async () => {
  await openFile('', 'story.md');
  const steps = ['They wait.', 'They wait. Rook looks at the sea.'];
  for (const [at, text] of steps.entries()) {
    await userEvent.keyboard(text.slice(steps[at - 1]?.length));
    await expect.poll(() => disk.text).toBe(text);
  }
  othersWrite('They wait. Thorne looks at the sea.');
  await userEvent.keyboard('!');
  await expect.poll(() => disk.text).toBe('They wait. Thorne looks at the sea.!');
  await userEvent.keyboard('{Control>}zzz{/Control}');
  await expect.poll(() => disk.text).toBe('');
  await userEvent.keyboard('{Control>}yyy{/Control}');
  await expect.poll(() => disk.text).toBe('They wait. Thorne looks at the sea.!');
});

test('who stands at the beginning of a line goes on there when others put lines before it', async () => {
  let othersWrote = () => {};
  const watch = vi.spyOn(bridge.files, 'watch').mockImplementation((_path, changed) => {
    othersWrote = changed;
    return () => {};
  });
  const { open, lookElsewhere } = await openFile('one\ntwo\n');
  watch.mockRestore();
  await userEvent.keyboard('{ArrowDown}');
  disk = { text: 'one\nnew\ntwo\n', modified: 9 };
  othersWrote();
  await expect.element(editor).toHaveTextContent('onenewtwo');
  await userEvent.keyboard('my ');
  await expect.poll(() => disk.text).toBe('one\nnew\nmy two\n');
  await userEvent.keyboard('{Home}');
  await lookElsewhere();
  disk = { text: 'one\nnew\nnext\nmy two\n', modified: 19 };
  await open();
  await userEvent.keyboard('all ');
  await expect.poll(() => disk.text).toBe('one\nnew\nnext\nall my two\n');
});

test('what a write-protected file refuses is kept, and the keyboard stays in the text', async () => {
  const { open, lookElsewhere } = await openFile('one\n');
  writeText.mockRejectedValue(new Error('This file is write-protected'));
  await userEvent.keyboard('more than ');
  await expect.element(page.getByRole('alert')).toHaveTextContent('Your text is kept here until it can be saved.');
  await userEvent.click(page.getByRole('button', { name: 'Try again' }));
  await userEvent.keyboard('just ');
  await lookElsewhere();
  await expect.poll(() => onUnsaved.mock.calls).toEqual([['menu.py']]);
  await open();
  await expect.element(editor).toHaveTextContent('more than just one');
});

test('whoever is asked about a deleted file goes on in its text when it comes back', async () => {
  let look: () => void = () => undefined;
  bridge.files.watch = (_file, changed) => {
    look = changed;
    return () => undefined;
  };
  await openFile('one');
  const become = (info: () => Promise<unknown>) => {
    Object.assign(bridge.files, { info });
    look();
  };
  const missing = () => Promise.reject(new Error('ENOENT: no such file or directory'));
  become(missing);
  await userEvent.click(page.getByRole('button', { name: 'Discard' }));
  await expect.element(page.getByRole('dialog')).toBeVisible();
  become(async () => ({ kind: 'text', ...disk }));
  await expect.element(editor).toHaveFocus();
  become(missing);
  await expect.element(page.getByRole('alert')).toBeVisible();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});

test('an alert goes with the words that could not be saved', async () => {
  await openFile('one\n');
  writeText.mockRejectedValueOnce(new Error('“→” doesn’t exist in its encoding'));
  await userEvent.keyboard('→');
  await expect.element(page.getByRole('alert')).toBeVisible();
  await userEvent.keyboard('{Backspace}');
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
});

test('a deleted file is still told of when words that could not be saved are taken back', async () => {
  await openFile('one\n');
  const missing = new Error('ENOENT: no such file or directory');
  Object.assign(bridge.files, { info: () => Promise.reject(missing) });
  writeText.mockResolvedValueOnce('changed').mockRejectedValueOnce(new Error('This file is write-protected'));
  await userEvent.keyboard('a');
  await userEvent.click(page.getByRole('button', { name: 'Save it again' }));
  await expect.element(page.getByRole('button', { name: 'Try again' })).toBeVisible();
  await userEvent.keyboard('{Backspace}');
  await expect.element(page.getByText('This file was deleted.')).toBeVisible();
});

test('whoever types without a pause is saved all the same', async () => {
  await openFile('');
  for (const end = Date.now() + 4000; disk.text === '' && Date.now() < end; ) {
    await userEvent.keyboard('a');
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
  expect(disk.text).toMatch(/^a+$/);
});

test.each([
  ['letter.txt', 'word '.repeat(200), true],
  ['page.html', `<img src="data:image/png;base64,${'iVBO'.repeat(9000)}">\n${'word '.repeat(200)}`, true],
  // Its only line would take a second with every key.
  ['small.html', '<p>word</p>'.repeat(1000), false],
  ['menu.py', 'word '.repeat(200), false],
])('the lines of prose are wrapped: %s', async (name, text, isWrapped) => {
  await openFile(text, name);
  const line = page.getByRole('textbox', { name }).element();
  expect(line.clientHeight > 100).toBe(isWrapped);
});

test('kept words join what others have written meanwhile', async () => {
  const { open, lookElsewhere } = await openFile('one\ntwo\nthree\n');
  writeText.mockRejectedValueOnce(new Error('This file is write-protected'));
  await userEvent.keyboard('my ');
  await lookElsewhere();
  disk = { text: 'one\ntwo\nTHREE\n', modified: 9 };
  await open();
  await expect.poll(() => disk.text).toBe('my one\ntwo\nTHREE\n');
});

test('words that a growing log leaves no time to save are there when it is opened again', async () => {
  const { open, lookElsewhere } = await openFile('one\n');
  writeText.mockImplementation(async () => {
    disk = { text: `${disk.text}more\n`, modified: disk.modified + 1 };
    return 'changed';
  });
  await userEvent.keyboard('my ');
  await lookElsewhere();
  await expect.poll(() => onUnsaved.mock.calls).toEqual([['menu.py']]);
  await open();
  await expect.element(editor).toHaveTextContent('my one');
});

test('Enter that chooses a word of an input method replaces nothing yet', async () => {
  await openFile('soup');
  await userEvent.keyboard('{Control>}f{/Control}');
  await page.getByRole('textbox', { name: 'Find' }).fill('soup');
  await userEvent.keyboard('{Enter}');
  await userEvent.click(page.getByRole('textbox', { name: 'Replace' }));
  await cdp().send('Input.imeSetComposition', { text: 'しる', selectionStart: 2, selectionEnd: 2 });
  await userEvent.keyboard('{Enter}');
  await expect.element(editor).toHaveTextContent('soup');
  await cdp().send('Input.insertText', { text: '汁' });
  await userEvent.keyboard('{Enter}');
  await expect.element(editor).toHaveTextContent('汁');
});

test('whoever is back before their words are saved goes on behind them', async () => {
  const { open, lookElsewhere } = await openFile('one\n');
  writeText.mockImplementationOnce(async (_path, text) => {
    await new Promise((resolve) => setTimeout(resolve, 1000));
    disk = { text, modified: 9 };
    return 9;
  });
  await userEvent.keyboard('my ');
  await lookElsewhere();
  await open();
  await userEvent.keyboard('own ');
  await expect.poll(() => disk.text).toBe('my own one\n');
});

test('a search without results says so, also when they come or go by typing', async () => {
  await openFile('soup');
  await userEvent.keyboard('{Control>}f{/Control}');
  const find = page.getByRole('textbox', { name: 'Find' });
  await find.fill('salad');
  await expect.element(page.getByText('No results')).toBeVisible();
  await userEvent.click(editor);
  await userEvent.keyboard(' and salad');
  await expect.element(page.getByText('No results')).not.toBeInTheDocument();
});

test('a search finds signs as they stand there', async () => {
  await openFile(String.raw`lines.split('\n')`);
  await userEvent.keyboard('{Control>}f{/Control}');
  await page.getByRole('textbox', { name: 'Find' }).fill(String.raw`'\n'`);
  await page.getByRole('textbox', { name: 'Replace' }).fill(String.raw`'\t'`);
  await page.getByRole('button', { name: 'All' }).click();
  await expect.poll(() => disk.text, { timeout: 5000 }).toBe(String.raw`lines.split('\t')`);
});

test.each([
  ['menu.py', '"""Adds."""'],
  ['menu.py', "r'''Adds.\n'''"],
  ['menu.py', 'f("a", \'b\')'],
  ['menu.py', 'f("\'", \'"\')'],
  ['menu.py', '""""One" of "two"."""'],
  ['Menu.java', "char c = '\"';"],
  ['menu.sh', "tr -d '\"'"],
  ['menu.yaml', 'a: "\'"'],
  ['page.html', '<p class="a">Write <br> to us.</p>'],
  ['page.xml', '<p>Write <b/> to us.</p>'],
  ['page.tsx', '(<p>Write <><b /></> to us.</p>)'],
  ['page.vue', '<p>Write to us.</p>'],
  ['page.md', '<p>Write to us.</p>'],
  ['page.liquid', '{% if a %}<p>{{ a }}</p>{% endif %}'],
])('quotes and tags are as many as were typed: %s, %s', async (name, typed) => {
  await openFile('', name);
  await expect.element(page.getByRole('textbox', { name })).toHaveAttribute('data-language');
  await userEvent.keyboard(typed.replaceAll('{', '{{').replaceAll('\n', '{Enter}'));
  await expect.poll(() => disk.text).toBe(typed);
});

test('“Keep mine” takes back only the lines that both sides changed', async () => {
  await openFile('a\nb\nc\nd\ne\n');
  othersWrite('A\nb\nc and more\nd\ne\nf\n');
  await userEvent.keyboard('{ArrowDown}{ArrowDown}my ');
  await userEvent.click(page.getByRole('button', { name: 'Keep mine' }));
  await expect.poll(() => disk.text).toBe('A\nb\nmy c\nd\ne\nf\n');
  await expect.element(editor).toHaveTextContent('Abmy cdef');
});

test('“Load new text” takes back only the words that both sides changed', async () => {
  await openFile('one\ntwo\n');
  othersWrite('ONE\ntwo\n');
  await userEvent.keyboard('my ');
  await expect.element(page.getByRole('button', { name: 'Load new text' })).toBeVisible();
  await userEvent.keyboard('{Control>}{End}{/Control}{Enter}A new paragraph.');
  await userEvent.click(page.getByRole('button', { name: 'Load new text' }));
  await expect.poll(() => disk.text).toBe('ONE\ntwo\n\nA new paragraph.');
  await expect.element(editor).toHaveTextContent('ONEtwoA new paragraph.');
});

test('the window closes once words are saved, or kept until the user has answered', async () => {
  await openFile('one\n');
  const mayClose = () => window.dispatchEvent(new Event('beforeunload', { cancelable: true }));
  othersWrite('theirs\n');
  await userEvent.keyboard('my ');
  expect(mayClose()).toBe(false);
  await expect.element(page.getByRole('button', { name: 'Keep mine' })).toBeVisible();
  expect(mayClose()).toBe(true);
});

test('whoever takes back their words gets those of the others', async () => {
  await openFile('one\n');
  othersWrite('theirs\n');
  await userEvent.keyboard('my ');
  await expect.element(page.getByRole('button', { name: 'Keep mine' })).toBeVisible();
  await userEvent.keyboard('{Control>}z{/Control}');
  await expect.element(editor).toHaveTextContent('theirs');
  await expect.element(page.getByRole('button', { name: 'Keep mine' })).not.toBeInTheDocument();
});
