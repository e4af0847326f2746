/*
 * Groups a session's messages into turns, each a request with the work that follows it, and keeps
 * a turn's object as long as nothing it was made from differs. Messages are first split into
 * groups, oldest first, and then each group becomes a turn in that order, because the canvas names
 * learnt in one turn are handed to the next. Two weak maps keyed by raw message objects carry
 * results from one view to the next. Blocks, final text and sources are joined on first access,
 * except in turns with canvas work.
 */
import type { SessionView } from '@varnok/desktop/shared/session-records';
import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { type LinkedAppItem, MAX_LINKED_ITEMS } from '../apps/linked-items';
import { shownMessages } from '../records/messages';
import { outcomeWord } from '../records/subagents';
import { type CanvasNames, LearntNames, rememberReferenceNames } from '../steps/canvas-names';
import type { ToolStep } from '../steps/tool-step';
import {
  type KeyedMessage,
  type MessageWork,
  messageWork,
  sameItems,
  scanTools,
  textKeys,
  type WorkContext,
} from './agent-work';
import { askingSteps } from './permission-prompt';
import { beginsTurn, NO_REQUEST, readSentMessage } from './sent-message';
import type { SentMessage, TextBlock, Turn, TurnBlock, TurnEnd } from './turn';
import { turnEnd, withSessionState } from './turn-end';

/** The messages of one turn, oldest first. */
interface Group {
  /** Absent for work that nobody asked for. */
  request?: KeyedMessage;
  /** Position of the first message among all that are shown. */
  at: number;
  /**
   * Holds assistant and idle messages alike: how the turn ended is read from all of them, its
   * blocks from the assistant ones only.
   */
  work: KeyedMessage[];
}

/** A turn and all that it was made from. */
interface Built {
  inputs: readonly unknown[];
  turn: Turn;
  /** The blocks, if anything has asked for them. */
  shownBlocks: () => readonly TurnBlock[] | undefined;
  /**
   * Compared by identity: the learnt names below are reused only while this is still the very same
   * object.
   */
  namesBefore: CanvasNames;
  /** Names that a turn with canvas work learns. */
  names?: LearntNames;
}

/** By the first message of the turn. */
const built = new WeakMap<object, Built>();
/**
 * Keyed by the object, so a message changed in place would keep its first reading; a changed one
 * has to come as a new object.
 */
const requests = new WeakMap<object, SentMessage>();
/**
 * One shared object, since a fresh map for each view would differ by identity from the first
 * turn's `namesBefore` and discard the names learnt there.
 */
const NO_NAMES: CanvasNames = new Map();

/**
 * A session as a list of requests with the work on them. A turn whose messages
 * did not change stays the same object from one view to the next, and its steps
 * are read only when something asks for them.
 */
export function buildTurns(view: SessionView | undefined, folder: string): Turn[] {
  if (!view) return [];
  const { liveText, toolProgress: progress } = view;
  const asks = new Set(askingSteps(view));
  // Messages with something kept outside their own record: streaming text, tool progress or an
  // open question. Their raw object alone doesn't tell whether they changed.
  const live = new Set([...Object.keys(liveText), ...Object.keys(progress), ...asks].flatMap(keyPrefixes));
  const { groups, endings } = groupMessages(shownMessages(view));
  const loose = looseTexts(liveText, groups, live);
  let names = NO_NAMES;
  return groups.map((group, at) => {
    // Session state and loose texts belong to the last turn only. Once another turn follows, these
    // inputs drop out and the former last turn is made again.
    const newest = at === groups.length - 1 ? { view, loose } : undefined;
    const next = buildTurn(group, { folder, names, liveText, progress, asks, endings }, live, newest);
    names = next.names ?? names;
    return next.turn;
  });
}

