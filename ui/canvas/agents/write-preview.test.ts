/*
 * Feeds a tracker with pieces of a write's arguments and checks which sections each frame shows,
 * how writes end, and what is ignored. Besides the contents, the identity of the records matters,
 * as those who use the tracker compare by it to see whether anything is new.
 */
import type { CanvasToolDelta } from '@varnok/desktop/shared/code-protocol';
import { expect, test } from 'vitest';
import { WriteSectionsPreviewTracker } from './write-preview';

const piece = (delta: string, more: Partial<CanvasToolDelta> = {}): CanvasToolDelta => ({
  toolName: 'canvas_write_sections',
  sessionID: 'ses_1',
  callID: 'call_1',
  assistantMessageID: 'msg_1',
  phase: 'streaming',
  delta,
  ...more,
});

/**
 * Both ids come before the sections, so the frame is known by the time the first section arrives.
 */
const write = (...sections: object[]) =>
  JSON.stringify({ canvas_id: 'cvs_1', frame_id: 'frm_1', frame: { name: 'Menu' }, sections });
/**
 * Quotes, a line break and unbalanced brackets inside the HTML try whether strings are skipped
 * properly when the end of a section is sought.
 */
const part = (id: string, html = `<p>${id} — „Tagesmenü“ \n{[</p>`) => ({
  id,
  name: id,
  html,
  css: 'p { color: red }',
});

/**
 * Undefined when no write is known for the frame, an empty list when there is one without complete
 * sections.
 */
function shownIds(tracker: WriteSectionsPreviewTracker, frame = 'frm_1') {
  return tracker
    .frames()
    .get(frame)
    ?.sections.map(({ id }) => id);
}

test('sections are seen one after the other while a write arrives, and stay the same records', () => {
  const tracker = new WriteSectionsPreviewTracker('cvs_1');
  // Two of the five must never show: one holds a script, the other has no HTML.
  const text = write(part('head'), part('bad', '<script>1</script>'), part('list'), { id: 'no html' }, part('foot'));
  // A set tells records apart by identity, so it grows only when the tracker hands out a new one,
  // not with each character.
  const seen = new Set<unknown>();
  for (const character of text) {
    tracker.applyDelta(piece(character));
    const state = tracker.frames().get('frm_1');
    if (state) seen.add(state);
  }
  const states = [...seen] as { sections: { id: string }[]; writes: { hasBegun: boolean }[] }[];
  // One state when the frame is known, one when the first HTML begins, then one for each section
  // that may be drawn.
  expect(states.map(({ sections, writes }) => [sections.map(({ id }) => id).join(), writes[0]?.hasBegun])).toEqual([
    ['', false],
    ['', true],
    ['head', true],
    ['head,list', true],
    ['head,list,foot', true],
  ]);
  // Earlier sections are carried over as they are, not parsed again.
  expect(states[4]?.sections[0]).toBe(states[2]?.sections[0]);
  // What is complete stays until it is saved.
  tracker.applyDelta(piece('', { phase: 'ended' }));
  expect(shownIds(tracker)).toEqual(['head', 'list', 'foot']);
});

test('a write ends once, whatever comes late', () => {
  const whole = write(part('a'));
  // Each way is meant to end the write of `ses_1` and leave that of `ses_2` alone, except saving
  // without a session, which ends both.
  const ends: Record<string, (tracker: WriteSectionsPreviewTracker) => void> = {
    settled: (tracker) => tracker.applyDelta(piece('', { phase: 'settled' })),
    saved: (tracker) => tracker.commitFrame('frm_1', 'ses_1'),
    'saved without a session': (tracker) => tracker.commitFrame('frm_1', undefined),
    discarded: (tracker) => tracker.discardStep('msg_1', 'ses_1'),
    stopped: (tracker) => tracker.keepSessions((id) => id !== 'ses_1'),
  };
  for (const [name, end] of Object.entries(ends)) {
    const tracker = new WriteSectionsPreviewTracker('cvs_1');
    tracker.applyDelta(piece(whole));
    tracker.applyDelta(piece(write(part('b')), { sessionID: 'ses_2', assistantMessageID: 'msg_2', callID: 'call_2' }));
    expect(shownIds(tracker), name).toEqual(['a', 'b']);
    end(tracker);
    // The same call once more, complete: it must be ignored because its key is remembered as
    // settled.
    tracker.applyDelta(piece(whole));
    expect(shownIds(tracker), name).toEqual(name === 'saved without a session' ? undefined : ['b']);
  }
});

test('other canvases, tools and unfinished nonsense show nothing', () => {
  const tracker = new WriteSectionsPreviewTracker('cvs_2');
  tracker.applyDelta(piece(write(part('a'))));
  // The canvas fits this time, but the tool is another one.
  tracker.applyDelta(piece(write(part('a')).replace('cvs_1', 'cvs_2'), { toolName: 'canvas_edit', callID: 'other' }));
  // A string where the list should be, brackets that don't match, and a text that begins in the
  // middle. Each gets its own call id below, so none is read as the continuation of another.
  const broken = ['{"canvas_id": "cvs_2", "frame_id": "frm_1", "sections": "<p>"', '{]}"\\', 'ections": [{"id": "a"}'];
  broken.forEach((text, at) => tracker.applyDelta(piece(text, { callID: `broken ${at}` })));
  // Sections are counted, not frames: the first broken text names canvas and frame, so the frame
  // is listed, with nothing in it.
  expect([...tracker.frames().values()].flatMap(({ sections }) => sections)).toEqual([]);
});
