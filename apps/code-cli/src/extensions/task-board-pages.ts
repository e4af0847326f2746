/*
 * Serves the task board to the browser from a small local server and asks the user there whether
 * the app may use it. The server starts when an address is first needed, and every request must
 * carry the secret in its path. A GET shows a page; a POST changes the store and redirects to the
 * board. An access question waits under its own id until it is answered or cancelled, and its
 * callback then hands the result to whoever asked.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { html, type Markup } from '@varnok/common/markup';
import * as v from 'valibot';
import type { SignInResult } from './app';
import { readForm, sendPage } from './browser-page';
import { type BoardStore, newTask, type Task } from './task-board-store';

/** The board in the user's browser, and the question who may use it. */
export interface BoardPages {
  /** Where the board is for as long as the host runs. */
  address(): Promise<string>;
  /**
   * `done` is called at most once: with a new key when allowed, or with undefined when refused.
   * Cancelling drops the question without calling it.
   */
  askForAccess(done: (result: SignInResult) => void): Promise<{ url: string; cancel: () => void }>;
  close(): void;
}

export function openBoardPages(store: BoardStore): BoardPages {
  // Whoever knows the address may see the board, so nobody can guess it.
  const secret = randomBytes(24).toString('base64url');
  const questions = new Map<string, (result: SignInResult) => void>();
  let server: Promise<Server> | undefined;

  const origin = async () => {
    // The promise is kept, not just the server, so requests for the address during the start share
    // one server. Port 0 lets the system pick a free port, which is why the address is known only
    // after "listening".
    server ??= (async () => {
      const made = createServer((request, response) => {
        answer(request, response).catch(() => response.destroy());
      }).listen(0, '127.0.0.1');
      await once(made, 'listening');
      // An open board alone doesn't keep the process running.
      return made.unref();
    })();
    const address = (await server).address();
    if (!address || typeof address === 'string') throw new Error('The task board has no address.');
    return `http://127.0.0.1:${address.port}`;
  };

  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    const here = await origin();
    // The path starts with a slash, so the first piece is empty: "/s/access/7" gives key "s", page
    // "access" and id "7".
    const [, key, page = '', id = ''] = new URL(request.url ?? '/', here).pathname.split('/');
    // Another host name would let a foreign page read what comes back.
    if (key !== secret || `http://${request.headers.host}` !== here) return void response.writeHead(404).end();
    // Undefined for anything but a POST, and the branches below use that to tell showing a page
    // from acting on it.
    const form = request.method === 'POST' ? await readForm(request) : undefined;
    const board = `/${secret}/board`;
    // After a 303 the browser fetches the board with GET, so reloading the page doesn't send the
    // form again.
    const goTo = (address: string) => response.writeHead(303, { location: address }).end();
    if (page === 'access') {
      const done = questions.get(id);
      if (!done) return sendPage(response, 'This question is over', html`<p>Connect the app again in Varnok.</p>`);
      if (!form) return sendPage(response, 'Let Varnok Code use your task board?', accessQuestion());
      // Removed before anything is awaited, so a second click on the same form finds the question
      // over and can't create another key.
      questions.delete(id);
      if (form.get('answer') !== 'allow') {
        done(undefined);
        return sendPage(
          response,
          'Not connected',
          html`<p>Varnok Code can’t see your tasks. You can close this page.</p>`,
        );
      }
      const access = randomUUID();
      // The key is stored before it is handed out, so it is already known to the store when the
      // app first uses it.
      await store.change((old) => ({ ...old, keys: [...old.keys, access] }));
      done({ key: access, account: 'On this computer' });
      return goTo(board);
    }
    if (page !== 'board') return void response.writeHead(404).end();
    if (form) {
      await change(store, form);
      return goTo(board);
    }
    const { tasks, keys } = await store.read();
    sendPage(response, 'Task board', boardContent(tasks, keys.length > 0));
  };

  return {
    address: async () => `${await origin()}/${secret}/board`,
    async askForAccess(done) {
      const id = randomUUID();
      const url = `${await origin()}/${secret}/access/${id}`;
      questions.set(id, done);
      return { url, cancel: () => void questions.delete(id) };
    },
    close() {
      // Does nothing when the server was never started. close only stops new connections; those
      // the browser keeps open are ended by the second call.
      void server?.then((made) => {
        made.close();
        made.closeAllConnections();
      });
    },
  };
}

/**
 * Which fields a form brings decides what happens, and the order matters: the delete button sends
 * the task's id as well, so it must be checked before the id alone, which flips done. A form
 * without an id adds a task, and a title that newTask rejects leaves everything as it was.
 */
async function change(store: BoardStore, form: URLSearchParams): Promise<void> {
  const id = form.get('id');
  const added = v.safeParse(newTask, { title: form.get('title') });
  await store.change(({ tasks, keys }) => {
    // Drops all keys at once, so access ends for every earlier approval.
    if (form.has('revoke')) return { tasks, keys: [] };
    if (form.has('delete')) return { keys, tasks: tasks.filter((task) => task.id !== id) };
    if (id) return { keys, tasks: tasks.map((task) => (task.id === id ? { ...task, done: !task.done } : task)) };
    if (!added.success) return { tasks, keys };
    return { keys, tasks: [...tasks, { id: randomUUID().slice(0, 8), title: added.output.title, done: false }] };
  });
}

const accessQuestion = () => html`
  <p>It can read your tasks, and asks you in Varnok before it changes any.</p>
  <form class="decision" method="post">
    <button class="button primary" name="answer" value="allow">Allow</button>
    <button class="button" name="answer" value="refuse">Don’t allow</button>
  </form>`;

/**
 * `shared` is true while at least one key is stored, and only then is there a button to take
 * access away.
 */
const boardContent = (tasks: readonly Task[], shared: boolean) => html`
  <form class="new-task" method="post">
    <input class="field" name="title" aria-label="New task" placeholder="What is there to do?" required maxlength="500" autofocus>
    <button class="button primary">Add</button>
  </form>
  ${tasks.length > 0 ? html`<ul class="tasks">${join(tasks.map(row))}</ul>` : html`<p>Nothing to do yet.</p>`}
  ${
    shared
      ? html`<form class="access" method="post">
          <p>Varnok Code can use this board.</p>
          <button class="button" name="revoke" value="all">Take access away</button>
        </form>`
      : undefined
  }`;

/**
 * Both buttons share one form with the hidden id. Only the delete button has a name, so the other
 * sends the id alone and change flips the task.
 */
const row = ({ id, title, notes, done }: Task) => html`
  <li class="${done ? 'done' : ''}">
    <span title="${notes}">${title}</span>
    <form method="post">
      <input type="hidden" name="id" value="${id}">
      <button class="button low">${done ? 'Reopen' : 'Done'}</button>
      <button class="button low quiet" name="delete" value="yes" aria-label="Delete ${title}">Delete</button>
    </form>
  </li>`;

const join = (parts: readonly Markup[]): Markup => ({ markup: parts.map(({ markup }) => markup).join('') });
