import { NEIGHBOR_TEXT } from '../design/page-placement';
import { isRecord } from '../document/fields';
import { findFrameInDoc, findInside } from '../document/find-layer';
import type { Change } from '../engine/history';
import { writersOf, writtenTexts } from '../engine/replaced-texts';
import type { CanvasSessionEngine } from '../engine/session-engine';
import type { WriteMeta } from '../engine/write-guards';
import type { CanvasCall } from './calls';

interface Sight {
  /** The newest that it was told of; the words of texts may not have been. */
  revision: number;
  /** When it was last shown what lies in a frame or layer, by id: the list of it, and all of it down to the last. */
  readonly lists: Map<string, number>;
  readonly wholes: Map<string, number>;
  /** The words that it was last shown, by layer. */
  readonly words: Map<string, string>;
}

/** What a write of an agent is checked against. */
export interface Known extends Pick<WriteMeta, 'unseenWords' | 'shownAt'> {
  /** For a write that names none. */
  readonly revision?: number;
  /** A later one that it names doesn't count: after this others changed something that it was not told of. */
  readonly limit?: number;
}

/** What each agent was shown of a canvas. */
export class AgentSights {
  readonly #sights = new WeakMap<CanvasSessionEngine, Map<string, Sight>>();

  /** An agent was given an answer that tells of the canvas as it was at a revision. */
  looked(engine: CanvasSessionEngine, { agentId }: CanvasCall, revision: number, answer: unknown): void {
    if (!agentId) return;
    const sight = this.#sightOf(engine, agentId);
    sight.revision = Math.max(sight.revision, revision);
    for (const [id, words] of wordsIn(answer)) sight.words.set(id, words);
  }

  /** An agent has read layers and frames, `asked` among them as far as an answer has room for them. */
  read(engine: CanvasSessionEngine, call: CanvasCall, revision: number, tree: unknown, asked: readonly string[]): void {
    this.looked(engine, call, revision, tree);
    if (!call.agentId) return;
    const { lists, wholes } = this.#sightOf(engine, call.agentId);
    const note = (id: string, isWhole: boolean) => {
      lists.set(id, revision);
      if (isWhole) wholes.set(id, revision);
    };
    notePart(tree, note);
    for (const id of asked) note(id, true);
  }

  /** What it wrote itself an agent knows as well. With a frame's id the revisions are those of the frame. */
  known(engine: CanvasSessionEngine, { agentId }: CanvasCall, frameId?: string): Known {
    if (!agentId) return {};
    const { revision, words, lists, wholes } = this.#sightOf(engine, agentId);
    const news = engine.changes().filter((change) => change.agentId !== agentId && change.revision > revision);
    const [next] = news.flatMap((change) =>
      frameId === undefined ? change.revision : (change.frameRevisions[frameId] ?? []),
    );
    const scope = frameId === undefined ? engine : findFrameInDoc(engine.snapshot(), frameId)?.frame;
    return {
      revision: scope?.revision,
      ...(next !== undefined && { limit: next - 1 }),
      shownAt: (id, isWhole) => {
        const own = engine.changes().findLast((change) => change.agentId === agentId && adds(change, id));
        return Math.max(openedAt(engine), own?.revision ?? 0, (isWhole ? wholes : lists).get(id) ?? 0);
      },
      unseenWords: (lost, isRewritten) => {
        const known = new Map(Array.from(words, ([id, shown]) => [id, [shown]]));
        for (const { agentId: writer, ops } of engine.changes()) {
          if (writer !== agentId) continue;
          for (const { id, content } of ops.flatMap(writtenTexts)) known.set(id, [...(known.get(id) ?? []), content]);
        }
        // Who draws a section again from memory would leave out what the user added to it.
        const writers = isRewritten ? writersOf(lost, engine.history()) : undefined;
        return lost.filter(({ id, content }) => {
          const shown = known.get(id);
          return shown ? !shown.includes(content) : writers?.get(id) === 'user';
        });
      },
    };
  }

  /** Who never looked knows at most what was there when the canvas was opened. */
  #sightOf(engine: CanvasSessionEngine, agentId: string): Sight {
    const sights = this.#sights.get(engine) ?? new Map<string, Sight>();
    this.#sights.set(engine, sights);
    const sight = sights.get(agentId) ?? {
      revision: openedAt(engine),
      lists: new Map(),
      wholes: new Map(),
      words: new Map(),
    };
    sights.set(agentId, sight);
    return sight;
  }
}

const openedAt = (engine: CanvasSessionEngine) => engine.revision - engine.changes().length;

const adds = ({ ops }: Change, id: string) =>
  ops.some((op) => {
    const added = op.kind === 'layer_add' ? op.layer : op.kind === 'frame_add' ? op.frame : undefined;
    return added && findInside(added, id);
  });

/** Notes each frame and layer whose members a tree tells. Answers whether it leaves nothing out. */
function notePart(tree: unknown, note: (id: string, isWhole: boolean) => void): boolean {
  if (Array.isArray(tree)) return tree.map((each) => notePart(each, note)).every(Boolean);
  if (!isRecord(tree)) return true;
  if (tree.childCount !== undefined) return false;
  const isWhole = notePart(Object.values(tree), note);
  if (typeof tree.id === 'string') note(tree.id, isWhole);
  return isWhole;
}

/** The words of all texts that an answer tells whole. */
function* wordsIn(answer: unknown): Generator<[id: string, words: string]> {
  if (Array.isArray(answer)) for (const each of answer) yield* wordsIn(each);
  if (!isRecord(answer)) return;
  const { id, kind, content, text } = answer;
  if (kind === 'text' && typeof id === 'string') {
    if (typeof content === 'string') yield [id, content];
    else if (typeof text === 'string' && text.length < NEIGHBOR_TEXT) yield [id, text];
  }
  for (const member of Object.values(answer)) yield* wordsIn(member);
}
