import { goalTool } from './agent/goals';
import { proposeConnection, question } from './agent/questions';
import { subagentTool } from './agent/subagents';
import { appProvider } from './extensions/app-tools';
import { canvasProvider } from './extensions/canvas-tools';
import { computerProvider, userServers } from './extensions/server-tools';
import { skillProvider } from './extensions/skill-tools';
import { browserProvider } from './tools/browser-actions';
import { editFile, patchFiles, writeFile } from './tools/change-files';
import { todoWrite } from './tools/plan';
import { readFile } from './tools/read-file';
import { runCommand } from './tools/run-command';
import { findFiles, searchFiles } from './tools/search-files';
import type { ToolProvider } from './tools/tool';
import { fetchPage } from './tools/web-pages';
import { namedFiles } from './workspace/worktrees';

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
  canvasProvider,
  computerProvider,
  userServers,
];
