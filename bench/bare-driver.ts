import WebSocket from 'ws';

/** Drives a page by the DevTools protocol and follows nothing that passes there, which would cost more than what is measured. */
export interface BareDriver {
  send(method: string, params?: object): Promise<unknown>;
  evaluate<T>(expression: string): Promise<T>;
  close(): void;
}

export async function driveBare(port: number): Promise<BareDriver> {
  const targets = (await (await fetch(`http://127.0.0.1:${port}/json`)).json()) as {
    type: string;
    webSocketDebuggerUrl: string;
  }[];
  const address = targets.find(({ type }) => type === 'page')?.webSocketDebuggerUrl;
  if (!address) throw new Error('The window has no page');
  const socket = new WebSocket(address, { perMessageDeflate: false });
  await new Promise<void>((resolve) => socket.once('open', () => resolve()));
  const waiting = new Map<number, (answer: { result?: unknown }) => void>();
  socket.on('message', (data) => {
    const message = JSON.parse(String(data)) as { id: number; result?: unknown };
    waiting.get(message.id)?.(message);
    waiting.delete(message.id);
  });
  let last = 0;
  const driver: BareDriver = {
    async send(method, params = {}) {
      const id = ++last;
      const answer = new Promise<{ result?: unknown }>((resolve) => waiting.set(id, resolve));
      socket.send(JSON.stringify({ id, method, params }));
      return (await answer).result;
    },
    async evaluate<T>(expression: string) {
      const answer = await driver.send('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true });
      return (answer as { result: { value: T } }).result.value;
    },
    close: () => socket.close(),
  };
  return driver;
}
