/*
 * Checks how buildTurns makes turns of a session's messages: which text is the answer, how a turn
 * ends, what a request carries and what survives broken input. Small builders make the raw
 * messages, view wraps them as a session, and shape shortens a turn to its texts and verbs for
 * comparison. The builders share one counter for ids and times, so the order in which a test calls
 * them matters. The last group checks that results are reused where nothing changed and renewed
 * where something did.
 */
import type { SessionView } from '@varnok/desktop/shared/session-records';
import { beforeEach, describe, expect, it } from 'vitest';
import { buildTurns } from './build-turns';
import type { Turn } from './turn';

/* Messages as the Code host sends them, oldest first; a view has them the other way round. */

type Raw = Record<string, unknown>;
let made = 0;
// Expected values such as "msg_1" and a start at 1 count on each test beginning from zero.
beforeEach(() => {
  made = 0;
});
const next = () => {
  made += 1;
  return made;
};
/**
 * The id is evaluated before the time, so both carry the same number: the first request is msg_1,
 * created at 1.
 */
const user = (text: string, more: Raw = {}): Raw => ({
  type: 'user',
  id: `msg_${next()}`,
  text,
  time: { created: made },
  ...more,
});
/**
 * An idle message has no id but still uses up a number for its time.
 */
const idle = (outcome: string, more: Raw = {}): Raw => ({ type: 'idle', outcome, time: { created: next() }, ...more });
const said = (text: string) => ({ type: 'text', id: `t${next()}`, text });
/**
 * The last argument is spread into the state and not into the part, so it can replace the status
 * or add content and metadata.
 */
const called = (name: string, input: Raw = {}, more: Raw = {}) => ({
  type: 'tool',
  id: `p${next()}`,
  name,
  state: { status: 'completed', input, ...more },
});
/**
 * Parts are built before the message around them. In a fresh test, agent([said('x')]) yields part
 * t1 in message a2, completed at 2.
 */
const agent = (content: unknown[], more: Raw = {}): Raw => ({
  type: 'assistant',
  id: `a${next()}`,
  content,
  time: { completed: made },
  ...more,
});

/**
 * toReversed copies the list but keeps the message objects. Tests that build twice depend on this,
 * because kept results are found by the identity of a message.
 */
function view(messages: unknown[], more: Raw = {}): SessionView {
  const record = { status: 'ready', session: null, liveText: {}, toolProgress: {}, messages: messages.toReversed() };
  return { ...record, ...more } as unknown as SessionView;
}
const turnsOf = (messages: unknown[], more?: Raw) => buildTurns(view(messages, more), '/work');
const last = (turns: Turn[]) => turns.at(-1);
/**
 * Steps of one block are joined by commas, so a text followed by a read and a shell command gives
 * two entries, the second with both verbs.
 */
const shape = (turn: Turn | undefined) =>
  turn?.blocks.map((block) => (block.kind === 'text' ? block.text : block.steps.map(({ verb }) => verb).join()));

describe('the answer', () => {
  it('is the last text of a complete message without later tools', () => {
    const asked = user('Why?');
    // The tool comes after the text, and a later tool takes back the claim of a text to be final.
    const looks = agent([said('Let me look.'), called('read', { path: 'a' })]);
    const [turn] = turnsOf([asked, looks]);
    expect([turn?.final, shape(turn)]).toEqual([undefined, ['Let me look.', 'Read']]);

    const answers = agent([said('Because.')], { finish: 'stop' });
    const [answered] = turnsOf([asked, looks, answers]);
    expect(answered?.final).toBe(answered?.blocks.at(-1)?.id);
    // A message cut off by its length keeps its text as a block, but only a finish of "stop", or
    // none, lets a text become final.
    expect(turnsOf([asked, agent([said('Cut')], { finish: 'length' })])[0]?.final).toBeUndefined();
  });

  it('grows with what streams and only with what goes on from it', () => {
    const message = agent([said('Hel')]);
    // Live text is found by message id and part id, here "a2:t1" if the user message has not been
    // made yet.
    const key = `${message.id}:${(message.content as { id: string }[])[0]?.id}`;
    const texts = (liveText: Raw) => shape(last(turnsOf([user('Hi'), message], { liveText })));
    // "Hello" is longer than the stored "Hel" and begins with it, so it takes its place; "Other"
    // is longer too but does not go on from it. Keys that belong to no stored part add texts of
    // their own, except where they are blank.
    expect(texts({ [key]: 'Hello' })).toEqual(['Hello']);
    expect(texts({ [key]: 'Other' })).toEqual(['Hel']);
    expect(texts({ 'new:1': 'First words', 'new:2': ' ' })).toEqual(['Hel', 'First words']);
  });
});

