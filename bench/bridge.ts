import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { openTestWindow } from '@varnok/desktop/host/test-window';
import { WebSocketServer } from 'ws';
import { medianRatio } from './measure';

interface BridgeFigures {
  /** How many times longer a small request and its answer take than an echo of a bare WebSocket. */
  ratio: number;
  /** Of ten thousand events sent in a row, those that did not arrive in their place. */
  lost: number;
  /** Milliseconds until the last of them was there. */
  time: number;
}

const EVENTS = 10_000;
const ROUNDS = 20;
const REQUESTS = 300;

/** A small page in the application's window; its other end and the bare echo share this process. */
export async function measureBridge(): Promise<BridgeFigures> {
  const echo = new WebSocketServer({ port: 0, host: '127.0.0.1', perMessageDeflate: false });
  await once(echo, 'listening');
  echo.on('connection', (socket) => socket.on('message', (data) => socket.send(data)));
  const { port } = echo.address() as AddressInfo;
  const numbers = [port, ROUNDS, REQUESTS].join();
  const page = `<!doctype html><p>Test<script>onload = () => setTimeout(() => (${work})(${numbers}), 300)</script>`;
  const { host, main, end } = await openTestWindow({
    serve: () => new Response(page, { headers: { 'content-type': 'text/html' } }),
  });
  try {
    host.pages.handle('echo', (_sender, value) => value);
    host.pages.handle('count', () => {
      for (let event = 0; event < EVENTS; event += 1) main.send('counted', event);
    });
    const [own, bare, events, time] = await new Promise<Awaited<ReturnType<typeof work>>>((resolve) => {
      host.pages.handle('result', (_sender, result) => resolve(result as Awaited<ReturnType<typeof work>>));
    });
    const inPlace = events.filter((event, at) => event === at).length;
    return { ratio: medianRatio(own, bare), lost: EVENTS - inPlace, time };
  } finally {
    echo.close();
    await end();
  }
}

/** Runs in the page, so that no driver of the browser is on the way. */
async function work(port: number, rounds: number, requests: number) {
  const { bridge } = window;
  const socket = new WebSocket(`ws://127.0.0.1:${port}`);
  socket.binaryType = 'arraybuffer';
  const message = new Uint8Array(32);
  const echo = () =>
    new Promise<void>((resolve) => {
      socket.onmessage = () => resolve();
      socket.send(message);
    });
  await new Promise((resolve) => {
    socket.onopen = resolve;
  });
  const timed = async (step: () => Promise<unknown>) => {
    const from = performance.now();
    for (let request = 0; request < requests; request += 1) await step();
    return performance.now() - from;
  };
  const own: number[] = [];
  const bare: number[] = [];
  for (let round = -2; round < rounds; round += 1) {
    const [bareTime, ownTime] = [await timed(echo), await timed(() => bridge.request('echo', 1))];
    // The first rounds only warm up.
    if (round < 0) continue;
    bare.push(bareTime);
    own.push(ownTime);
  }
  const events: unknown[] = [];
  const stop = bridge.on('counted', (event) => events.push(event));
  const from = performance.now();
  await bridge.request('count');
  const time = performance.now() - from;
  stop();
  const result = [own, bare, events, time] as const;
  await bridge.request('result', result);
  return result;
}
