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

  const close = () => {
    const last = client;
    client = undefined;
    last?.then((open) => open.close()).catch(() => {});
  };
  const headers = async (): Promise<Record<string, string>> => {
    const token = await known.token(target);
    return token ? { authorization: `Bearer ${token}` } : {};
  };
  const open = () => {
    client ??= connectMcp((listener) => openServerAddress({ url: address, headers }, listener), close);
    return client;
  };
  /** What goes wrong between us and the service, in words for agent and user. */
  const ask = async <T>(work: (server: McpClient) => Promise<T>): Promise<T> => {
    try {
      return await work(await open());
    } catch (error) {
      if (!(error instanceof McpError)) throw error;
      close();
      if (error.about.challenge === undefined) throw new AppFailure(`${name}: ${error.message}`, 'unavailable');
      await known.forget(target);
      throw new AppFailure(`${name} no longer lets Varnok in. The user has to reconnect it.`, 'expired');
    }
  };

  const action = (tool: McpTool): AppAction => ({
    name: actionName(id, tool.name),
    description: tool.description,
    parameters: tool.inputSchema,
    ...(tool.readOnly ? {} : { write: true }),
    run: (input) =>
      ask(async (server) => {
        const { content, failed } = await server.call(tool.name, input, { signal: AbortSignal.timeout(CALL_MS) });
        const text = content.map(textOf).join('\n\n');
        if (failed) throw new AppFailure(text || `${name} could not do this.`);
        return text;
      }),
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
