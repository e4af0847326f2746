import { isAbsolute } from 'node:path';
import type { CodePaths } from '@varnok/common/code-paths';
import { conversationWorkspaces, isManagedWorktree } from '@varnok/common/conversation-workspaces';
import type { DesktopCanvas } from '../canvas/desktop-canvas';
import type { Computer } from '../computer/task';
import { isPageMethod } from '../shared/code-requests';
import { isRecord } from '../shared/values';
import type { CodeHosts } from './code-hosts';
import { createComputerSends } from './computer-sends';
import { type Folders, readFolder, readFolders } from './folders';

export interface CodeGateOptions {
  code: Pick<CodeHosts, 'call' | 'passOn'>;
  folders: Pick<Folders, 'allowedFolder' | 'register'>;
  paths: CodePaths;
  canvas: Pick<DesktopCanvas, 'attachProject'>;
  computer: Computer;
  /** The preference to let every message start computer use. */
  computerAuto: () => boolean;
  /** Called for each message that the Code host has accepted. */
  accepted: () => void;
  platform?: NodeJS.Platform;
}

type Params = Record<string, unknown>;

const MESSAGES = new Set(['session.send', 'session.queue', 'session.command', 'conversations.enqueue']);
/** An application has to be connected first: the message is still the user's draft. */
const isHeldBack = (answer: unknown) => isRecord(answer) && answer.appIssue !== undefined;

/** Answers `code:call`: admits a request by method, parameters and folder, then passes it on. */
export function createCodeGate(options: CodeGateOptions): (method: unknown, params?: unknown) => Promise<unknown> {
  const { code, folders, paths, canvas, computer, computerAuto, platform = process.platform } = options;
  const workspaces = conversationWorkspaces(paths);
  const computerSends = createComputerSends({ code, computer });

  /** Agents work without the canvas when it can't be attached; the next request tries again. */
  const attachCanvas = (directory: unknown): Promise<void> =>
    typeof directory === 'string' ? canvas.attachProject(directory, code.call).catch(() => {}) : Promise.resolve();

  async function makeConversation(method: 'conversations.draft' | 'conversations.create'): Promise<string> {
    const directory = await code.call(method);
    if (typeof directory !== 'string' || !isAbsolute(directory) || !workspaces.isInternal(directory)) {
      throw new Error('Invalid conversation directory');
    }
    folders.register(directory);
    return directory;
  }

  async function makeWorktree(params: Params): Promise<unknown> {
    const result = await code.passOn('project.worktree', params);
    const folder = readFolder(result);
    if (!folder || !isManagedWorktree(paths.data, folder.directory)) throw new Error('Invalid worktree directory');
    folders.register(folder.directory, folder.project);
    return result;
  }

  async function listConversations(): Promise<unknown> {
    const rows = await code.call('conversations.list');
    for (const { directory, project } of readFolders(rows)) folders.register(directory, project);
    return rows;
  }

  async function send(params: Params): Promise<unknown> {
    await attachCanvas(params.directory);
    await computer.settled();
    const withComputer = params.computer === true || (platform === 'win32' && computerAuto());
    return withComputer ? computerSends.message(params) : code.passOn('session.send', params);
  }

  const call = async (method: unknown, given?: unknown): Promise<unknown> => {
    if (!isPageMethod(method)) throw new Error('Unknown Code request');
    if (given !== undefined && (!isRecord(given) || Array.isArray(given))) throw new Error('Invalid Code request');
    const params: Params = given ?? {};
    const { directory } = params;
    if (directory !== undefined && !folders.allowedFolder(directory)) {
      throw new Error('Open this folder in Varnok Code first');
    }
    switch (method) {
      case 'conversations.draft':
      case 'conversations.create':
        return makeConversation(method);
      case 'project.worktree':
        return makeWorktree(params);
      case 'conversations.list':
        return listConversations();
      case 'project.open':
        void attachCanvas(directory);
        break;
      case 'session.send':
        return send(params);
      case 'session.queue':
        await computer.settled();
        break;
      case 'session.interrupt':
        if (typeof directory === 'string') computer.stopSession(directory, params.session);
        break;
      case 'session.command':
        if (params.name === 'goal' && params.computer === true) return computerSends.goal(params);
        break;
    }
    return code.passOn(method, params);
  };
  return async (method, given) => {
    const answer = await call(method, given);
    if (MESSAGES.has(String(method)) && !isHeldBack(answer)) options.accepted();
    return answer;
  };
}
