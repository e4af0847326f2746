import type { WebSocket } from 'ws';
import { type BridgeMessage, receiver, send } from './bridge-frames';

/** Answers one channel; `alive` tells whether the asking document is still there. */
export type ChannelHandler = (alive: () => boolean, ...values: unknown[]) => unknown;

export interface BridgeSocket {
  /** Takes the connection of a new document; the one before is over. */
  accept(socket: WebSocket): void;
  handle(channel: string, handler: ChannelHandler): void;
  send(channel: string, values: readonly unknown[]): void;
  readonly waitingBytes: number;
}

/** The shell's end of the bridge: what is sent arrives in that order, answers and events alike. */
export function bridgeSocket(): BridgeSocket {
  const handlers = new Map<string, ChannelHandler>();
  let current: WebSocket | undefined;

  async function answer(socket: WebSocket, { id, channel, value }: BridgeMessage): Promise<void> {
    const handler = handlers.get(channel);
    try {
      if (!handler || !Array.isArray(value)) throw new Error(`Nothing answers ${channel}`);
      const result = await handler(() => socket === current && socket.readyState === socket.OPEN, ...value);
      write(socket, { kind: 'answer', id, channel, value: result });
    } catch (error) {
      write(socket, { kind: 'failure', id, channel, value: rejection(channel, error) });
    }
  }

  return {
    accept(socket) {
      current?.close();
      current = socket;
      const take = receiver();
      socket.on('message', (data) => {
        const message = take(data as Buffer);
        if (message?.kind === 'request') void answer(socket, message);
      });
      // A page that goes away in the middle of a message.
      socket.on('error', () => socket.terminate());
      socket.on('close', () => {
        if (socket === current) current = undefined;
      });
    },
    handle(channel, handler) {
      handlers.set(channel, handler);
    },
    send(channel, values) {
      if (current) write(current, { kind: 'event', id: 0, channel, value: values });
    },
    get waitingBytes() {
      return current?.bufferedAmount ?? 0;
    },
  };
}

/** The page strips all up to the error's own text. */
function rejection(channel: string, error: unknown): string {
  return `Error invoking remote method '${channel}': ${String(error)}`;
}

function write(socket: WebSocket, message: BridgeMessage): void {
  if (socket.readyState === socket.OPEN) send(socket, message);
}
