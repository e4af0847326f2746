import { setTimeout as wait } from 'node:timers/promises';
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';

const object = { type: 'object' };
const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

/**
 * Gives a server a few tools, on two pages: one that says what it was called with, one
 * that fails, one that shows a picture, one that takes its time.
 * @param {import('@modelcontextprotocol/sdk/server/index.js').Server} server
 */
export function answerAsTestServer(server) {
  server.setRequestHandler(ListToolsRequestSchema, async ({ params }) =>
    params?.cursor
      ? {
          tools: [
            { name: 'picture', inputSchema: object },
            { name: 'slow', inputSchema: object },
          ],
        }
      : {
          nextCursor: 'more',
          tools: [
            { name: 'echo', description: 'Says it again.', inputSchema: object, annotations: { readOnlyHint: true } },
            { name: 'fail', inputSchema: object },
            { name: 'canvas_write_sections', inputSchema: object },
          ],
        },
  );
  server.setRequestHandler(CallToolRequestSchema, async ({ params }, { signal }) => {
    if (params.name === 'fail') return { isError: true, content: [{ type: 'text', text: 'The tide is too high.' }] };
    if (params.name === 'picture') return { content: [{ type: 'image', mimeType: 'image/png', data: PIXEL }] };
    if (params.name === 'slow') await wait(60_000, undefined, { signal });
    const seen = {
      ...params.arguments,
      folder: process.cwd(),
      key: process.env.TIDE_KEY,
      model: process.env.VARNOK_MODEL_KEY,
    };
    return { content: [{ type: 'text', text: JSON.stringify(seen) }] };
  });
}