describe('the end of a turn', () => {
  const failed = (kind: string) => agent([], { error: { code: `varnok_${kind}` } });

  // The messages stand in functions so that they are built within the test, after the counter was
  // reset, and not when the table is read.
  it.each([
    [
      'keeps the error of the agent',
      () => [failed('timeout'), idle('failed', { error: { code: 'varnok_busy' } })],
      'timeout',
    ],
    ['takes the error of the end', () => [agent([]), idle('failed', { error: { code: 'varnok_busy' } })], 'busy'],
    ['has an error without a reason', () => [agent([]), idle('failed')], 'unknown'],
    ['forgets an error it got over', () => [failed('timeout'), idle('succeeded')], undefined],
    ['forgets the error of an earlier step', () => [failed('timeout'), agent([said('ok')])], undefined],
  ])('%s', (_, messages, kind) => {
    // An undefined kind means that the turn has no error: a success or a later message of the
    // agent clears the earlier one.
    expect(last(turnsOf([user('Go'), ...messages()]))?.error?.kind).toBe(kind);
  });

  // The failed message is the same in each row, so the flag alone makes the difference: retrying
  // hides the error, a failed compaction replaces it, and a failed execution leaves it.
  it.each([
    [{ retrying: true }, undefined],
    [{ compactionFailed: true }, 'compact'],
    [{ executionFailed: true }, 'timeout'],
  ])('shows the state of the session: %j', (flags, kind) => {
    expect(last(turnsOf([user('Go'), failed('timeout')], flags))?.error?.kind).toBe(kind);
  });

  it('tells time, model and changed files', () => {
    const asked = user('Go');
    const model = { providerID: 'varnok', id: 'qwen3', variant: 'high' };
    const steps = [
      agent([], { model, snapshot: { files: ['a', 'b', 7] } }),
      agent([], { snapshot: { files: ['b', 'c'] } }),
    ];
    // The request takes number 1, the two agent messages 2 and 3, and the end 4, hence the times.
    // The file lists are merged with "b" kept once and the number 7 dropped.
    expect(last(turnsOf([asked, ...steps, idle('succeeded')]))).toMatchObject({
      started: 1,
      finished: 4,
      model: { id: 'qwen3', effort: 'high' },
      edited: ['a', 'b', 'c'],
      outcome: 'succeeded',
    });
  });
});

describe('a request', () => {
  it('reads back what was attached', () => {
    const text = 'See @a.ts';
    // The end is exclusive: "See " fills 0 to 3 and the five characters of the mention 4 to 8. The
    // text is therefore split into "See " and a file block.
    const mention = { start: 4, end: 9, text: '@a.ts' };
    const files = [
      { name: 'a.ts', uri: 'file:///work/a.ts', mention },
      { name: 'shot.png', mime: 'image/png', data: 'aaaa' },
      { name: 'notes.txt', mime: 'text/plain', data: 'aGk=', source: { type: 'inline' } },
      { name: 'Browser comment 1.txt', uri: `data:text/plain;base64,${btoa('Page\nToo small')}` },
      null,
    ];
    // Each readable file lands in its own place: the mention among the parts, the image in
    // pictures, the inline text in documents and the decoded comment in notes. The null entry is
    // passed over.
    expect(turnsOf([user(text, { files })])[0]).toMatchObject({
      text,
      parts: [
        { kind: 'text', text: 'See ' },
        { kind: 'block', block: { kind: 'file' } },
      ],
      pictures: [{ name: 'shot.png', data: 'aaaa' }],
      documents: ['notes.txt'],
      notes: ['Page\nToo small'],
      attached: undefined,
    });
  });

  it('shows a goal by its objective', () => {
    // The goal's text is what stands between the tags, without the line breaks around it. The
    // synthetic message opens a turn of its own, named by its description without "Goal: ".
    const text = 'Work.\n<untrusted_objective>\nNo order is lost\n</untrusted_objective>';
    const stated = { type: 'synthetic', id: 'g', text: '', description: 'Goal: Later', metadata: { source: 'goal' } };
    const turns = turnsOf([user(text, { metadata: { source: 'goal' } }), stated]);
    expect(turns.map((turn) => [turn.text, turn.goal])).toEqual([
      ['No order is lost', true],
      ['Later', true],
    ]);
  });

  it('is left out with all that follows when it was taken back', () => {
    const [first, second] = [user('One'), user('Two')];
    // The revert names the second request, so that request and the agent's message after it go,
    // and one turn is left.
    const session = { id: 's', title: '', revert: { messageID: second.id } };
    expect(turnsOf([first, second, agent([said('x')])], { session })).toHaveLength(1);
  });
});

