import { bridge, raise } from '@varnok/shell/testing/stub-bridge';
import '@varnok/shell/tokens.css';
import '@varnok/shell/base.css';
import { TerminalView } from '@varnok/shell/kit/terminal-view';
import { base64ToBytes, bytesToBase64 } from '@varnok/shell/lib/base64';
import { createRoot } from 'react-dom/client';
import type { TerminalFigures } from '../terminal';

/** What the host gathers into one event, and how often a fast program fills it. */
const PART = 256 * 1024;
const EVERY_MS = 16;

/** Rows that the plain element shows. */
const ROWS = 48;

const nextFrame = () => new Promise<number>(requestAnimationFrame);

/** Lines with colours, as a build or a listing writes them. */
function output(): string {
  let text = '';
  for (let line = 0; text.length < PART; line += 1) {
    text += `\x1b[32m[${line}]\x1b[0m compiled src/components/part-${line}.tsx in \x1b[1m${line % 90} ms\x1b[0m\r\n`;
  }
  return text;
}

/** Sends the output until its last line is seen; answers the milliseconds between two frames, and those at the end. */
async function flood(megabytes: number, send: (text: string) => void, isShown: (text: string) => boolean) {
  const part = output();
  const gaps: number[] = [];
  let last = await nextFrame();
  let sent = 0;
  let ended = 0;
  const timer = setInterval(() => {
    send(part);
    sent += PART;
    if (sent < megabytes * 1e6) return;
    clearInterval(timer);
    send('the end');
    ended = performance.now();
  }, EVERY_MS);
  while (!isShown('the end')) {
    const now = await nextFrame();
    gaps.push(now - last);
    last = now;
  }
  const behind = performance.now() - ended;
  gaps.sort((a, b) => a - b);
  return { p99: gaps[Math.floor((gaps.length - 1) * 0.99)] ?? 0, behind };
}

async function measure(megabytes: number): Promise<TerminalFigures> {
  createRoot(document.getElementById('root') ?? document.body).render(
    <div style={{ width: 520, height: 800 }}>
      <TerminalView id="t" visible toggle={() => undefined} />
    </div>,
  );
  const encoded = new Map<string, string>();
  const event = (text: string) => {
    const known = encoded.get(text) ?? JSON.stringify({ id: 't', data: bytesToBase64(new TextEncoder().encode(text)) });
    encoded.set(text, known);
    return JSON.parse(known);
  };
  const send = (text: string) => raise(bridge.code.onEvent, 'terminal.data', event(text));
  // The first output draws the terminal and warms it up.
  send(output());
  await new Promise((resolve) => setTimeout(resolve, 1000));
  const screen = document.querySelector('.xterm-rows');
  const terminal = await flood(megabytes, send, (text) => screen?.textContent?.includes(text) ?? false);

  const plain = document.body.appendChild(document.createElement('pre'));
  const show = (text: string) => {
    const words = new TextDecoder().decode(base64ToBytes(event(text).data));
    plain.textContent = words.split('\r\n').slice(-ROWS).join('\n');
  };
  const bare = await flood(megabytes, show, (text) => plain.textContent === text);
  return { ratio: terminal.p99 / bare.p99, behind: terminal.behind };
}
Object.assign(window, { measure });
