import type {
  CreateGraph,
  CreateSession,
  CreateSessionList,
  CreateSessionSummary,
} from '@varnok/desktop/shared/service-records';
import { isRecord } from '@varnok/desktop/shared/values';
import type { Database } from '../database';
import type { FileRecords } from '../files/file-records';
import { type Asked, type Caller, json, Refusal, type SignedInRoutes } from '../http/answer';
import { isUuid, readJson } from '../http/request-body';
import { sendFile } from '../http/send-bytes';
import type { CreateRuns } from './create-runs';
import type { Endings } from './endings';
import { frameAt } from './make-media';

export interface SessionRow {
  id: string;
  account: string;
  title: string;
  /** JSON of a `CreateGraph`, with members that only the page knows. */
  graph: string;
  revision: number;
  temporary: number;
  expires_at: number | null;
  updated_at: number;
  /** Sign-in session that wrote last, and the revision from which on nobody else did. */
  writer: string;
  writer_since: number;
}

export interface SessionOptions {
  database: Database;
  files: FileRecords;
  runs: CreateRuns;
  endings: Endings;
  /** How long a temporary canvas lives after the last thing that happened on it, in milliseconds. */
  lifeMs: number;
  now: () => number;
}

const GRAPH_LIMIT = 16 * 1024 * 1024;
const LONGEST_TITLE = 100;
const GONE = 'This canvas has expired or was discarded.';

export interface CreateSessions {
  routes: SignedInRoutes;
  forget(account: string): Promise<void>;
}