function groupMessages(newestFirst: readonly unknown[]) {
  const groups: Group[] = [];
  const endings = new Map<string, string>();
  for (let at = 0; at < newestFirst.length; at += 1) {
    // The list comes newest first but is read from its end: of three messages, `at` 0 takes index
    // 2. Skipped entries count too, so `at` remains a position in the whole list.
    const raw = newestFirst[newestFirst.length - 1 - at];
    if (!isPlainObject(raw)) continue;
    const message = { key: optionalString(raw.id) ?? String(at), raw };
    if (beginsTurn(raw)) {
      groups.push({ request: message, at, work: [] });
    } else if (raw.type === 'assistant') {
      // Work before any request opens a group without one; an idle message in that place is
      // dropped.
      if (groups.length === 0) groups.push({ at, work: [] });
      groups.at(-1)?.work.push(message);
    } else if (raw.type === 'idle') {
      groups.at(-1)?.work.push(message);
    } else if (raw.type === 'synthetic') {
      // Without a match both names are undefined and nothing is recorded. Endings are gathered
      // over the whole session before any turn is built, so a result that arrives in a later turn
      // still reaches the step that started the subagent; for the same session the latest word
      // wins.
      const [, session, state] = /^<subagent sessionID="([^"]+)" state="([^"]+)"[ >]/.exec(String(raw.text)) ?? [];
      const word = outcomeWord(state);
      if (session && word) endings.set(session, word);
    }
  }
  return { groups, endings };
}

/** What may be the key of a message, at the start of a part's key. */
function keyPrefixes(key: string): string[] {
  // The key "a:b:c" gives "a" and "a:b". Each colon counts, as an id may contain some itself. The
  // empty key of a subagent's question gives nothing.
  return Array.from(key.matchAll(/:/g), ({ index }) => key.slice(0, index));
}

/** Texts that stream although their message isn't there yet. */
function looseTexts(
  liveText: Readonly<Record<string, unknown>>,
  groups: readonly Group[],
  live: ReadonlySet<string>,
): TextBlock[] {
  if (live.size === 0) return [];
  const messages = groups.flatMap(({ work }) => work.filter(({ key }) => live.has(key)));
  // A text that a message already shows under the same key must not appear a second time at the
  // end of the turn.
  const placed = new Set(messages.flatMap(textKeys));
  return Object.entries(liveText).flatMap(([id, text]): TextBlock[] =>
    typeof text === 'string' && text.trim() !== '' && !placed.has(id) ? [{ kind: 'text', id, text }] : [],
  );
}

function buildTurn(
  { request, at, work }: Group,
  context: Omit<WorkContext, 'app'>,
  live: ReadonlySet<string>,
  newest?: { view: SessionView; loose: readonly TextBlock[] },
): Built {
  const first = request?.raw ?? work[0]?.raw ?? {};
  const last = built.get(first);
  const sent = request ? readOnce(request.raw) : NO_REQUEST;
  const answers = work.filter(({ raw }) => raw.type === 'assistant');
  const tools = answers.map(({ raw }) => scanTools(raw));

  const canvases = sent.parts.flatMap((part) =>
    part.kind === 'block' && part.block.kind === 'canvas' ? [part.block.canvas] : [],
  );
  const usesCanvas = canvases.length > 0 || tools.some((scan) => scan.usesCanvas);
  // Names learnt earlier hold only if the turn started from the same names. Otherwise a new
  // `LearntNames` is made, which also changes the inputs below and so forces a new turn.
  const known = last?.namesBefore === context.names ? last.names : undefined;
  const names = usesCanvas ? (known ?? new LearntNames(context.names)) : undefined;
  for (const canvas of canvases) if (!known) rememberReferenceNames(canvas, names ?? context.names);

  const workContext = { ...context, names: names ?? context.names, app: firstApp(sent) };
  const read = (message: KeyedMessage) => messageWork(message, live.has(message.key), workContext);
  const { view, loose = [] } = newest ?? {};
  // Whatever can change the turn has to be listed here, or a stale one is returned. A turn without
  // canvas work lists no names, so names learnt earlier don't cause it to be rebuilt. A live
  // message is represented by its work instead of its raw object, which stays the same while text
  // streams.
  const inputs = [
    at,
    context.folder,
    names,
    view && [view.retrying, view.compacting, view.compactionFailed, view.executionFailed].join(),
    ...loose.flatMap(({ id, text }) => [id, text]),
    ...tools.flatMap(({ subagents }) => subagents.map((session) => context.endings.get(session))),
    ...work.map((message) => (live.has(message.key) ? read(message) : message.raw)),
  ];
  if (last && sameItems(last.inputs, inputs)) return last;

  const end = view ? withSessionState(turnEnd(work), view) : turnEnd(work);
  // Asks only for blocks that were already joined, so comparing with the old turn never causes its
  // steps to be read.
  const older = last?.shownBlocks();
  let made: ReturnType<typeof joinWork> | undefined;
  const join = () => {
    made ??= joinWork(answers.map(read), loose, end, older);
    return made;
  };
  // The getters postpone the joining. Copying a turn with a spread would run them all at once.
  const turn: Turn = {
    id: turnId(request, at),
    started: createdAt(request?.raw),
    ...sent,
    ...end,
    get blocks() {
      return join().blocks;
    },
    get final() {
      return join().final;
    },
    get sources() {
      return join().sources;
    },
  };
  // Later turns show the names that this one learns.
  if (names) join();
  const next = { inputs, turn, shownBlocks: () => made?.blocks, namesBefore: context.names, names };
  built.set(first, next);
  return next;
}

