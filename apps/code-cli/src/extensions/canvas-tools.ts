import * as v from 'valibot';
import { type CodeHost, perHost } from '../host/code-host';
import { folderKey } from '../host/folders';
import { directory, type MethodGroup, method } from '../host/method';
import type { Session } from '../sessions/session';
import type { Tool, ToolProvider } from '../tools/tool';
import type { McpClient, McpTool } from './mcp-client';
import { type Attached, connectDesktop, metaOf } from './server-tools';

/** The canvases that agents can draw on, by folder. */
const canvases = perHost(() => new Map<string, Attached>());

async function attachCanvas(host: CodeHost, folder: string, url: string, token: string): Promise<void> {
  const key = folderKey(folder);
  const known = canvases(host).get(key);
  if (known?.url === url && known.token === token) return;
  const client = await connectDesktop(url, token);
  canvases(host).set(key, { url, token, client });
  await known?.client.close();
}

export const canvasMethods = {
  'canvas.attach': method(
    v.object({ directory, url: v.string(), token: v.string() }),
    ({ directory: folder, url, token }, host) => attachCanvas(host, folder, url, token),
  ),
} satisfies MethodGroup;

/** The tool that tells an agent what there is, and what leads it to the others. */
const FIRST_TOOL = 'canvas_context';
const INVITATION = `The user can watch you design on a canvas beside this conversation. When they want something designed, drawn or changed there (a screen, a poster, an icon), begin with ${FIRST_TOOL}; for anything else leave it alone.`;

/**
 * All tools and their instructions are longer than the rest of a request, so an
 * agent is told of them when a canvas comes up: in a message, or by its own call.
 */
export const canvasProvider: ToolProvider = {
  tools({ host, session }) {
    const client = clientOf(host, session);
    const isInUse = usesCanvas(session);
    return client?.tools.map((tool) => canvasTool(client, tool, !isInUse && tool.name !== FIRST_TOOL)) ?? [];
  },
  instructions({ host, session }) {
    const client = clientOf(host, session);
    if (!client) return '';
    return usesCanvas(session) ? (client.instructions ?? '') : INVITATION;
  },
};

const clientOf = (host: CodeHost, session: Session) => canvases(host).get(folderKey(session.directory))?.client;

/** A reference as the composer writes it, or the id that a subagent is given. */
const NAMED_CANVAS = /varnok:\/\/canvas\/|\bcnv_[\w-]{4,}/;

function usesCanvas(session: Session): boolean {
  return session.visible().some((message) => {
    if (message.type === 'user') return NAMED_CANVAS.test(message.text);
    return message.type === 'assistant' && message.content.some((part) => part.type === 'tool' && isCanvasCall(part));
  });
}

const isCanvasCall = ({ name }: { name: string }) => name.startsWith('canvas_');

/** Tools that leave every canvas as it is. */
const READING = /^canvas_(list|context|get_tree|capture|references|sketches|suggest_improvements)$/;

function canvasTool(client: McpClient, { name, description, inputSchema }: McpTool, untold: boolean): Tool {
  const changes = !READING.test(name);
  return {
    name,
    description,
    parameters: inputSchema,
    untold,
    changes,
    // The page draws along while the model writes.
    followed: name === 'canvas_write_sections',
    run: async (input, call) => {
      // A refusal is an answer too: the page reads its text, and the model what to do.
      const { content, failed } = await client.call(name, input, { signal: call.signal, meta: metaOf(call) });
      if (changes && !failed) call.checkpoints.drawn();
      return { content, refused: failed };
    },
  };
}
