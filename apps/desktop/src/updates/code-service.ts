import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { isRecord } from '../shared/values';

/** The Code service runs in the background and may serve other programs too; `state` is its folder in the Code home. */
export interface CodeService {
  /** Has it work, or clients beyond our own? */
  codeServiceBusy(ownClients: number): Promise<boolean>;
  /** Stops it when it is idle. True: nothing stands in the way of an update. */
  releaseCodeService(log: (line: string) => void): Promise<boolean>;
}

/** Tasks at work and connected clients; "silent" when it took the request and did not answer in time. */
type Info = { running: number; clients: number } | 'silent' | undefined;

const INFO_LIMIT_MS = 1500;
const STOP_LIMIT_MS = 3000;
const STOP_LOOKS = 50;
const STOP_LOOK_MS = 100;

export function createCodeService(state: string): CodeService {
  async function ask(path: string, method: string, limit: number): Promise<Response | undefined> {
    const service = await readRegistration(join(state, 'service.json'));
    if (!service) return undefined;
    const headers = { authorization: `Bearer ${service.password}` };
    const answer = await fetch(new URL(path, service.control), { method, headers, signal: AbortSignal.timeout(limit) });
    if (answer.ok) return answer;
    await answer.body?.cancel();
    return undefined;
  }

  async function info(): Promise<Info> {
    try {
      const answer = await ask('/v1/info', 'GET', INFO_LIMIT_MS);
      const value: unknown = await answer?.json();
      return isRecord(value) ? { running: Number(value.running) || 0, clients: Number(value.clients) || 0 } : undefined;
    } catch (error) {
      // A busy service may be slow to answer; one that is gone refuses the connection.
      return error instanceof Error && error.name === 'TimeoutError' ? 'silent' : undefined;
    }
  }

  return {
    async codeServiceBusy(ownClients) {
      const now = await info();
      return now === 'silent' || (now !== undefined && (now.running > 0 || now.clients > ownClients));
    },
    async releaseCodeService(log) {
      const refuse = (reason: string) => {
        log(`update waits: Code service ${reason}`);
        return false;
      };
      const now = await info();
      if (!now) return true;
      if (now === 'silent') return refuse('does not answer');
      if (now.running > 0 || now.clients > 0) {
        return refuse(`in use (${now.running} running, ${now.clients} clients)`);
      }
      const stopped = await ask('/v1/stop', 'POST', STOP_LIMIT_MS).catch(() => undefined);
      if (!stopped) return refuse('did not stop');
      await stopped.body?.cancel();
      for (let i = 0; i < STOP_LOOKS; i++) {
        if (!(await info())) return true;
        await wait(STOP_LOOK_MS);
      }
      return refuse('still running');
    },
  };
}

async function readRegistration(file: string): Promise<{ control: string; password: string } | undefined> {
  try {
    const value: unknown = JSON.parse(await readFile(file, 'utf8'));
    const { control, password } = isRecord(value) ? value : {};
    if (typeof control !== 'string' || typeof password !== 'string') return undefined;
    const { protocol, hostname, port } = new URL(control);
    // Anything else would hand the password to another machine.
    return protocol === 'http:' && hostname === '127.0.0.1' && port ? { control, password } : undefined;
  } catch {
    return undefined;
  }
}