function readOnce(raw: Record<string, unknown>): SentMessage {
  const known = requests.get(raw);
  if (known) return known;
  const sent = readSentMessage(raw);
  requests.set(raw, sent);
  return sent;
}

function firstApp({ parts }: SentMessage): { id: string; name: string } | undefined {
  for (const part of parts) if (part.kind === 'block' && part.block.kind === 'app') return part.block.app;
  return undefined;
}

/**
 * An id made from a position, such as `turn-3`, shifts when older messages are put in front.
 */
function turnId(request: KeyedMessage | undefined, at: number): string {
  if (!request) return `turn-${at}`;
  return optionalString(request.raw.id) ?? `${request.raw.type === 'user' ? 'user' : 'goal'}-${at}`;
}

function createdAt(raw: Record<string, unknown> | undefined): number | undefined {
  const created = isPlainObject(raw?.time) ? raw.time.created : undefined;
  return typeof created === 'number' ? created : undefined;
}

/** One list of texts and runs of steps; blocks that did not change stay the same objects. */
function joinWork(
  works: readonly MessageWork[],
  loose: readonly TextBlock[],
  end: TurnEnd,
  older: readonly TurnBlock[] = [],
) {
  const blocks: TurnBlock[] = [];
  const sources = new Map<string, LinkedAppItem>();
  let appFailed = false;
  let run: ToolStep[] | undefined;
  for (const piece of works.flatMap(({ pieces }) => pieces)) {
    if (!('tool' in piece)) {
      // A text ends the run, so tool, tool, text, tool becomes steps of two, the text, and steps
      // of one.
      run = undefined;
      blocks.push({ kind: 'text', ...piece });
      continue;
    }
    appFailed ||= piece.appError !== undefined;
    for (const source of piece.sources ?? []) {
      // The first source with a given address stays; after the maximum, further ones are ignored.
      if (sources.size < MAX_LINKED_ITEMS && !sources.has(source.url)) sources.set(source.url, source);
    }
    if (!run) {
      run = [];
      // The block shares this array with `run`, so later pushes still land in it. Its id is that
      // of the first step and stays the same as the run grows.
      blocks.push({ kind: 'steps', id: piece.id, steps: run });
    }
    run.push(piece);
  }
  const final = end.failedMessage === undefined && !end.error ? works.at(-1)?.final : undefined;
  // Sources go with a finished answer: one failed app call anywhere in the turn, or an
  // interruption, hides them all.
  const shows = final && !appFailed && end.outcome !== 'interrupted' && sources.size > 0;
  return {
    blocks: [...blocks, ...loose].map((block, at) => keepBlock(older[at], block)),
    final,
    sources: shows ? [...sources.values()] : undefined,
  };
}

function keepBlock(older: TurnBlock | undefined, block: TurnBlock): TurnBlock {
  // Blocks are compared by position, so one inserted in the middle makes those after it new
  // objects.
  if (older?.id !== block.id) return block;
  if (older.kind === 'steps') return block.kind === 'steps' && sameItems(older.steps, block.steps) ? older : block;
  return block.kind === 'text' && older.text === block.text && older.completed === block.completed ? older : block;
}
