import { appMethods } from './extensions/apps';
import { canvasMethods } from './extensions/canvas-tools';
import { mcpMethods } from './extensions/mcp-servers';
import { serverMethods } from './extensions/server-tools';
import { catalogMethods } from './extensions/skill-catalog';
import { skillMethods } from './extensions/skills';
import type { CodeHost } from './host/code-host';
import { type Method, type MethodGroup, method, none } from './host/method';
import { hostMethods } from './requests/host-methods';
import { sessionMethods } from './requests/session-methods';
import { browserMethods } from './tools/browser-actions';
import { terminalMethods } from './workspace/terminals';
import { versionControlMethods } from './workspace/version-control';
import { worktreeMethods } from './workspace/worktrees';

/*
 * Everything the host can be asked.
 *
 * To add a request, describe it in the desktop's `shared/code-requests.ts` and answer
 * it in a `MethodGroup` (`method.ts`) beside what it serves; a new group is one import
 * and one line here. `method(params, answer)` reads the parameters with a schema and
 * gives the answer the running host; state of its own (terminals, connections) lives in
 * a `perHost` instance (`code-host.ts`). A thrown error's message is shown to the user
 * as it is.
 */

/** Admitted by the shell, but asked by nobody. */
const unused = {
  'models.efforts': method(none, () => []),
  'project.sessions': method(none, () => []),
  'session.cancelSend': method(none, () => null),
  'skills.create': method(none, () => null),
} satisfies MethodGroup;

const methods: Required<MethodGroup> = {
  ...unused,
  ...hostMethods,
  ...sessionMethods,
  ...terminalMethods,
  ...versionControlMethods,
  ...worktreeMethods,
  ...mcpMethods,
  ...skillMethods,
  ...catalogMethods,
  ...appMethods,
  ...canvasMethods,
  ...serverMethods,
  ...browserMethods,
};
const byName: ReadonlyMap<string, Method> = new Map(Object.entries(methods));

export async function answerRequest(host: CodeHost, name: string, params: unknown): Promise<unknown> {
  const answer = byName.get(name);
  if (!answer) throw new Error(`This version of Varnok Code can’t answer “${name}”.`);
  return answer(host, params ?? {}, name);
}
