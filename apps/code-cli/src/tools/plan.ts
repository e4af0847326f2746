import { isRecord } from '@varnok/desktop/shared/values';
import { type Tool, ToolError } from './tool';

const STATES = ['pending', 'in_progress', 'completed', 'cancelled'];

export const todoWrite: Tool = {
  name: 'todowrite',
  description:
    'Show the user your plan and how far you are, for work of three steps or more. Send the whole list each time, with ' +
    'one item in progress, together with the calls of the next step; mark an item completed as soon as it is.',
  parameters: {
    type: 'object',
    required: ['todos'],
    properties: {
      todos: {
        type: 'array',
        items: {
          type: 'object',
          required: ['content', 'status'],
          properties: { content: { type: 'string' }, status: { type: 'string', enum: STATES } },
        },
      },
    },
  },
  async run({ todos }) {
    const items = Array.isArray(todos)
      ? todos.filter((item) => isRecord(item) && typeof item.content === 'string')
      : [];
    if (items.length === 0) throw new ToolError('Send `todos`, a list of items with `content` and `status`.');
    const left = items.filter(({ status }) => status !== 'completed' && status !== 'cancelled').length;
    return { content: left === 0 ? 'The plan is done.' : `${left} of ${items.length} items left.` };
  },
};
