import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { delimiter, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

const RESTART_MS = 1000;
/** How long a connection waits for a service that starts again. */
const WAIT_MS = 10_000;
/** How long it may take to store what it still writes. */
const END_MS = 3000;

/**
 * Starts the hosted service of this computer, unless another one is named, and keeps it running as
 * long as this process. `variables` tell the application where it is.
 */
export async function startLocalService(programs) {
  const { VARNOK_DESKTOP_API: named, VARNOK_LOCAL_SERVICE: last } = process.env;
  // After an update the application is started by the one before it, whose service has ended.
  if (named && named !== last) return { variables: {}, restart: () => {}, end: async () => {} };
  let service;
  let isOver = false;
  const { origin, preview } = await new Promise((resolve) => {
    let ready = false;
    const ports = keepPorts();
    const start = () => {
      service = spawn(process.execPath, [join(programs, 'service.js')], {
        stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
        env: { ...process.env, VARNOK_KEPT_PORTS: JSON.stringify(ports.origins) },
      });
      service.on('message', (message, server) => {
        if (server) return ports.keep(message, server);
        ports.serve(service);
        ready = true;
        resolve(message);
      });
      service.on('exit', () => {
        ports.serve(undefined);
        if (isOver) return;
        // It comes back at the same address.
        if (ready) return setTimeout(start, RESTART_MS);
        console.error('The local service did not start; see above.');
        process.exit(1);
      });
    };
    start();
  });
  const names = ['VARNOK_DESKTOP_API', 'VARNOK_ACCOUNT_URL', 'VARNOK_LOCAL_SERVICE'];
  const variables = Object.fromEntries(names.map((name) => [name, origin]));
  return {
    variables: { VARNOK_PREVIEW_URL: preview, ...variables },
    restart: () => service.kill(),
    /** The ports are free with this process; by then the service must no longer write, for the next one may. */
    async end() {
      isOver = true;
      if (service.kill()) await Promise.race([once(service, 'exit'), wait(END_MS)]);
    },
  };
}

/**
 * Ports of the service stay taken while it starts again: another program there would be sent passwords
 * and tokens. Connections wait meanwhile.
 */
function keepPorts() {
  const origins = {};
  const waiting = [];
  let service;
  const passOn = () => {
    if (!service?.connected) return;
    // What an ending service takes along fails for whoever asked.
    for (const { name, socket } of waiting.splice(0)) if (!socket.destroyed) service.send(name, socket, {}, () => {});
  };
  return {
    origins,
    keep({ keep: name, origin }, server) {
      origins[name] = origin;
      server.pauseOnConnect = true;
      server.on('connection', (socket) => {
        const entry = { name, socket };
        waiting.push(entry);
        passOn();
        const giveUp = () => {
          if (waiting.includes(entry)) socket.destroy();
        };
        setTimeout(giveUp, WAIT_MS).unref();
      });
    },
    /** Nothing while there is none. */
    serve(next) {
      service = next;
      passOn();
    },
  };
}

/** Runs the built application with its local service, and ends with it. */
export async function runApplication(programs) {
  forgetNpm();
  // Both at once; the shell hears of the service before it needs it, and quits when this process is gone.
  const shell = spawn(process.execPath, [join(programs, 'desktop.js'), ...process.argv.slice(2)], {
    stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
  });
  for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => shell.kill(signal));
  let service;
  shell.on('exit', async (code) => {
    await service?.end();
    process.exit(code ?? 1);
  });
  service = await startLocalService(programs);
  if (shell.connected) shell.send(service.variables);
}

/** What `npm start` adds for its scripts must not reach the programs of the user's own projects. */
function forgetNpm() {
  const { env } = process;
  if (!env.npm_execpath) return;
  for (const name of Object.keys(env)) {
    if (/^npm_/i.test(name) || ['INIT_CWD', 'NODE', 'COLOR'].includes(name)) delete env[name];
  }
  const folders = (env.PATH ?? '').split(delimiter);
  const first = folders.findIndex((folder) => !/[\\/](?:node_modules[\\/]\.bin|node-gyp-bin)$/.test(folder));
  env.PATH = folders.slice(Math.max(0, first)).join(delimiter);
}
