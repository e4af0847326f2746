import type { ChatRequest } from '@varnok/common/model-client';
import { ModelError } from '@varnok/common/model-errors';
import type { ServerModels } from '@varnok/common/server-models';
import { expect, test } from 'vitest';
import { writeAnswer } from './answer-text';
import { takesTools } from './reply-with-tools';

const tool = { name: 'search_web', description: '', parameters: {}, activity: {}, run: async () => '' };

// In the words of several servers; some say with status 500 that they take none.
test.each([
  ['m does not support tools', false, [1, 0]],
  ['m does not support Function Calling', false, [1, 0]],
  ['tools param requires --jinja flag', true, [1, 0]],
  ['"auto" tool choice requires --enable-auto-tool-choice and --tool-call-parser to be set', false, [1, 0]],
  ['Function calling is not enabled for models/m', false, [1, 0]],
  ['No endpoints found that support tool use.', false, [1, 0]],
  ['Unrecognized request argument supplied: tools', false, [1, 0]],
  ['["body","tools"]: Extra inputs are not permitted', false, [1, 0]],
  ['error parsing tool call: raw=\'{"query": "webgl is not supported', true, [1, 1]],
  ['Failed to call a function. Please adjust your prompt.', false, [1, 1]],
  ['Tool call validation failed: parameters for tool search_web did not match schema', false, [1, 1]],
  ['Model tried to call unavailable function "search"', false, [1, 1]],
  ['The model server at tools.example is busy or has a problem.', true, [1, 1]],
])('after “%s” a model is offered tools again, or never', async (message, passing, expected) => {
  const offered: number[] = [];
  const models: ServerModels = {
    list: async () => [],
    async *reply({ tools = [] }) {
      offered.push(tools.length);
      if (offered.length === 1) throw new ModelError(message, {}, passing);
      yield { type: 'text', text: 'Hello' };
    },
  };
  const request = { models, model: message, vision: true, messages: [], tools: [tool], say() {}, show() {} };
  await writeAnswer(request, new AbortController().signal);
  expect([offered, takesTools(message)]).toEqual([expected, expected[1] === 1]);
});

test('after a call that nobody can read the answer goes on where it was', async () => {
  const asked: ChatRequest[] = [];
  const models: ServerModels = {
    list: async () => [],
    async *reply(request) {
      asked.push(request);
      if (asked.length > 2) return yield { type: 'text', text: 'Found.' };
      if (asked.length === 1) return yield { type: 'call', index: 0, name: tool.name, arguments: '{"query": "fox' };
      yield { type: 'text', text: 'I search.' };
      throw new ModelError('error parsing tool call', {}, true);
    },
  };
  let said = '';
  const say = (words: string) => (said += words);
  const states: unknown[] = [];
  const show = ({ state }: { state?: string }) => void states.push(state);
  const request = { models, model: 'm', vision: true, messages: [], tools: [tool], say, show };
  await writeAnswer(request, new AbortController().signal);
  // Between its steps it doesn't look complete.
  expect(states.slice(-2)).toEqual(['queued', 'queued']);
  expect(said).toBe('I search.\n\nFound.');
  expect(asked[2]?.messages).toMatchObject([
    { tool_calls: [{ function: { arguments: '{}' } }] },
    { role: 'tool', content: expect.stringContaining('no valid JSON') },
    { role: 'assistant', content: 'I search.' },
    { role: 'user' },
  ]);
});

test('a model that calls tools for ever, also when it has none left, is stopped', async () => {
  let asked = 0;
  const models: ServerModels = {
    list: async () => [],
    async *reply() {
      if (++asked > 50) throw new Error('Nobody stopped it');
      yield { type: 'call', index: 0, name: tool.name, arguments: '{}' };
    },
  };
  const request = { models, model: 'm', vision: true, messages: [], tools: [tool], say() {}, show() {} };
  await expect(writeAnswer(request, new AbortController().signal)).rejects.toThrow('choose another model');
});
