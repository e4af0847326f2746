import type { Message } from '@varnok/desktop/shared/session-records';
import { expect, test } from 'vitest';
import type { ToolScope } from '../tools/tool';
import { conversation } from './conversation';

test('of the pictures that a tool answers, the model gets those it can take', async () => {
  const [drawing, photo] = ['data:image/svg+xml;base64,PHN2Zy8+', 'data:image/png;base64,iVBORw0KGgo='];
  const content = [drawing, photo].map((uri) => ({ type: 'file' as const, uri }));
  const state = { status: 'completed' as const, input: {}, content };
  const message: Message = {
    type: 'assistant',
    id: 'msg_1',
    content: [{ type: 'tool', id: 'call', name: 'draw', state }],
    time: { created: 0 },
  };
  const scope = { session: { visible: () => [message], records: {} } } as unknown as ToolScope;
  const [, answer, pictures] = await conversation(scope);
  expect(answer?.content).toContain('of a kind that you can’t see');
  expect(pictures?.content).toEqual([{ type: 'image_url', image_url: { url: photo } }]);
});

test('a picture goes out as what it is, whatever its file was called', async () => {
  const picture = (data: string) => ({ name: 'photo.png', mime: 'image/png', data });
  const files = [picture('/9j/4AAQ'), picture('PGh0bWw+'), picture('UklGRiQAAABXRUJQ')];
  const message: Message = { type: 'user', id: 'msg_1', text: 'Look', files, time: { created: 0 } };
  const scope = { session: { visible: () => [message], records: {} } } as unknown as ToolScope;
  const [sent] = await conversation(scope);
  expect(sent?.content).toEqual([
    { type: 'text', text: 'Look' },
    { type: 'image_url', image_url: { url: 'data:image/jpeg;base64,/9j/4AAQ' } },
    { type: 'text', text: '(A file of a kind that you can’t see)' },
    { type: 'image_url', image_url: { url: 'data:image/webp;base64,UklGRiQAAABXRUJQ' } },
  ]);
});
