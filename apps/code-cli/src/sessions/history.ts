import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inGroups } from '@varnok/common/in-groups';
import type { DiffFile, RestoreDraft } from '@varnok/desktop/shared/code-records';
import type { UserMessage } from '@varnok/desktop/shared/session-records';
import { messageOf } from '@varnok/desktop/shared/values';
import { FILES_AT_ONCE } from '../files/file-content';
import { stagedContent } from '../files/git';
import type { CodeHost } from '../host/code-host';
import { bringBack, type Plan } from './bring-back';
import { changesAsDiffs } from './change-diffs';
import { tellOthers } from './command-changes';
import { noteSecrets } from './kept-secrets';
import { putAside } from './put-aside';
import { objectiveOf, restoredDraft } from './restored-draft';
import type { FileChange, Move, Session, SessionRecords } from './session';
import { restoreStashes } from './stashes';
import { stillStaged } from './still-staged';
import { nameSession, titleOf, titleOfFork } from './title';
import { undoNotice } from './undo-notice';
import { commandsEnded, waitFor } from './unsettled';
import { reversed, type WayBack, waysBack } from './ways-back';

/** Takes back the last turn that still counts. */
export async function undo(host: CodeHost, session: Session): Promise<RestoreDraft> {
  const last = session.visible().findLast((message) => message.type === 'user');
  if (last?.type !== 'user') throw new Error('There is nothing to undo.');
  return stepBack(host, session, last.id);
}

const NOTHING: Plan = { moves: [], stay: [], parts: [], gone: [], already: [] };

/** Goes back to before a message: its words return as a draft, and files to what they were. */
export async function stepBack(host: CodeHost, session: Session, id: string): Promise<RestoreDraft> {
  const message = visibleRequest(session, id);
  await comesToRest(host, session);
  const turns = turnsFrom(session, id);
  const changes = changesOf(session, turns);
  const all = waysBack(changes);
  const store = host.sessions.filesFolder(session.id);
  const merged = await mergedFiles(store, all);
  const ways = all.filter(({ path }) => !merged.has(path));
  mustRest(host, session);
  mustBeKnown(session, turns);
  const { stepsBack, goal } = session.records;
  const setsGoal = [...turns].some((turn) => {
    const request = session.message(turn);
    return request?.type === 'user' && request.metadata?.source === 'goal';
  });
  let plan = NOTHING;
  let keptIn: RestoreDraft['keptIn'];
  // Kept first: files that went back without a way forward would be lost.
  const keep = async (made: Plan) => {
    plan = made;
    const { moves, already } = plan;
    const stay = [...plan.stay, ...plan.parts];
    keptIn = await putAside(host.paths.data, store, session, { turns, changes, ways, moves, stay });
    const hidden = { message: id, files: [...moves, ...already], unfinished: true, ...(setsGoal ? { goal } : {}) };
    session.keep({ set: { stepsBack: [...stepsBack, hidden], goal: setsGoal ? goalBefore(session, turns) : goal } });
  };
  try {
    await moveFiles(store, session, ways, keep);
  } catch (error) {
    if (session.records.stepsBack !== stepsBack) session.keepIfPossible({ set: { stepsBack, goal } });
    throw error;
  }
  markStepBack(session, false);
  nameSession(session);
  const { moves, stay, parts } = plan;
  const staged = await stillStaged(session, store, moves);
  const stashed = await restoreStashes(session, turns, stay.length + parts.length + merged.size === 0);
  const notice = undoNotice({ session, turns, plan, merged: [...merged], staged, stashed });
  const restored = moves.length;
  return { ...restoredDraft(message), restored, ...(notice ? { notice } : {}), ...(keptIn ? { keptIn } : {}) };
}

/** Fails when it isn't known what the turns changed. */
function mustBeKnown({ records }: Session, turns: ReadonlySet<string>): void {
  if (records.unguarded.some((turn) => turns.has(turn))) {
    throw new Error(
      'Undo checkpoints were off for this task. Restore its files by other means, or start a new session.',
    );
  }
  if (records.unknown?.some((turn) => turns.has(turn))) {
    throw new Error(
      'Varnok ended while a command of this task ran, and what it changed isn’t known any more. ' +
        'Restore its files by other means, or start a new session.',
    );
  }
}

/** What is left of the goal without these turns, one of which set it. */
function goalBefore(session: Session, turns: ReadonlySet<string>): SessionRecords['goal'] {
  const { goal } = session.records;
  // Taken up again, it is as old as its first turn.
  const isOlder = session
    .visible()
    .some((request) => request.type === 'user' && !turns.has(request.id) && objectiveOf(request) === goal?.objective);
  return goal && isOlder ? { objective: goal.objective, status: 'paused' } : null;
}

/** Ends a step back in the middle of which the host was killed: the session shows it as done. */
export function finishStepBack(session: Session, store: string): void {
  const step = session.records.stepsBack.at(-1);
  if (!step?.unfinished) return;
  // What the user has changed since stays.
  const files = step.files.map((file): WayBack => ({ ...file, command: true }));
  const finished = () => markStepBack(session, false);
  // What fails is tried again at the next start.
  waitFor(
    session,
    moveFiles(store, session, files).then(finished, () => {}),
  );
}

/** Notes whether the files of the last step back are still being moved. */
function markStepBack(session: Session, unfinished: boolean): void {
  const { stepsBack } = session.records;
  const step = stepsBack.at(-1);
  if (step) session.keepIfPossible({ set: { stepsBack: [...stepsBack.slice(0, -1), { ...step, unfinished }] } });
}

/**
 * Files that the agent only brought out of the middle of a merge, which is complete by now. Back
 * there they would hold both sides and Git's marks between them, for the next commit to take.
 */