it('keeps what is readable of broken messages', () => {
  const broken = [
    null,
    7,
    [],
    { type: 'user' },
    { type: 'idle' },
    { type: 'assistant', content: [null, { type: 'tool' }] },
  ];
  const turns = turnsOf([...broken, user('Hi', { files: 'x', skills: {} }), agent([said('Hello'), { type: 'odd' }])]);
  // The assistant message has no request before it and no id, so its turn is named by its
  // position, 5, in the list. The user entry without an id opens no turn, and a tool without a
  // name is told as "Tool".
  expect(turns.map(({ id }) => id)).toEqual(['turn-5', 'msg_1']);
  expect(turns.map(shape)).toEqual([['Tool'], ['Hello']]);
});

it('tells how a subagent ended, also when the news come later', () => {
  const delegates = agent([called('subagent', { description: 'Look' }, { metadata: { sessionID: 's2' } })]);
  // The session id in this text links the news to the step, whose metadata holds the same "s2".
  const ended = { type: 'synthetic', text: '<subagent sessionID="s2" state="cancelled">', time: {} };
  const outcome = (turns: Turn[]) => {
    const block = turns[0]?.blocks[0];
    return block?.kind === 'steps' ? block.steps[0]?.childOutcome : undefined;
  };
  // Both builds use the same message objects, so a result kept from the first must not hide the
  // ending that arrives after another request.
  const messages = [user('Go'), delegates, user('More')];
  expect(outcome(turnsOf(messages))).toBeUndefined();
  expect(outcome(turnsOf([...messages, ended]))).toBe('Stopped');
});

it('tells why it failed with the failure, and not as the agent’s words', () => {
  const error = { code: 'varnok_unknown', message: 'The disk is full.' };
  // Within a message that has an error this part is left out of the blocks; its sentence appears
  // only as the cause.
  const notice = { type: 'text', id: 'notice', text: 'The disk is full.' };
  const turn = last(turnsOf([user('Go'), agent([said('Half'), notice], { error }), idle('failed', { error })]));
  expect([shape(turn), turn?.error]).toEqual([['Half'], { kind: 'unknown', cause: 'The disk is full.' }]);
});

it('collects at most six sources and none when an app failed', () => {
  const issues = Array.from({ length: 7 }, (_, at) => ({ title: `${at}`, url: `https://linear.app/a/issue/A-${at}` }));
  // The two searches return issues 0 to 3 and 3 to 6. Issue 3 comes twice, which leaves seven
  // different ones for a limit of six.
  const search = (from: number) =>
    called(
      'varnok-apps_read_action',
      { action: 'LINEAR_LIST_ISSUES' },
      { content: JSON.stringify(issues.slice(from, from + 4)) },
    );
  const messages = [user('Which?'), agent([search(0), search(3)]), agent([said('These')])];
  expect(turnsOf(messages)[0]?.sources).toHaveLength(6);
  const failure = called('varnok-apps_read_action', { action: 'LINEAR_GET_ISSUE' }, { status: 'error' });
  // The failed call is put ahead of the two searches that succeed, and still no source is shown.
  expect(turnsOf([messages[0], agent([failure]), ...messages.slice(1)])[0]?.sources).toBeUndefined();
});

it('names canvas things by what earlier turns said of them', () => {
  // The frame's name is known only from the JSON this tool returned; the later capture passes just
  // the id.
  const learns = agent([called('canvas_create_frame', {}, { content: '{"frame":{"id":"frm_1","name":"Home"}}' })]);
  const captures = agent([called('canvas_capture', { frame_id: 'frm_1' }, { status: 'running' })]);
  const [, second] = turnsOf([user('Draw'), learns, user('Show'), captures]);
  expect(second?.blocks[0]).toMatchObject({ steps: [{ verb: 'Capturing', subject: 'Home' }] });
});

