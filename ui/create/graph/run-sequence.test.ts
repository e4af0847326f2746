import type { CreateEdge, CreateNode, CreateReference } from '@varnok/desktop/shared/service-records';
import { expect, test } from 'vitest';
import { instructionText, referenceKey } from './payloads';
import { type AssetOf, walkGraph } from './plan-run';
import { runSequence, type SequenceOptions } from './run-sequence';

/** "a:Words" is an instruction, "i!" a picture of its own, "v" a clip still to be made; "a>i" connects two. */
function graphOf(nodes: string, edges: string) {
  const nodeOf = (text: string): CreateNode => {
    const [id = '', prompt] = text.split(':');
    const at = { id: id.charAt(0), x: 0, y: 0 };
    if (prompt !== undefined) return { ...at, kind: 'instruction', prompt };
    if (id.startsWith('?')) return at;
    const attachment: CreateReference = { kind: 'attachment', id: `photo-${at.id}` };
    return { ...at, kind: id.startsWith('v') ? 'video' : 'image', ...(id.endsWith('!') ? { attachment } : {}) };
  };
  const edgeOf = (text: string): CreateEdge => ({ from: text.charAt(0), to: text.charAt(2) });
  return { nodes: nodes.split(', ').map(nodeOf), edges: edges ? edges.split(' ').map(edgeOf) : [] };
}

/** What was made, in order, each with its text and references; and what had nowhere to go. */
async function run(nodes: string, edges: string, target: string, options: Partial<SequenceOptions> = {}) {
  const made: string[] = [];
  const unhandled: string[] = [];
  const asset = options.asset ?? (({ attachment }: CreateNode) => attachment);
  const walk = walkGraph(graphOf(nodes, edges), target, asset);
  const given = await runSequence(walk, {
    asset,
    signal: new AbortController().signal,
    unhandled: (_, { references }) => unhandled.push(...references.map(referenceKey)),
    travel: async () => {},
    generate: async ({ id, kind }, payload) => {
      const from = payload.references.map((reference) => reference.id).join('+');
      made.push(`${id}(${instructionText(payload).replaceAll('\n\n', ' / ')}${from && ` | ${from}`})`);
      return { kind: kind === 'video' ? 'video' : 'generated', id: `made-${id}` };
    },
    ...options,
  });
  return { made, unhandled, given: given.references.map(({ id }) => id) };
}

test.each<[string, string, string, string, string[]]>([
  ['a picture of a text', 'a:Sea, i', 'a>i', 'i', ['i(Sea)']],
  ['a text through a text', 'a:Sea, b:Calm, i', 'a>b b>i', 'i', ['i(Sea / Calm)']],
  ['one picture out of another', 'a:Sea, i, b:Night, j', 'a>i i>j b>j', 'j', ['i(Sea)', 'j(Night | made-i)']],
  ['a picture that is there already', 'i!, a:Night, j', 'i>j a>j', 'j', ['j(Night | photo-i)']],
  [
    'an attached picture, whatever flows into it',
    'a:Sea, i, j!, b:Night, k',
    'a>i i>j a>j j>b b>k',
    'k',
    ['k(Night | photo-j)'],
  ],
  ['a change of the attached picture itself', 'i!, a:Night', 'a>i', 'i', ['i(Night | photo-i)']],
  ['the same text on two ways', 'a:Sea, b:Calm, i', 'a>b a>i b>i', 'i', ['i(Sea / Calm)']],
  ['references as they were connected', 'i!, j!, k!, a:All', 'i>k j>k a>k', 'k', ['k(All | photo-i+photo-j)']],
])('%s', async (_, nodes, edges, target, made) => {
  expect((await run(nodes, edges, target)).made).toEqual(made);
});

