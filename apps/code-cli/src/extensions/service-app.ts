import type { AppCapabilities } from '@varnok/desktop/shared/code-records';
import type { ToolContent } from '@varnok/desktop/shared/session-records';
import type { CodeHost } from '../host/code-host';
import { type App, type AppAction, AppFailure } from './app';
import { connectMcp, type McpClient, McpError, type McpTool } from './mcp-client';
import { openServerAddress } from './mcp-http';
import { type SignInTarget, signIns } from './mcp-sign-in';

/** A service with a public MCP server, where Varnok registers itself. */
export interface ServiceEntry {
  /** As in the logo service. */
  id: string;
  name: string;
  description: string;
  address: string;
  /** What a user could ask for; until the sign-in nobody tells the real actions. */
  examples: AppCapabilities['examples'];
}

/** Its tokens are kept with those of other servers; the key only says that there are some. */
const KEY = 'signed-in';

export function createServiceApp(host: CodeHost, entry: ServiceEntry): App {
  const { id, name, description, address, examples } = entry;
  const target: SignInTarget = { directory: '', place: 'apps', name, config: { type: 'remote', url: address } };
  const known = signIns(host);
  const logos = process.env.VARNOK_LOGO_URL;
  let client: Promise<McpClient> | undefined;

  /** Lets go of one connection, which may have given way to another. */
  const end = (last: Promise<McpClient> | undefined) => {
    if (client === last) client = undefined;
    last?.then((open) => open.close()).catch(() => {});
  };
  const close = () => end(client);
  const headers = async (): Promise<Record<string, string>> => {
    const token = await known.token(target);
    return token ? { authorization: `Bearer ${token}` } : {};
  };
  const open = () => {
    if (client) return client;
    const next = connectMcp((listener) => openServerAddress({ url: address, headers }, listener), {
      ended: () => end(next),
    });
    client = next;
    return next;
  };
  /** What goes wrong between us and the service, in words for agent and user. `changes`: it may have been done all the same. */
  const ask = async <T>(
    work: (server: McpClient) => Promise<T>,
    { changes = false, again = true } = {},
  ): Promise<T> => {
    const connection = open();
    let begun = false;
    try {
      const server = await connection;
      begun = true;
      return await work(server);
    } catch (error) {
      const isLate = error instanceof Error && error.name === 'TimeoutError';
      if (!isLate && !(error instanceof McpError)) throw error;
      const { challenge, forgotten, undone } = error instanceof McpError ? error.about : {};
      const retries = forgotten && again;
      // The service's own word, which says nothing against the connection.
      if (undone === 'refused' && begun && !retries) throw new AppFailure(error.message);
      end(connection);
      if (challenge !== undefined) {
        await known.forget(target);
        throw new AppFailure(`${name} no longer lets Varnok in. The user has to reconnect it.`, 'expired');
      }
      if (retries) return ask(work, { changes, again: false });
      const said = isLate ? 'It did not answer in time.' : error.message;
      if (!begun || !changes || undone || forgotten) throw new AppFailure(`${name}: ${said}`, 'unavailable');
      throw new AppFailure(
        `${name}: ${said} It may have been done all the same: look before you try again.`,
        'uncertain',
      );
    }
  };

  const action = (tool: McpTool): AppAction => ({
    name: actionName(id, tool.name),
    description: tool.description,
    parameters: tool.inputSchema,
    ...(tool.readOnly ? {} : { write: true }),
    run: (input) =>
      ask(
        async (server) => {
          const { content, failed } = await server.call(tool.name, input, { signal: AbortSignal.timeout(CALL_MS) });
          const text = content.map(textOf).join('\n\n');
          if (failed) throw new AppFailure(text || `${name} could not do this.`);
          return text;
        },
        { changes: !tool.readOnly },
      ),
  });

  return {
    id,
    name,
    description,
    examples,
    ...(logos && { logo: new URL(`/api/${id}`, logos).href }),
    async actions(key) {
      // Before the sign-in there is nobody to ask.
      if (key === undefined) return [];
      return ask(async (server) => server.tools.map(action));
    },
    async signIn(done) {
      const { url } = await known.begin(target, (isSignedIn) => {
        // The old connection still has the old account.
        close();
        done(isSignedIn ? { key: KEY } : undefined);
      });
      return { url, cancel: () => known.cancel(name) };
    },
    accepts: () => known.has(target),
    async signOut() {
      close();
      await known.forget(target);
    },
    close,
  };
}

/** Milliseconds for one action. */
const CALL_MS = 120_000;

/** LINEAR_CREATE_ISSUE, whether the tool is called create_issue or linear-create-issue. */
function actionName(id: string, tool: string): string {
  const words = tool.toUpperCase().replace(/[^A-Z0-9]+/g, '_');
  const prefix = `${id.toUpperCase()}_`;
  return words.startsWith(prefix) ? words : prefix + words;
}

function textOf(part: ToolContent): string {
  return part.type === 'text' ? part.text : '(A picture that can’t be shown here.)';
}
