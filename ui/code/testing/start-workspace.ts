import '@varnok/shell/testing/set-up';
import { persistent } from '@varnok/shell/lib/storage';
import { afterEach, beforeEach, expect } from 'vitest';
import { createWorkspace, type Workspace } from '../create-workspace';
import type { ActiveConversation } from '../workspace/current-session';

let stop: (() => void) | undefined;
beforeEach(() => {
  localStorage.clear();
  sessionStorage.clear();
});
afterEach(endVisit);

/** The user goes to another product. */
export function endVisit() {
  stop?.();
  stop = undefined;
}

/** A workspace without its page, where the user left it; it ends with the test. */
export async function startWorkspace(active?: ActiveConversation): Promise<Workspace> {
  if (active) persistent.writeJson('varnok-code-active', active);
  const workspace = createWorkspace();
  stop = workspace.start();
  await expect.poll(() => workspace.store.getState().starting).toBe(false);
  return workspace;
}
