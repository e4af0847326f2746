import { once } from 'node:events';
import { createServer } from 'node:http';
import { expect, test } from 'vitest';
import { connectMcp } from './mcp-client';
import { openServerAddress } from './mcp-http';
import { startServerProgram } from './mcp-process';

const VERSION = '2025-06-18';
const results: Record<string, object> = {
  initialize: { protocolVersion: VERSION, capabilities: { tools: {} } },
  'tools/list': { tools: [{ name: 'tide', inputSchema: { type: 'object' } }] },
};

test('an older server hears of the version it chose alone; one that breaks off is said to have done so', async () => {
  const server = createServer(async (request, response) => {
    const { id, method } = JSON.parse((await request.setEncoding('utf8').toArray()).join(''));
    const version = request.headers['mcp-protocol-version'];
    if (version !== (method === 'initialize' ? undefined : VERSION)) return response.writeHead(400).end();
    if (id === undefined) return response.writeHead(202).end();
    response.writeHead(200, { 'content-type': 'application/json' });
    if (method === 'tools/call') return response.write('{"json', () => response.destroy());
    response.end(JSON.stringify({ jsonrpc: '2.0', id, result: results[method], error: null }));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  const port = address && typeof address !== 'string' ? address.port : 0;
  try {
    const url = `http://127.0.0.1:${port}/mcp`;
    const client = await connectMcp((listener) => openServerAddress({ url, headers: () => ({}) }, listener));
    expect(client.tools.map(({ name }) => name)).toEqual(['tide']);
    const { signal } = new AbortController();
    await expect(client.call('tide', {}, { signal })).rejects.toThrow('closed the connection without an answer');
    await client.close();
  } finally {
    server.close();
  }
});

test('a program may ask for something while it is stopped', async () => {
  // An answer that can't be sent would end this whole process.
  const program = `
    process.on('SIGTERM', () => {});
    const say = (message) => console.log(JSON.stringify({ jsonrpc: '2.0', ...message }));
    const lines = require('node:readline').createInterface({ input: process.stdin });
    lines.on('line', (line) => {
      const { id, method } = JSON.parse(line);
      if (id !== undefined) say({ id, result: ${JSON.stringify(results)}[method] });
    });
    lines.on('close', () => say({ id: 1, method: 'ping' }));`;
  const command = [process.execPath, '-e', program];
  const client = await connectMcp((listener) => startServerProgram({ command, cwd: '/', env: {} }, listener));
  await client.close();
});
