import { proposeConnection, question } from '../agent/questions';
import { appProvider } from '../extensions/app-tools';
import { skillProvider } from '../extensions/skill-tools';
import { goalTool } from '../sessions/goals';
import { subagentTool } from '../sessions/subagents';
import { namedFiles } from '../workspace/worktrees';
import { browserProvider } from './browser-actions';
import { editFile, patchFiles, writeFile } from './change-files';
import { todoWrite } from './plan';
import { readFile } from './read-file';
import { runCommand } from './run-command';
import { findFiles, searchFiles } from './search-files';
import { desktopServers, userServers } from './server-tools';
import type { Tool, ToolProvider, ToolScope } from './tool';
import { fetchPage } from './web-pages';

/*
 * The tools a session's agent can call.
 *
 * Further tools (MCP servers, the canvas, the browser, skills, apps) come from
 * providers: write a `ToolProvider` (`tool.ts`) in a file of its own and add it to
 * `providers` below, one import and one line. A provider is asked before every
 * model step, so its tools may come and go while a session runs; what needs the
 * running host (connections, attached servers) lives in a `perHost` instance. A
 * provider that fails contributes nothing to that step.
 */

const ownTools: ToolProvider = {
  tools: ({ session }) => [
    readFile,
    findFiles,
    searchFiles,
    editFile,
    writeFile,
    patchFiles,
    runCommand,
    fetchPage,
    todoWrite,
    question,
    proposeConnection,
    ...(session.records.goal?.status === 'active' ? [goalTool] : []),
    // A subagent works alone.
    ...(session.records.parent ? [] : [subagentTool]),
  ],
};

export const providers: ToolProvider[] = [
  ownTools,
  namedFiles,
  skillProvider,
  browserProvider,
  appProvider,
  desktopServers,
  userServers,
];

/** Some servers refuse requests with more. The user's own servers come last. */
const MAX_TOOLS = 128;

/** All tools for the next model step; the first of a name counts. */
export async function toolsFor(scope: ToolScope): Promise<Map<string, Tool>> {
  const lists = await Promise.all(scope.host.providers.map((provider) => orNothing(() => provider.tools?.(scope))));
  const plan = scope.session.records.mode === 'plan';
  const table = new Map<string, Tool>();
  for (const tool of lists.flatMap((list) => list ?? [])) {
    if (table.size < MAX_TOOLS && !(plan && tool.changes) && !table.has(tool.name)) table.set(tool.name, tool);
  }
  return table;
}

/** What the providers add to the instructions. */
export async function providerInstructions(scope: ToolScope): Promise<string[]> {
  const texts = await Promise.all(
    scope.host.providers.map((provider) => orNothing(() => provider.instructions?.(scope))),
  );
  return texts.filter((text): text is string => Boolean(text));
}

async function orNothing<T>(ask: () => T | Promise<T>): Promise<T | undefined> {
  try {
    return await ask();
  } catch (error) {
    console.error(error instanceof Error ? error.message : error);
    return undefined;
  }
}
