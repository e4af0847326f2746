/*
 * Serves the account methods over standard input and output, one line in and one line out. No line
 * waits for the one before it, so `account.loginCancel` gets through while `account.loginWait` is
 * still open. Answers can therefore leave in another order than the requests came, and the `id`
 * pairs them.
 */
import { createLineReader } from '@varnok/common/line-reader';
import { SERVICE_ORIGIN } from '@varnok/desktop/shared/service-records';
import { isRecord, messageOf } from '@varnok/desktop/shared/values';
import { createAccountMethods } from './account';
import { createAccountService } from './device-sign-in';
import { sessionFile } from './session-file';

/** The account core: takes one JSON-RPC request a line and ends with its input. */
const { origin } = new URL(process.env.VARNOK_DESKTOP_API || SERVICE_ORIGIN);
const methods = createAccountMethods({ service: createAccountService(origin), origin, file: sessionFile() });

async function answer(line: string): Promise<void> {
  let request: unknown;
  try {
    request = JSON.parse(line);
  } catch {
    return;
  }
  // A request without an `id` could not be answered, so it is not run either.
  if (!isRecord(request) || request.id === undefined) return;
  const { id, method } = request;
  let outcome: object;
  try {
    // Looks at own entries only, so a name such as `toString` is not found.
    const run = Object.entries(methods).find(([name]) => name === method)?.[1];
    if (!run) throw new Error('This request is not known.');
    outcome = { result: await run() };
  } catch (error) {
    outcome = { error: { code: -32000, message: messageOf(error) } };
  }
  process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, ...outcome })}\n`);
}

process.stdin.on(
  'data',
  createLineReader((line) => void answer(line)),
);
process.stdin.on('end', () => process.exit());
process.stdout.on('error', () => process.exit());
