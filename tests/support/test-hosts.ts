import { mkdtemp, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ScriptedStep } from '@varnok/code-cli/agent/scripted-model';
import type { CodeViewEvent, ToolPart } from '@varnok/desktop/shared/session-records';
import { afterEach, beforeEach } from 'vitest';
import { type CodeHostProcess, type HostOptions, removeCodeHost, startCodeHost } from './code-host';

/* For a file of tests that start Code hosts: each test has a project folder of its own, and nothing is left running. */

export let folder: string;
const hosts: CodeHostProcess[] = [];
beforeEach(async () => {
  folder = await realpath(await mkdtemp(join(tmpdir(), 'varnok-project-')));
});
afterEach(async () => {
  for (const host of hosts.splice(0)) await removeCodeHost(host);
  await rm(folder, { recursive: true, force: true });
});

export async function startHost(options?: HostOptions): Promise<CodeHostProcess> {
  const host = await startCodeHost(options);
  hosts.push(host);
  return host;
}

/** Steps whose words come all at once, unless they say otherwise. */
export const atOnce = (steps: readonly ScriptedStep[]): ScriptedStep[] => steps.map((step) => ({ pace: 0, ...step }));

/** The tool calls of a session, the first one first. */
export const tools = ({ view }: CodeViewEvent): ToolPart[] =>
  view.messages
    .toReversed()
    .flatMap((message) => (message.type === 'assistant' ? message.content.filter((part) => part.type === 'tool') : []));
