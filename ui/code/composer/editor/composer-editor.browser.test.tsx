/*
 * Runs the editor in a real browser and checks the draft it reports after keys, clicks, an input
 * method, the clipboard and calls of the handle. The show function mounts an editor with a
 * starting draft, puts the caret at its end and keeps the handle. From then on the callbacks write
 * the newest draft and query into variables of the module, which the expectations read, so a test
 * has to call show before anything else.
 */
import '@varnok/shell/testing/set-up';
import { createRef } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import {
  type ComposerSegment,
  type ComposerValue,
  segmentsToValue,
  type TokenBlock,
} from '../../message/composer-value';
import { ComposerEditor } from './composer-editor';
import type { ComposerEditorHandle } from './editor-handle';
import type { ComposerTrigger } from './trigger';

const skill: TokenBlock = { kind: 'skill', skill: { id: 'testing', name: 'testing' } };
const file: TokenBlock = { kind: 'file', file: { uri: 'file:///p/a.ts', name: 'src/a.ts' } };
const image: TokenBlock = { kind: 'attachment-image', id: 'pic', name: 'shot.png' };
const app: TokenBlock = { kind: 'app', app: { id: 'linear', name: 'Linear' } };
const goal: TokenBlock = { kind: 'goal' };

/**
 * Serves for starting drafts and expected ones alike, so that toEqual compares the tokens along
 * with the text. Without arguments it gives the empty draft.
 */
function written(...pieces: (string | TokenBlock)[]): ComposerValue {
  return segmentsToValue(
    pieces.map(
      (piece): ComposerSegment =>
        typeof piece === 'string' ? { kind: 'text', text: piece } : { kind: 'block', block: piece },
    ),
  );
}

let root: Root;
let value: ComposerValue;
let query: ComposerTrigger | null;
let handle: ComposerEditorHandle;

async function show(initial: ComposerValue, onPaste: (event: ClipboardEvent) => void = () => {}) {
  const ref = createRef<ComposerEditorHandle>();
  // Loading the draft is not reported through onChange, so without this a test that changes
  // nothing would read the value of the test before.
  value = initial;
  query = null;
  root.render(
    <ComposerEditor
      ref={ref}
      initial={initial}
      placeholder="Write"
      ariaLabel="Message"
      attachmentPreviews={new Map()}
      onChange={(next) => {
        value = next;
      }}
      onQuery={(next) => {
        query = next;
      }}
      onKeyDown={() => {}}
      onPaste={onPaste}
    />,
  );
  await expect.element(page.getByRole('textbox')).toBeVisible();
  if (!ref.current) throw new Error('The editor has no handle.');
  handle = ref.current;
  await userEvent.click(page.getByRole('textbox'));
  // The click may land anywhere in the text; from the end, the arrow keys in the tests can be
  // counted.
  await userEvent.keyboard('{Control>}{End}{/Control}');
}

beforeEach(() => {
  const place = document.createElement('div');
  place.style.width = '400px';
  document.body.append(place);
  root = createRoot(place);
});
afterEach(() => {
  root.unmount();
  // Also clears away the fields and paragraphs that single tests add to the body.
  document.body.replaceChildren();
});

test('tokens behave like letters for arrows, selection and deletion', async () => {
  await show(written('a ', skill, ' b'));
  // Three steps from the end pass the 'b', the blank and the whole token, so the x lands right
  // before the token.
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}{ArrowLeft}x');
  expect(value).toEqual(written('a x', skill, ' b'));
  await userEvent.keyboard('{ArrowRight}y');
  expect(value).toEqual(written('a x', skill, 'y b'));
  // The first Backspace takes the y and the second the whole token; 'a x' and ' b' then meet as 'a
  // x b'.
  await userEvent.keyboard('{Backspace}{Backspace}');
  expect(value).toEqual(written('a x b'));
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(value.blocks).toHaveLength(1);
  await userEvent.keyboard('{Control>}a{/Control}{Delete}');
  expect(value).toEqual(written());
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(value.blocks).toHaveLength(1);
});

test('selecting a token with Shift and typing replaces it', async () => {
  await show(written('a ', skill, ' ', file));
  await userEvent.keyboard('{Shift>}{ArrowLeft}{/Shift}z');
  expect(value).toEqual(written('a ', skill, ' z'));
});

