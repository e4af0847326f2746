import { ModelError } from '@varnok/common/model-errors';
import type { ServerModels } from '@varnok/common/server-models';
import { expect, test } from 'vitest';
import { takesTools, writeAnswer } from './answer-text';

const tool = { name: 'search_web', description: '', parameters: {}, activity: {}, run: async () => '' };

// In the words of several servers; some say with status 500 that they take none.
test.each([
  ['m does not support tools', false, [1, 0]],
  ['tools param requires --jinja flag', true, [1, 0]],
  ['"auto" tool choice requires --enable-auto-tool-choice and --tool-call-parser to be set', false, [1, 0]],
  ['Function calling is not enabled for models/m', false, [1, 0]],
  ['error parsing tool call: raw=\'{"query": "browser support', true, [1, 1]],
  ['Failed to call a function. Please adjust your prompt.', false, [1, 1]],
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
