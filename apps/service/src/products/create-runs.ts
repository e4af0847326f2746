import { readFile } from 'node:fs/promises';
import { parse } from 'node:path';
import { createSerialQueue } from '@varnok/common/serial-queue';
import {
  type CreateGraph,
  type CreateNode,
  type CreateReference,
  type CreateRun,
  createReferenceKinds,
  isPendingState,
} from '@varnok/desktop/shared/service-records';
import { isRecord } from '@varnok/desktop/shared/values';
import * as v from 'valibot';
import type { Database } from '../database';
import type { FileRecords } from '../files/file-records';
import { Refusal } from '../http/answer';
import type { Engines } from '../results/engines';
import type { Usage } from '../usage';
import { answerFailure } from './answer-failures';
import type { SessionRow } from './create-sessions';
import { frameAt, keepClip, keepPicture } from './make-media';
import { createPostponed } from './postponed';
import { imageSettings, videoSettings } from './send-request';
import { ownFileTitle } from './titles';

export interface CreateRuns {
  of(session: string): CreateRun[];
  /** Writes a run down and begins it after those before it; one that is known already stays as it is. */
  start(session: SessionRow, request: Record<string, unknown>): void;
  /** Of what a bubble shows. Whatever takes its place is the next version of it. */
  seriesOf(session: SessionRow, isBubble: (node: CreateNode) => boolean): string | undefined;
  /** Ends all that still wait or are under way. */
  stop(session: string): void;
  /** Ends the work; the next start tells that it was interrupted. */
  close(): void;
}

const INTERRUPTED = 'Generation interrupted';

const id = v.pipe(v.string(), v.regex(/^[\w-]{1,64}$/));
const references = v.pipe(v.array(v.object({ kind: v.picklist(createReferenceKinds), id })), v.maxLength(4));
const common = { prompt: v.pipe(v.string(), v.maxLength(30_000)), references };
const frameOffset = v.fallback(v.optional(v.picklist([0, 0.25, 0.5, 1]), 0), 0);
const runRequest = v.variant('kind', [
  v.object({ kind: v.literal('image'), settings: imageSettings, ...common }),
  v.object({ kind: v.literal('video'), settings: v.object({ ...videoSettings.entries, frameOffset }), ...common }),
]);

/** Makes the pictures and clips of Create, whatever the page does meanwhile. */
export function createRuns(database: Database, files: FileRecords, engines: Engines, usage: Usage): CreateRuns {
  const queue = createSerialQueue();
  const controllers = new Map<string, AbortController>();
  const unsaved = createPostponed<[session: string, run: CreateRun]>(([session, run]) => {
    database.run(
      'update runs set pending = ?, record = ? where session = ? and key = ?',
      Number(isPendingState(run.status)),
      JSON.stringify(run),
      session,
      run.key,
    );
  });
  const placeOf = (session: string, { key }: CreateRun) => `${session} ${key}`;
  const save = (session: string, run: CreateRun) => unsaved.save(placeOf(session, run), [session, run]);
  const read = (session: string) =>
    database
      .all<{ record: string }>('select record from runs where session = ? order by place', session)
      .map(({ record }): CreateRun => {
        const run: CreateRun = JSON.parse(record);
        return unsaved.get(placeOf(session, run))?.[1] ?? run;
      });
  const of = (session: string) => {
    // The page looks every few seconds, and the disk may have room again.
    unsaved.saveRest();
    return read(session);
  };

  // Nothing works on these any more: the service ended in the middle. A damaged one keeps no other session from opening.
  const left = database.all<{ session: string; record: string }>(
    'select session, record from runs where pending = 1 and json_valid(record)',
  );
  for (const { session, record } of left) {
    const run: CreateRun = JSON.parse(record);
    save(session, { ...run, status: 'failed', error: INTERRUPTED });
  }

  const seriesOf: CreateRuns['seriesOf'] = ({ id: session, account, graph }, isBubble) => {
    const { nodes = [] }: Partial<CreateGraph> = JSON.parse(graph);
    const node = nodes.find((each) => isRecord(each) && isBubble(each));
    const all = read(session);
    const resultOf = (key: string | undefined) => all.find((run) => run.key === key)?.result;
    // A run without a result has replaced nothing.
    const shown = resultOf(node?.key) ?? resultOf(node?.before?.key) ?? node?.attachment;
    return shown && files.find(account, shown.id)?.series;
  };

  /** Of all files there, without their endings. */
  const namesIn = (session: string) => {
    const files = database.all<{ name: string }>('select name from files where owner = ?', session);
    return new Set(files.map(({ name }) => parse(name).name));
  };

  async function make(
    row: SessionRow,
    body: unknown,
    { key, signal }: { key: string; signal: AbortSignal },
  ): Promise<CreateReference> {
    const { id: session, account } = row;
    const read = v.safeParse(runRequest, body);
    if (!read.success) throw new Error('This generation can’t be understood. Check its settings.');
    const request = read.output;
    if (await usage.take(account)) throw new Error('Weekly limit reached.');
    const offset = request.kind === 'video' ? request.settings.frameOffset : 0;
    const pictures = await Promise.all(
      request.references.map(({ kind, id: reference }) => {
        const file = files.find(account, reference);
        if (file?.reference !== kind) throw new Error('A connected picture is no longer available. Attach it again.');
        // Another clip goes on from one of its last frames.
        return readFile(files.stored.path(file.id, kind === 'video' ? frameAt(offset) : undefined));
      }),
    );
    signal.throwIfAborted();
    const series = seriesOf(row, (node) => node.key === key);
    const { prompt } = request;
    const name = ownFileTitle(prompt, request.kind === 'image' ? 'Picture' : 'Clip', namesIn(session));
    const file = { account, owner: session, name, ...(series ? { series } : {}) };
    if (request.kind === 'image') {
      const picture = await engines.picture({ prompt, settings: request.settings, references: pictures }, signal);
      const stored = await keepPicture(files, picture, file, signal);
      return { kind: 'generated', id: stored.id };
    }
    const clip = await engines.video({ prompt, settings: request.settings, references: pictures }, signal);
    const stored = await keepClip(files, clip, file, signal);
    return { kind: 'video', id: stored.id };
  }

  return {
    of,
    seriesOf,
    start(session, body) {
      const { key } = body;
      if (!v.is(id, key)) throw new Refusal(400, 'This request could not be read.', 'BAD_REQUEST');
      const place = [session.id, key];
      if (database.first('select 1 from runs where session = ? and key = ?', ...place)) return;
      const run: CreateRun = { key, status: 'queued' };
      const row = { session: session.id, key, pending: 1, request: JSON.stringify(body), record: JSON.stringify(run) };
      database.insert('runs', row);
      const controller = controllers.get(session.id) ?? new AbortController();
      controllers.set(session.id, controller);
      const { signal } = controller;
      void queue.run(session.id, async () => {
        if (signal.aborted) return;
        try {
          save(session.id, { key, status: 'responding' });
          const result = await make(session, body, { key, signal });
          if (!signal.aborted) save(session.id, { key, status: 'completed', result });
        } catch (error) {
          if (!signal.aborted) save(session.id, { key, status: 'failed', error: answerFailure(error) });
        }
      });
    },
    close() {
      for (const controller of controllers.values()) controller.abort();
    },
    stop(session) {
      controllers.get(session)?.abort();
      controllers.delete(session);
      for (const run of of(session)) if (isPendingState(run.status)) save(session, { ...run, status: 'cancelled' });
    },
  };
}