test('a line may begin with a token and something before it', async () => {
  await show(written('one\n', skill, ' two'));
  await userEvent.keyboard('{Home}x{ArrowRight}{Shift>}{Enter}{/Shift}y');
  expect(value).toEqual(written('one\nx', skill, '\ny two'));
  // The first Backspace joins the lines again before the y. After a step back over the token, the
  // second takes the x and the third the line break behind 'one'.
  await userEvent.keyboard('{ArrowLeft}{Backspace}{ArrowLeft}{Backspace}{Backspace}');
  expect(value).toEqual(written('one', skill, 'y two'));
});

test.each<[string, string, ComposerValue]>([
  ['before a token', '{ArrowLeft}{ArrowLeft}', written('a 日本', skill, ' ')],
  ['behind a token', '{ArrowLeft}', written('a ', skill, '日本 ')],
  ['in place of a token', '{ArrowLeft}{Shift>}{ArrowLeft}{/Shift}', written('a 日本 ')],
])('an input method composes text %s', async (_, keys, composed) => {
  await show(written('a ', skill, ' '));
  await userEvent.keyboard(keys);
  // Each call replaces the text still being composed; the insertion after the loop ends the
  // composition with the final word.
  for (const text of ['に', 'にほ', 'にほん']) {
    await cdp().send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  }
  await cdp().send('Input.insertText', { text: '日本' });
  await expect.poll(() => value).toEqual(composed);
  // One undo takes back the whole composition and, in the third case, brings back the token that
  // it replaced.
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(value).toEqual(written('a ', skill, ' '));
});

test('the pointer puts the caret beside a token, and two clicks select it', async () => {
  await show(written('a ', skill, ' b'));
  const token = page.getByText('testing');
  // Four pixels from the left edge is still in the front part of the token, so the caret goes
  // before it.
  await userEvent.click(token, { position: { x: 4, y: 8 } });
  await userEvent.keyboard('x');
  expect(value).toEqual(written('a x', skill, ' b'));
  await userEvent.dblClick(token);
  await userEvent.keyboard('y');
  expect(value).toEqual(written('a xy b'));
});

test('the first undo never empties the draft', async () => {
  await show(written('kept ', skill, ' '));
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(value).toEqual(written('kept ', skill, ' '));
});

test('a token is set apart from the words around it', async () => {
  await show(written('see'));
  handle.insertBlock(skill);
  await userEvent.keyboard('now');
  expect(value).toEqual(written('see ', skill, ' now'));
  handle.insertBlock(app);
  // An app that the draft already mentions is dropped, so neither a second token nor another blank
  // appears.
  handle.insertBlock(app);
  expect(value).toEqual(written('see ', skill, ' now ', app, ' '));
});

test('a goal goes first, once, and nothing comes before it', async () => {
  await show(written('ship it'));
  await userEvent.keyboard('{ArrowLeft}');
  // The caret stands inside 'it', yet the goal goes to the front with a blank behind it. The
  // second call finds a goal there and does nothing.
  handle.insertBlock(goal);
  handle.insertBlock(goal);
  expect(value).toEqual(written(goal, ' ship it'));
  // The a goes behind the goal's blank, where the insertion left the caret. Home then stops
  // between the goal and that blank, with Control as well, so the b and later the c land there.
  await userEvent.keyboard('a{Home}b{Control>}{Home}{/Control}c');
  expect(value).toEqual(written(goal, 'cb aship it'));
  handle.insertAttachments([image]);
  expect(value.blocks.map(({ kind }) => kind)).toEqual(['goal', 'attachment-image']);
});

test.each<[string, string, ComposerTrigger | null]>([
  ['a mention', 'see @or', { trigger: '@', text: 'or' }],
  ['no mention inside a word', 'a@b', null],
  ['no mention with a folder in it', '@src/a', null],
  ['a command at the start', '/re', { trigger: '/', text: 're' }],
  ['no command behind words', 'a /re', null],
  ['a skill on a new line', 'a{Shift>}{Enter}{/Shift}$$t', { trigger: '$', text: 't' }],
])('%s', async (_, keys, found) => {
  await show(written());
  // The doubled dollar sign of the last row becomes a single one before it is typed.
  await userEvent.keyboard(keys.replace('$$', '$'));
  expect(query).toEqual(found);
});

test('a chosen row takes the place of what was typed', async () => {
  await show(written(goal, ' '));
  await userEvent.keyboard('/go');
  expect(query).toEqual({ trigger: '/', text: 'go' });
  // The range to remove is counted back from the caret: two letters and the slash, three
  // characters in all.
  handle.clearQuery({ trigger: '/', text: 'go' });
  expect(value).toEqual(written(goal, ' '));
  await userEvent.keyboard('use @src');
  handle.insertBlock(file, { trigger: '@', text: 'src' });
  expect(value).toEqual(written(goal, ' use ', file, ' '));
});

