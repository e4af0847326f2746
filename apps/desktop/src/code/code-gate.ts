import type { CodePaths } from '@varnok/code-cli/shared/code-paths';
import type { DesktopCanvas } from '../canvas/desktop-canvas';
import type { Computer } from '../computer/task';
import type { CodeHosts } from './event-routing';
import type { Folders } from './folders';

export interface CodeGateOptions {
  code: Pick<CodeHosts, 'call'>;
  folders: Pick<Folders, 'allowedFolder' | 'register'>;
  paths: CodePaths;
  canvas: DesktopCanvas;
  computer: Computer;
  /** The preference to let every message start computer use. */
  computerAuto(): boolean;
  platform?: NodeJS.Platform;
}

/** Answers `code:call`: admits a request by method, parameters and folder, then passes it on. */
export function createCodeGate(_options: CodeGateOptions): (method: unknown, params?: unknown) => Promise<unknown> {
  throw new Error('Not available');
}