describe('from one view to the next', () => {
  it('settled turns and finished blocks stay the same objects', () => {
    const before = [
      user('One'),
      agent([said('1')]),
      idle('succeeded'),
      user('Two'),
      agent([called('read', { path: 'a' })]),
    ];
    // Each call makes a new message object with the same id, as when an update arrives, while the
    // messages in before stay identical.
    const streams = (text: string) => ({
      type: 'assistant',
      id: 'live',
      content: [{ type: 'text', id: 't', text }],
      time: {},
    });
    const first = turnsOf([...before, streams('He')]);
    // Everything is asked for once, as when it shows.
    first.forEach(shape);
    const second = turnsOf([...before, streams('Hello')]);
    expect(second[0]).toBe(first[0]);
    // The second turn has to be a new object because its text grew, yet its finished block with
    // the read step is reused.
    expect(second[1]).not.toBe(first[1]);
    expect(second[1]?.blocks[0]).toBe(first[1]?.blocks[0]);
    expect(shape(second[1])).toEqual(['Read', 'Hello']);
  });

  it('a step changes only with what is told of it, though its message goes on', () => {
    const calls = ['a', 'b'].map((path) => called('read', { path }, { status: 'running' }));
    const message = agent([...calls, said('So')]);
    // It reads asked, which is declared further down; that works because the first call comes
    // after the declaration.
    const stepsOf = (raw: Raw, more: Raw) => {
      const block = last(turnsOf([asked, raw], more))?.blocks[0];
      return block?.kind === 'steps' ? block.steps : [];
    };
    const asked = user('Go');
    const key = (at: number) => `${message.id}:${(message.content as { id: string }[])[at]?.id}`;
    const first = stepsOf(message, {});
    expect(first).toHaveLength(2);
    // Index 2 is the text after the two calls, so its growth must leave even the list of steps the
    // same.
    expect(stepsOf(message, { liveText: { [key(2)]: 'So it' } })).toBe(first);

    const progress = { toolProgress: { [key(1)]: { status: 'x' } } };
    // The copy is a new message holding the same part objects. The work kept for the message is
    // thus not found, but that of each step is, and only the second step has new progress.
    const second = stepsOf({ ...message }, progress);
    expect(second[0]).toBe(first[0]);
    expect(second[1]).not.toBe(first[1]);
  });

  it('a command that has not begun shows only while the user is asked about it', () => {
    const [first, second] = ['make', 'git push'].map((command, at) =>
      called('shell', { command }, { status: at === 0 ? 'running' : 'queued' }),
    );
    const message = agent([first, second]);
    const request = user('Go');
    // The permission points at the queued command by message id and part id.
    const source = { type: 'tool', messageID: message.id, id: second?.id };
    const verbs = (permissions: unknown[]) => shape(last(turnsOf([request, message], { permissions })));
    expect(verbs([])).toEqual(['Running']);
    expect(verbs([{ id: 'p', action: 'shell', source }])).toEqual(['Running,Waiting for approval']);
    // Asked again with the same objects: once the permission is gone, the queued command must
    // vanish, so the question cannot be part of a result that is kept regardless.
    expect(verbs([])).toEqual(['Running']);
    expect(shape(last(turnsOf([request, message, idle('interrupted')])))).toEqual(['Running']);
  });

  it('a session read piece by piece comes out as one read at once', () => {
    const task = called('subagent', {}, { metadata: { sessionID: 's2' } });
    const messages = [
      user('One'),
      agent([called('canvas_create_frame', {}, { content: '{"frame":{"id":"frm_1","name":"Home"}}' })]),
      agent([task]),
      idle('succeeded'),
      user('Two'),
      agent([called('canvas_capture', { frame_id: 'frm_1' })]),
      { type: 'synthetic', text: '<subagent sessionID="s2" state="failed">', time: {} },
      agent([said('Done')]),
      idle('succeeded'),
      user('Three'),
    ];
    // Serialising leaves plain data, so the comparison is about content and not about which
    // objects were reused.
    const plain = (turns: Turn[]) => JSON.parse(JSON.stringify(turns));
    // The growing slices reuse the message objects and so whatever was kept for them, while
    // structuredClone makes new ones that must be read from scratch. The subagent's end is the
    // seventh message but belongs to a step in the third, so a turn already settled has to change
    // as well.
    for (let end = 1; end <= messages.length; end += 1) {
      const turns = turnsOf(messages.slice(0, end));
      expect(plain(turns)).toEqual(plain(turnsOf(structuredClone(messages.slice(0, end)))));
    }
  });
});
