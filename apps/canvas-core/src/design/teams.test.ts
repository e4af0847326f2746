/*
 * Follows a shared plan through its life: a coordinator makes it, agents join assignments, record
 * edits and submit pieces, and reviews report on them. The tests work on a real engine, so
 * statuses answer to actual edits and deletions in the document. They also cover who may take or
 * submit what, how a repeated plan is treated, when a review goes stale and which plans are
 * refused.
 */
import { expect, test } from 'vitest';
import { CanvasSessionEngine } from '../engine/session-engine';
import { documentWith, frame, text } from '../testing/documents';
import { type AssignmentContext, CanvasTeams } from './teams';

/**
 * Cart has a target from the start and Checkout has none, so Checkout can submit only what its
 * agent has edited.
 */
const PLAN = {
  mode: 'coordinated',
  brief: 'A shop',
  component_ids: ['a'],
  assignments: [{ task: 'Cart', target_ids: ['a'] }, { task: 'Checkout' }],
};

/**
 * Gives each test its own engine and plan, because statuses depend on all that happened before.
 * The helpers take a fresh snapshot or review with each call, so they show the document as it is
 * at that moment.
 */
function team() {
  const engine = new CanvasSessionEngine(documentWith([frame('a', [text('t')]), frame('b', [text('u')])]));
  const teams = new CanvasTeams();
  const plan = teams.plan(engine, 'lead', PLAN);
  const [cart = '', checkout = ''] = plan.assignments.map(({ assignment_id }) => assignment_id);
  const join = (agent: string, id?: string) => teams.context(engine, engine.snapshot(), agent, id);
  const submit = (agent: string, assignment_id: string, ...result_ids: string[]) =>
    teams.submit(engine, agent, { assignment_id, result_ids });
  const statuses = () => teams.review(engine, 'lead').plan.assignments.map(({ status }) => status);
  return { engine, teams, plan, cart, checkout, join, submit, statuses };
}

test('assignments go from pending to submitted, and tell when a piece changed or went', () => {
  const { engine, teams, cart, checkout, join, submit, statuses } = team();
  expect(statuses()).toEqual(['pending', 'pending']);
  expect(join('one', cart)).toMatchObject({ task: 'Cart', target_ids: ['a'], component_ids: ['a'], work_ids: [] });
  join('two', checkout);
  expect(statuses()).toEqual(['assigned', 'assigned']);
  // Agent 'two' has not edited 'b' yet, and its assignment names no target. Recording the edit on
  // the next line is what makes the same submission pass.
  expect(() => submit('two', checkout, 'b')).toThrow('Submit an assigned target or a piece you edited.');
  teams.record(engine, 'two', ['b', 'tokens']);
  // Joining without an id returns the assignment the agent already has. 'tokens' was recorded too
  // but is not among its pieces.
  expect((join('two') as AssignmentContext).work_ids).toEqual(['b']);
  submit('two', checkout, 'b');
  submit('one', cart, 'a');
  expect(statuses()).toEqual(['submitted', 'submitted']);
  // Layer 't' lies inside frame 'a', so an edit to a child counts as a change of the submitted
  // frame.
  engine.editLayers([{ layerId: 't', setText: 'by hand' }], { actor: 'user' });
  engine.deleteLayers(['b'], { actor: 'user' });
  expect(statuses()).toEqual(['changed', 'missing']);
  // Submitting again takes the piece as it now is, which clears 'changed'.
  submit('one', cart, 'a');
  expect(statuses()).toEqual(['submitted', 'missing']);
  // No layer of 'a' is touched here, yet new tokens count as a change of it. A missing piece stays
  // missing.
  engine.setTokens({ colors: { ink: '#111' } }, { actor: 'user' });
  expect(statuses()).toEqual(['changed', 'missing']);
});

test('nobody takes what is another one’s', () => {
  const { engine, teams, cart, checkout, join, submit } = team();
  join('one', cart);
  expect(() => join('two', cart)).toThrow('Assignment belongs to another session.');
  // Checkout is still free, but the coordinator may not take it.
  expect(() => join('lead', checkout)).toThrow('Assignment belongs to another session.');
  expect(() => join('one', checkout)).toThrow('This session already has another assignment.');
  expect(() => join('two', 'gone')).toThrow('Unknown or closed assignment for this canvas.');
  expect(() => submit('two', cart, 'a')).toThrow('Join this assignment with canvas_context first.');
  join('two', checkout);
  // Having edited 'a' gives agent 'two' a claim to it, so the refusal below comes only from the
  // earlier submission by 'one'.
  teams.record(engine, 'two', ['a']);
  submit('one', cart, 'a');
  expect(() => submit('two', checkout, 'a')).toThrow('Another assignment already submitted this target.');
});

test('the same plan sent again is the same; another one has to wait', () => {
  const { engine, teams, plan } = team();
  // Equal to the first result down to the assignment ids, so a repeated call starts nothing new.
  expect(teams.plan(engine, 'lead', PLAN)).toEqual(plan);
  expect(() => teams.plan(engine, 'lead', { ...PLAN, brief: 'Other' })).toThrow('Review or close the current plan');
  expect(teams.context(engine, engine.snapshot(), 'lead')).toEqual({ coordinator: plan });
  expect(teams.close(engine, 'lead')).toEqual({ closed: true });
  expect(() => teams.close(engine, 'lead')).toThrow('No active plan for this coordinator.');
});

test('a review notices what happens while it looks', () => {
  const { engine, teams, cart, join } = team();
  const reviews = [teams.review(engine, 'lead')];
  expect(reviews[0]?.stale()).toBe(false);
  join('one', cart);
  reviews.push(teams.review(engine, 'lead'));
  engine.editLayers([{ layerId: 't', setText: 'x' }], { actor: 'user' });
  reviews.push(teams.review(engine, 'lead'));
  teams.close(engine, 'lead');
  // All three are asked at the end. Only the close came after the third review, so that alone is
  // enough to make it stale.
  expect(reviews.map(({ stale }) => stale())).toEqual([true, true, true]);
});

// Each case replaces one field of a valid plan, so the message can come only from that field. In
// the last one two assignments claim the same frame.
test.each([
  [{ mode: 'both' }, 'Choose coordinated or explore.'],
  [{ brief: ' ' }, 'Provide the shared brief.'],
  [{ component_ids: ['of another canvas'] }, 'Target "of another canvas" not found.'],
  [{ references: ['https://example.com'] }, 'Use exact varnok://canvas references.'],
  [{ assignments: [] }, 'Provide assignments.'],
  [{ assignments: [{ task: 'x', target_ids: 'a' }] }, 'Expected an array for target_ids.'],
  [
    { assignments: ['x', 'y'].map((task) => ({ task, target_ids: ['a'] })) },
    'Assign different targets or choose distinct child layers.',
  ],
])('refuses the plan %j', (args, message) => {
  const engine = new CanvasSessionEngine(documentWith([frame('a')]));
  expect(() => new CanvasTeams().plan(engine, 'lead', { ...PLAN, ...args })).toThrow(message);
});