async function mergedFiles(store: string, ways: readonly WayBack[]): Promise<Set<string>> {
  const found = await inGroups(ways, FILES_AT_ONCE, async ({ path, to }) => {
    if (!to || !isHalfMerged(await readFile(join(store, to.hash)))) return [];
    const staged = await stagedContent(path);
    return staged && !isHalfMerged(staged) ? [path] : [];
  });
  return new Set(found.flat());
}

const isHalfMerged = (content: Buffer) => [/^<{7} /m, /^>{7} /m].every((mark) => mark.test(content.toString('latin1')));

/** Files that going back to before the message would restore. */
export async function filesToRestore(session: Session, id: string): Promise<string[]> {
  visibleRequest(session, id);
  if (!session.live.working) await commandsEnded(session);
  return [...new Set(waysBack(changesOf(session, turnsFrom(session, id))).map(({ path }) => path))];
}

/** Undoes the last step back. */
export async function redo(host: CodeHost, session: Session): Promise<void> {
  await comesToRest(host, session);
  const step = session.records.stepsBack.at(-1);
  if (!step) throw new Error('There is nothing to redo.');
  let plan = NOTHING;
  try {
    // After a kill in between, the session still shows the step back.
    await moveFiles(host.sessions.filesFolder(session.id), session, reversed(step.files), (made) => {
      plan = made;
      markStepBack(session, true);
    });
  } catch (error) {
    markStepBack(session, false);
    throw error;
  }
  const { goal = session.records.goal } = step;
  session.keep({ set: { stepsBack: session.records.stepsBack.slice(0, -1), goal } });
  tellAnew(session, turnsFrom(session, step.message), plan);
  nameSession(session);
}

/** Where the user's own words stayed, the turns have done only what redo did: undo takes back no more than that. */
function tellAnew(session: Session, turns: Set<string>, { moves, parts }: Plan): void {
  if (parts.length === 0) return;
  const known = new Map(changesOf(session, turns).map((change) => [change.path, change]));
  const done = moves.flatMap(({ path, from, to }) => {
    const last = parts.includes(path) ? known.get(path) : undefined;
    return last ? [{ ...last, before: from, after: to }] : [];
  });
  noteSecrets(session, done);
  session.keepIfPossible({ withdrawn: { turns: [...turns], paths: parts } }, ...done.map((file) => ({ file })));
}

/** A new session that knows everything before the message, and the message as its draft, which names it. */
export async function fork(host: CodeHost, session: Session, id: string): Promise<RestoreDraft & { session: string }> {
  const message = visibleRequest(session, id);
  const title = titleOfFork(titleOf(message), host.sessions.summaries());
  const copy = await host.sessions.copy(session.id, title, id);
  copy.keep({ set: { forkTitle: title } });
  return { ...restoredDraft(message), session: copy.id };
}

/** What a turn changed, or all turns up to and with that of the message `to`. */
export async function changesBetween(host: CodeHost, session: Session, from: string, to?: string): Promise<DiffFile[]> {
  if (!session.live.working) await commandsEnded(session);
  const turns = to === undefined ? new Set([from]) : turnsFrom(session, from, to);
  return changesAsDiffs(host.sessions.filesFolder(session.id), session.directory, changesOf(session, turns));
}

/** Why files couldn't be restored, as the user was told. */
const refusals = new WeakMap<Session, string>();
const moving = new WeakSet<Session>();
/** While files are restored, nothing else may begin in the session. */
export const isMoving = (session: Session) => moving.has(session);
export function filesMustRest(session: Session): void {
  if (isMoving(session)) throw new Error('Wait until the files are restored.');
}

async function moveFiles(
  store: string,
  session: Session,
  ways: readonly WayBack[],
  planned: (plan: Plan) => unknown = () => {},
): Promise<void> {
  const tell = (moves: readonly Move[]) => {
    for (const { path, from, to } of moves) tellOthers(session, { store, path, before: from, after: to });
  };
  let begun: Move[] = [];
  moving.add(session);
  try {
    const start = async (plan: Plan) => {
      await planned(plan);
      // A command of another session may end before all are moved.
      begun = plan.moves;
      tell(begun);
    };
    await bringBack(store, session.directory, ways, start, refusals.get(session));
    refusals.delete(session);
  } catch (error) {
    refusals.set(session, messageOf(error));
    tell(reversed(begun));
    throw error;
  } finally {
    moving.delete(session);
  }
}

function visibleRequest(session: Session, id: string): UserMessage {
  const message = session.visible().find((each) => each.id === id);
  if (message?.type !== 'user') throw new Error('This message is no longer part of the session.');
  return message;
}

function turnsFrom(session: Session, from: string, to?: string): Set<string> {
  const messages = session.visible();
  const start = messages.findIndex(({ id }) => id === from);
  const last = to === undefined ? -1 : messages.findIndex(({ id }) => id === to);
  const part = start < 0 ? [] : messages.slice(start, last < 0 ? undefined : last + 1);
  return new Set(part.flatMap((message) => (message.type === 'user' ? [message.id] : [])));
}

const changesOf = (session: Session, turns: Set<string>): FileChange[] =>
  session.changes.filter(({ turn }) => turns.has(turn));

/** Waits for what a stop or a kill has left to do in the session. Fails while it works. */
async function comesToRest(host: CodeHost, session: Session): Promise<void> {
  mustBeStopped(host, session);
  await commandsEnded(session);
  mustRest(host, session);
}

function mustBeStopped(host: CodeHost, session: Session): void {
  if (host.work.running().includes(session)) throw new Error('Stop the task first, or wait until it has ended.');
}

function mustRest(host: CodeHost, session: Session): void {
  mustBeStopped(host, session);
  filesMustRest(session);
}
