import { spawn } from 'node:child_process';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { answerAsTestServer } from './mcp-tools.js';

/** An MCP server that runs as a program; it starts a child, as many do. */
if (process.argv.includes('--fail')) {
  console.error('No such account: 7');
  process.exit(3);
}
spawn('sleep', ['91.75'], { stdio: 'ignore' });
console.log('Not everything a program says is for us');
const server = new Server({ name: 'test', version: '1' }, { capabilities: { tools: { listChanged: true } } });
answerAsTestServer(server);
await server.connect(new StdioServerTransport());
