import { codePaths } from '@varnok/common/code-paths';
import { expect, test, vi } from 'vitest';
import { createCodeGate } from './code-gate';

const paths = codePaths('/home/me/code');
const worktree = '/home/me/code/data/worktrees/run-0f8b2c1e-0000-4000-8000-00000000abcd';

function setUp(answers: Record<string, unknown> = {}, platform: NodeJS.Platform = 'linux') {
  const registered: string[] = [];
  const requests: [string, unknown][] = [];
  const order: string[] = [];
  const accepted = vi.fn();
  const computer = {
    status: () => null,
    stop: () => {},
    event: () => {},
    watchGoal: () => {},
    settled: async () => void order.push('settled'),
    start: vi.fn(async (): Promise<string | null> => 'ses_computer'),
    stopTurn: vi.fn(),
    stopSession: vi.fn(),
  };
  const request = async (method: string, params: unknown = {}) => {
    order.push(method);
    requests.push([method, params]);
    const answer = answers[method];
    if (answer instanceof Error) throw answer;
    return answer;
  };
  const gate = createCodeGate({
    code: { call: (method, ...[params]) => request(method, params), passOn: request },
    folders: {
      allowedFolder: (folder): folder is string => folder === '/project' || registered.includes(String(folder)),
      register: (folder) => void registered.push(folder),
    },
    paths,
    canvas: {
      attachProject: async (directory) => {
        order.push(`attach ${directory}`);
        throw new Error('no canvas');
      },
    },
    computer,
    computerAuto: () => true,
    accepted,
    platform,
  });
  return { accepted, gate, registered, requests, order, computer };
}

test.each<[unknown, unknown, string]>([
  ['project.models', { directory: '/elsewhere' }, 'Unknown Code request'],
  ['canvas.attach', {}, 'Unknown Code request'],
  ['toString', {}, 'Unknown Code request'],
  [['host.info'], {}, 'Unknown Code request'],
  ['host.info', null, 'Invalid Code request'],
  ['host.info', [], 'Invalid Code request'],
  ['session.open', { directory: '/elsewhere' }, 'Open this folder in Varnok Code first'],
  ['session.open', { directory: null }, 'Open this folder in Varnok Code first'],
  ['conversations.draft', { directory: '/elsewhere' }, 'Open this folder in Varnok Code first'],
  ['session.command', { name: 'goal', computer: true }, 'Invalid Computer request'],
  ['session.send', { directory: '/project', id: '../x', computer: true }, 'Invalid Computer request'],
])('%s with %j is refused', async (method, params, message) => {
  const { gate, requests } = setUp();
  await expect(gate(method, params)).rejects.toThrow(message);
  expect(requests).toEqual([]);
});

test.each<[string, unknown, string | undefined]>([
  ['conversations.create', `${paths.data}/conversations/session-abc123`, `${paths.data}/conversations/session-abc123`],
  ['conversations.create', `${paths.data}/conversations/session-abc123/inside`, undefined],
  ['conversations.create', '/etc', undefined],
  ['conversations.draft', `${paths.cache}/conversation-draft`, `${paths.cache}/conversation-draft`],
  ['project.worktree', { directory: `${worktree}/app`, files: [] }, `${worktree}/app`],
  ['project.worktree', { directory: '/home/me' }, undefined],
])('%s answering %j', async (method, answer, allowed) => {
  const { gate, registered } = setUp({ [method]: answer });
  const result = gate(method, {});
  await (allowed ? expect(result).resolves.toEqual(answer) : expect(result).rejects.toThrow(/^Invalid \w+ directory$/));
  expect(registered).toEqual(allowed ? [allowed] : []);
});

test('listed conversations open their folders', async () => {
  const rows = [{ directory: '/a' }, { directory: 'relative' }, {}];
  const { gate, registered } = setUp({ 'conversations.list': rows });
  expect(await gate('conversations.list')).toBe(rows);
  expect(registered).toEqual(['/a']);
});

test('a message waits for canvas and computer, goes on unchanged and survives without a canvas', async () => {
  const { gate, order, requests } = setUp({ 'session.send': { session: 'ses_1' } });
  expect(await gate('session.send', { directory: '/project', text: 'Hi' })).toEqual({ session: 'ses_1' });
  expect(order).toEqual(['attach /project', 'settled', 'session.send']);
  expect(requests).toEqual([['session.send', { directory: '/project', text: 'Hi' }]]);
});

test('each message that was accepted counts, and nothing else', async () => {
  const answers = { 'session.queue': new Error('busy'), 'session.command': { appIssue: { app: 'mail' } } };
  const { gate, accepted } = setUp(answers);
  const place = { directory: '/project', session: 'ses_1' };
  const methods = ['session.send', 'conversations.enqueue', 'session.command', 'session.open'];
  for (const method of methods) await gate(method, place);
  await expect(gate('session.queue', place)).rejects.toThrow('busy');
  expect(accepted).toHaveBeenCalledTimes(2);
});

test('a message with Computer carries its session; when it can not be sent the task ends', async () => {
  const message = { directory: '/project', id: 'msg_1', session: 'ses_1', computer: true };
  const sent = setUp();
  await sent.gate('session.send', message);
  const { computer: _, ...rest } = message;
  expect(sent.requests).toEqual([['session.send', { ...rest, computerSession: 'ses_computer' }]]);

  const failed = setUp({ 'session.send': new Error('busy') });
  await expect(failed.gate('session.send', message)).rejects.toThrow('busy');
  expect(failed.computer.stopTurn).toHaveBeenCalledWith('msg_1');
});

test('on Windows a message tries Computer by itself and goes out without it', async () => {
  const { gate, computer, requests } = setUp({}, 'win32');
  computer.start.mockRejectedValueOnce(new Error('busy'));
  await gate('session.send', { directory: '/project', id: 'msg_1' });
  expect(computer.start).toHaveBeenCalledWith(expect.objectContaining({ automatic: true }));
  expect(requests).toEqual([['session.send', { directory: '/project', id: 'msg_1' }]]);
});

test('a goal with Computer', async () => {
  const { gate, requests, computer } = setUp();
  const goal = { directory: '/project', session: 'ses_1', name: 'goal', text: 'Tidy up', computer: true };
  expect(await gate('session.command', goal)).toEqual({ session: 'ses_computer' });
  expect(requests).toEqual([['session.command', { ...goal, computer: undefined, computerSession: 'ses_computer' }]]);
  computer.start.mockResolvedValueOnce(null);
  await expect(gate('session.command', goal)).rejects.toThrow('Computer could not start');
});