/** Graphs of pictures and clips. */
export function createSessions({ database, files, runs, endings, lifeMs, now }: SessionOptions): CreateSessions {
  const find = (id = '') => database.first<SessionRow>('select * from sessions where id = ?', id);
  const own = ({ account, params }: Asked & Caller): SessionRow => {
    const found = find(params.id);
    const isOver = found ? found.expires_at !== null && found.expires_at <= now() : endings.has(params.id ?? '');
    if (found?.account === account && !isOver) return found;
    if (isOver && (!found || found.account === account)) throw new Refusal(410, GONE, 'ENDED');
    throw new Refusal(404, 'This session no longer exists.', 'NOT_FOUND');
  };

  const record = (row: SessionRow): CreateSession => ({
    ...summaryOf(row),
    revision: row.revision,
    temporary: row.temporary === 1,
    graph: JSON.parse(row.graph),
    runs: runs.of(row.id),
  });
  const expiry = (isTemporary: boolean) => (isTemporary ? now() + lifeMs : null);

  const remove = async ({ id, account, temporary }: SessionRow) => {
    runs.stop(id);
    const removeBytes = database.erase(() => {
      if (temporary) endings.add(account, id);
      database.run('delete from sessions where id = ?', id);
      return files.drop('owner', id, account);
    });
    await removeBytes();
  };
  endings.watch('sessions', remove);

  return {
    async forget(account) {
      const own = database.all<SessionRow>('select * from sessions where account = ?', account);
      await Promise.all(own.map(remove));
    },
    routes: {
      'GET /api/chat/create': ({ account }) => {
        const rows = database.all<SessionRow>(
          'select id, title, updated_at from sessions where account = ? and temporary = 0 order by updated_at desc',
          account,
        );
        // Without a model that makes them, the built-in ones do, and say so.
        return json({ sessions: rows.map(summaryOf), image: true, video: true } satisfies CreateSessionList);
      },

      'GET /api/chat/create/:id': (asked) => json(record(own(asked))),

      'POST /api/chat/create': async ({ account, session, request }) => {
        const { id, title, node, temporary } = await readJson(request, { limit: GRAPH_LIMIT });
        if (!isUuid(id) || !isRecord(node)) throw new Refusal(400, 'Could not create this session.', 'BAD_REQUEST');
        if (endings.has(id)) throw new Refusal(410, GONE, 'ENDED');
        const known = find(id);
        if (known && known.account !== account) throw new Refusal(409, 'Could not create this session.');
        // Its answer was lost, and the page may have gone on since. What was changed later stays.
        if (known && (known.revision > 1 || runs.of(id).length > 0)) return json(record(known));
        const isTemporary = temporary === true;
        const row: SessionRow = {
          id,
          account,
          title: readTitle(title) ?? 'Untitled session',
          graph: JSON.stringify({ nodes: [node], edges: [] }),
          revision: 1,
          temporary: Number(isTemporary),
          expires_at: expiry(isTemporary),
          updated_at: now(),
          writer: session,
          writer_since: 0,
        };
        database.together(() => {
          if (known) database.update('sessions', id, { ...row });
          else database.insert('sessions', { ...row });
          takeFiles(account, id, [node]);
        });
        return json(record(row));
      },

      'PATCH /api/chat/create/:id': async (asked) => {
        const { title, revision, graph } = await readJson(asked.request, { limit: GRAPH_LIMIT });
        const row = own(asked);
        if (!isGraph(graph)) throw new Refusal(400, 'This request could not be read.', 'BAD_REQUEST');
        // An older revision is fine as long as all writes since came from the same window: only their answers were lost.
        const isOwn = row.writer === asked.session && Number(revision) >= row.writer_since;
        if (revision !== row.revision && !isOwn) {
          throw new Refusal(409, 'This session was changed on another device. Open it again.');
        }
        const next = row.revision + 1;
        database.together(() => {
          database.update('sessions', row.id, {
            title: readTitle(title) ?? row.title,
            graph: JSON.stringify(graph),
            revision: next,
            updated_at: now(),
            expires_at: expiry(row.temporary === 1),
            ...(row.writer === asked.session ? {} : { writer: asked.session, writer_since: row.revision }),
          });
          takeFiles(row.account, row.id, graph.nodes, row);
        });
        return json({ revision: next, updated_at: new Date(now()).toISOString() });
      },

      'POST /api/chat/create/:id/run': async (asked) => {
        const body = await readJson(asked.request);
        const row = own(asked);
        runs.start(row, body);
        database.update('sessions', row.id, { expires_at: expiry(row.temporary === 1) });
        return json();
      },

      'POST /api/chat/create/:id/cancel': (asked) => {
        runs.stop(own(asked).id);
        return json();
      },

      'POST /api/chat/create/:id/keep': (asked) => {
        const { id } = own(asked);
        database.update('sessions', id, { temporary: 0, expires_at: null });
        return json();
      },

      // What has expired is discarded too: the user has to get away from it.
      'POST /api/chat/create/:id/finish': async ({ account, params }) => {
        const found = find(params.id);
        if (found?.account !== account) return json();
        if (!found.temporary) throw new Refusal(409, 'This session is saved.');
        await remove(found);
        return json();
      },

      // The page doesn't read the answer, but asks with every movement until it is a good one.
      'POST /api/chat/create/:id/activity': ({ account, params }) => {
        const found = find(params.id);
        const isLiving = found?.account === account && found.expires_at !== null && found.expires_at > now();
        if (isLiving) database.update('sessions', found.id, { expires_at: expiry(true) });
        return json();
      },

      'GET /api/chat/create/:id/frame': (asked) => {
        const { searchParams } = asked.url;
        const clip = files.get(asked.account, searchParams.get('video') ?? '', 'video');
        if (clip.owner !== own(asked).id) throw new Refusal(404, 'The file is unavailable.', 'NOT_FOUND');
        const frame = frameAt(Number(searchParams.get('offset')));
        return sendFile(files.stored.path(clip.id, frame), 'image/webp', asked.headers);
      },
    },
  };

  /**
   * Pictures that the graph shows are part of the session, whatever conversation they were first meant for. What their
   * bubbles showed before can still be looked at, as an earlier version.
   */
  function takeFiles(account: string, session: string, nodes: readonly unknown[], before?: SessionRow): void {
    for (const node of nodes) {
      const attachment = isRecord(node) && isRecord(node.attachment) ? node.attachment.id : undefined;
      if (typeof attachment !== 'string' || files.find(account, attachment)?.used !== 0) continue;
      const series = before && runs.seriesOf(before, ({ id }) => isRecord(node) && id === node.id);
      database.update('files', attachment, { owner: session, used: 1, ...(series ? { series } : {}) });
    }
  }
}

const summaryOf = ({ id, title, updated_at }: SessionRow): CreateSessionSummary => ({
  id,
  title,
  updated_at: new Date(updated_at).toISOString(),
});

const readTitle = (title: unknown) =>
  (typeof title === 'string' ? title.trim().slice(0, LONGEST_TITLE) : '') || undefined;
const isGraph = (value: unknown): value is CreateGraph =>
  isRecord(value) && Array.isArray(value.nodes) && Array.isArray(value.edges);
