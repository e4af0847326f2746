import type { ScriptedTurn } from '@varnok/code-cli/agent/scripted-model';
import { afterAll, afterEach, beforeAll } from 'vitest';
import { type CodeWorkspace, openCodeWorkspace } from './code-workspace';
import { startService, type TestService } from './service';

/* For a file of tests that each open a workspace of their own: one service, and nothing left running. */

let service: TestService;
let workspace: CodeWorkspace | undefined;
beforeAll(async () => {
  service = await startService();
});
afterEach(async () => {
  await workspace?.close();
  workspace = undefined;
});
afterAll(() => service.close());

export async function open(...turns: ScriptedTurn[]): Promise<CodeWorkspace> {
  workspace = await openCodeWorkspace(service, turns);
  return workspace;
}

/** Ends the application and starts it again with what it had kept. */
export async function restart(): Promise<CodeWorkspace> {
  workspace = await workspace?.restart();
  if (!workspace) throw new Error('No workspace is open');
  return workspace;
}
