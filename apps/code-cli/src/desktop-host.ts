import { createLineReader } from '@varnok/common/line-reader';
import { withoutKey } from '@varnok/common/model-errors';
import { sentence } from '@varnok/common/sentence';
import { isRecord } from '@varnok/desktop/shared/values';
import { answerRequest } from './answer-request';
import { openCodeHost } from './open-host';

/** How long the last writes may take once the input has ended. */
const END_MS = 4000;

/** Serves the desktop over standard input and output, one JSON object a line, until the input ends. */
export async function runDesktopHost(programs: string): Promise<void> {
  const write = (message: object) => {
    let line: string;
    try {
      line = JSON.stringify(message);
    } catch (error) {
      // Longer than a text can be. Better one line less than no host.
      return console.error(error instanceof Error ? error.message : error);
    }
    process.stdout.write(line);
    process.stdout.write('\n');
  };
  // One task that nobody waits for must not take all others with it.
  process.on('unhandledRejection', (error) => console.error(error));
  process.on('uncaughtException', (error) => {
    // The last line is what the desktop shows; by itself Node would end with its version.
    console.error(`${error.stack ?? ''}\nVarnok Code had to stop: ${sentence(error)}`);
    process.exit(1);
  });
  // The reader has gone; the end of the input follows.
  process.stdout.on('error', () => {});
  const { host, end } = await openCodeHost({
    programs,
    emit: (event, data) => write({ event, data }),
    waitingBytes: () => process.stdout.writableLength,
  });

  const answer = async (line: string) => {
    const request = readRequest(line);
    if (!request) return;
    const { id, method, params } = request;
    try {
      // Without a value the member drops out, and the call completes with nothing.
      write({ id, result: await answerRequest(host, method, params) });
    } catch (error) {
      write({ id, error: withoutKey(sentence(error), host.models.key) });
    }
  };
  process.stdin.on(
    'data',
    createLineReader((line) => void answer(line)),
  );
  const leave = () => {
    setTimeout(() => process.exit(0), END_MS).unref();
    end().then(
      () => process.exit(0),
      () => process.exit(1),
    );
  };
  process.stdin.on('end', leave);
  // Commands have groups of their own, so a signal to this one wouldn't reach them.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, leave);
  write({ event: 'ready' });
  await host.waitingSends.send();
}

function readRequest(line: string): { id: number; method: string; params: unknown } | undefined {
  try {
    const request: unknown = JSON.parse(line);
    if (!isRecord(request) || typeof request.id !== 'number' || typeof request.method !== 'string') return undefined;
    return { id: request.id, method: request.method, params: request.params };
  } catch {
    return undefined;
  }
}