test('a picture that took a while stands where it was put, and the caret where one types', async () => {
  await show(written('use  please'));
  // Seven steps back from the end of eleven characters lead to offset 4, between the two blanks,
  // so the place remembers 'use '.
  await userEvent.keyboard('{ArrowLeft>7/}');
  const place = handle.place();
  await userEvent.keyboard('as a gr');
  // The text still begins with 'use ', so the picture goes to offset 4. The caret at 11 moves on
  // by the length of what was added and stays behind 'gr'.
  handle.insertAttachments([image], place);
  await userEvent.keyboard('ound');
  expect(value).toEqual(written('use ', image, ' as a ground please'));
});

test('a removed picture takes the blank along that came with it', async () => {
  await show(written());
  handle.insertAttachments([image, { ...image, id: 'other' }]);
  // The draft reads picture, blank, picture, blank. Nothing stands before the first picture, so
  // the blank behind it goes too.
  handle.removeAttachment('pic');
  expect(value).toEqual(written({ ...image, id: 'other' }, ' '));
  handle.removeAttachment('other');
  expect(value).toEqual(written());
});

test('copy and paste keep tokens, in one step of the history', async () => {
  await show(written('a ', skill, ' b'));
  await userEvent.keyboard('{Control>}a{/Control}');
  await userEvent.copy();
  await userEvent.keyboard('{ArrowRight}');
  await userEvent.paste();
  // The pasted token brings its own blank, and the text ' b' after it loses its first one, so a
  // single blank stands between them.
  expect(value).toEqual(written('a ', skill, ' ba ', skill, ' b'));
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(value).toEqual(written('a ', skill, ' b'));
  await userEvent.keyboard('{Control>}a{/Control}');
  await userEvent.cut();
  expect(value).toEqual(written());
});

test('pasted text keeps its lines, and files go to the owner', async () => {
  let taken = 0;
  await show(written('x'), (event) => {
    if (!event.clipboardData?.types.includes('text/uri-list')) return;
    event.preventDefault();
    taken += 1;
  });
  paste({ 'text/plain': 'one\r\ntwo\rthree' });
  // Lexical may commit the change only after the event has returned, hence the polling.
  await expect.poll(() => value.text).toBe('xone\ntwo\nthree');
  await cdp().send('Input.insertText', { text: '!\n?' });
  await expect.poll(() => value.text).toBe('xone\ntwo\nthree!\n?');
  paste({ 'text/plain': 'name', 'text/uri-list': 'file:///a' });
  // The owner took this paste, so 'name' must not show up; an insertion that came late would spoil
  // the exact text expected below.
  expect([value.text, taken]).toEqual(['xone\ntwo\nthree!\n?', 1]);
  paste({ 'text/plain': '\nfour' });
  await expect.poll(() => value.text).toBe('xone\ntwo\nthree!\n?\nfour');
});

function paste(data: Record<string, string>) {
  const clipboardData = new DataTransfer();
  for (const [type, text] of Object.entries(data)) clipboardData.setData(type, text);
  // Unless the event is cancelable, preventDefault has no effect on defaultPrevented, and the
  // editor would insert what the owner has taken.
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
  page.getByRole('textbox').element().dispatchEvent(event);
}

test('a click into another field keeps the place for what is inserted', async () => {
  await show(written('one two'));
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}{ArrowLeft}');
  const other = document.createElement('input');
  document.body.append(other);
  other.focus();
  handle.insertText('Zone A in Image 1');
  // The caret was at offset 4, behind a blank, so only the blank before 'two' is added.
  expect(value.text).toBe('one Zone A in Image 1 two');
});

test('whoever comes back by the keyboard goes on where they were', async () => {
  await show(written('half message'));
  for (let key = 0; key < 'message'.length; key += 1) await userEvent.keyboard('{ArrowLeft}');
  const elsewhere = document.body.appendChild(document.createElement('p'));
  elsewhere.textContent = 'Other words';
  // The paragraph takes no focus, but the click sets the point from which Shift and Tab search
  // backwards for the field.
  await userEvent.click(elsewhere);
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}a ');
  expect(value.text).toBe('half a message');
  elsewhere.remove();
});
