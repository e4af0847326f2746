import type { Application } from '../host/application-host';

export interface CodeHostCommand {
  command: string;
  args: readonly string[];
  env: NodeJS.ProcessEnv;
}

/** How this build starts the Code host; fails when a development build finds no Code release. */
export function codeHostCommand(
  _app: Pick<Application, 'packaged' | 'folder' | 'resources'>,
  _platform: NodeJS.Platform = process.platform,
): CodeHostCommand {
  throw new Error('Not available');
}

/** Client of one Code host process, which starts with it. After the process has ended every call fails. */
export class CodeHost {
  constructor(
    _start: CodeHostCommand,
    _onEvent: (name: string, data: unknown) => void,
    _onExit: (wasReady: boolean) => void,
  ) {
    throw new Error('Not available');
  }
  call(_method: string, _params: Record<string, unknown> = {}): Promise<unknown> {
    throw new Error('Not available');
  }
  /** Ends the host's input; kills a host that does not follow. */
  close(): Promise<void> {
    throw new Error('Not available');
  }
}