test('a clip that goes on from another takes that alone; the rest is told to have nowhere to go', async () => {
  const asset: AssetOf = ({ id, kind }) =>
    id === 'next' ? undefined : { id, kind: kind === 'video' ? 'video' : 'attachment' };
  const walk = walkGraph(
    {
      nodes: [
        { id: 'a', x: 0, y: 0, kind: 'instruction', prompt: 'Onwards' },
        { id: 'first', x: 0, y: 0, kind: 'video' },
        { id: 'photo', x: 0, y: 0, kind: 'image' },
        { id: 'next', x: 0, y: 0, kind: 'video' },
      ],
      edges: [
        { from: 'a', to: 'next' },
        { from: 'photo', to: 'next' },
        { from: 'first', to: 'next' },
      ],
    },
    'next',
    asset,
  );
  const used: string[] = [];
  const unhandled: string[] = [];
  await runSequence(walk, {
    asset,
    signal: new AbortController().signal,
    unhandled: (_, { references }) => unhandled.push(...references.map(({ id }) => id)),
    travel: async () => {},
    generate: async (_, { references }) => {
      used.push(...references.map(({ id }) => id));
      return { kind: 'video', id: 'made' };
    },
  });
  expect({ used, unhandled }).toEqual({ used: ['first'], unhandled: ['photo'] });
});

test.each([
  ['a:Sea, i, j', 'a>i i>j', 'j', 'Connect an instruction with text before sending.'],
  ['a: , i', 'a>i', 'i', 'Connect an instruction with text before sending.'],
  ['a:Sea, i, j', 'a>i i>j j>i', 'j', 'Remove the circular connection before generating.'],
  ['?, i', '?>i', 'i', 'Choose an action for every connected bubble first.'],
  ['i, a:Sea, j', 'i>j a>j', 'j', 'Attach an image or connect an instruction before generating.'],
  [`a:${'x'.repeat(30_001)}, i`, 'a>i', 'i', 'Keep connected instructions under 30,000 characters.'],
  ['a:Sea, i!, j!, k!, l!, m!, n', 'a>n i>n j>n k>n l>n m>n', 'n', 'This model accepts up to 4 references.'],
])('%.30s with %s can’t be made, and nothing moves', async (nodes, edges, target, message) => {
  let travels = 0;
  const travel = async () => void (travels += 1);
  await expect(run(nodes, edges, target, { travel })).rejects.toThrow(message);
  expect(travels).toBe(0);
});

test('whatever arrives first, references keep the order of their connections', async () => {
  const slow = (edge: CreateEdge) => new Promise<void>((resolve) => setTimeout(resolve, edge.from === 'i' ? 30 : 0));
  const { made } = await run('a:Sea, i, b:Land, j, c:Both, k', 'a>i b>j i>k j>k c>k', 'k', { travel: slow });
  expect(made.at(-1)).toBe('k(Both | made-i+made-j)');
});

test('nothing behind a finished picture is looked at, be it a circle', async () => {
  const travels: string[] = [];
  const photo: CreateReference = { kind: 'generated', id: 'photo' };
  const { made } = await run('?, a:Sea, i, b:Night, j, c:Day, k', '?>i a>i k>i i>j b>j j>k c>k', 'k', {
    asset: ({ id }) => (id === 'i' ? photo : undefined),
    travel: async ({ from, to }) => void travels.push(from + to),
  });
  expect({ made, travels: travels.toSorted() }).toEqual({
    made: ['j(Night | photo)', 'k(Day | made-j)'],
    travels: ['bj', 'ck', 'ij', 'jk'],
  });
});

test('a failure or an end from outside stops everything at once', async () => {
  const refused = run('a:Sea, i, b:More, j', 'a>i i>j b>j', 'j', {
    generate: async () => {
      throw new Error('Weekly limit reached.');
    },
  });
  await expect(refused).rejects.toThrow('Weekly limit reached.');

  const controller = new AbortController();
  const ended = run('a:Sea, i', 'a>i', 'i', {
    signal: controller.signal,
    travel: (_, __, { signal }) =>
      new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason))),
  });
  controller.abort();
  await expect(ended).rejects.toThrow('Sequence cancelled.');
});
