import { NEIGHBOR_TEXT } from '../design/page-placement';
import { isRecord } from '../document/fields';
import { findFrameInDoc } from '../document/find-layer';
import { writersOf, writtenTexts } from '../engine/replaced-texts';
import type { CanvasSessionEngine } from '../engine/session-engine';
import type { WriteMeta } from '../engine/write-guards';
import type { CanvasCall } from './calls';

interface Sight {
  /** The newest that it was told of; the words of texts may not have been. */
  revision: number;
  /** The newest whose sections it was shown: an overview tells only of frames, and a layer only of itself. */
  sections: number;
  /** The words that it was last shown, by layer. */
  readonly words: Map<string, string>;
}

/** What a write of an agent is checked against. */
export interface Known extends Pick<WriteMeta, 'unseenWords'> {
  /** For a write that names none. */
  readonly revision?: number;
  /** A later one that it names doesn't count: after this others changed something that it was not told of. */
  readonly limit?: number;
}

/** What each agent was shown of a canvas. */
export class AgentSights {
  readonly #sights = new WeakMap<CanvasSessionEngine, Map<string, Sight>>();

  /** An agent was given an answer that tells of the canvas as it was at a revision. */
  looked(
    engine: CanvasSessionEngine,
    { agentId }: CanvasCall,
    revision: number,
    answer: unknown,
    showsSections = true,
  ): void {
    if (!agentId) return;
    const sight = this.#sightOf(engine, agentId);
    sight.revision = Math.max(sight.revision, revision);
    if (showsSections) sight.sections = Math.max(sight.sections, revision);
    for (const [id, words] of wordsIn(answer)) sight.words.set(id, words);
  }

  /**
   * What it wrote itself an agent knows as well. With a frame's id the revisions are those of the frame. Who draws
   * sections again has to have seen them, or would put back what others have moved or recoloured.
   */
  known(engine: CanvasSessionEngine, { agentId }: CanvasCall, frameId?: string, isRedrawn = false): Known {
    if (!agentId) return {};
    const { sections, words, ...sight } = this.#sightOf(engine, agentId);
    const revision = isRedrawn ? sections : sight.revision;
    const news = engine.changes().filter((change) => change.agentId !== agentId && change.revision > revision);
    const [next] = news.flatMap((change) =>
      frameId === undefined ? change.revision : (change.frameRevisions[frameId] ?? []),
    );
    const scope = frameId === undefined ? engine : findFrameInDoc(engine.snapshot(), frameId)?.frame;
    return {
      revision: scope?.revision,
      ...(next !== undefined && { limit: next - 1 }),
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
    const first = engine.revision - engine.changes().length;
    const sight = sights.get(agentId) ?? { revision: first, sections: first, words: new Map() };
    sights.set(agentId, sight);
    return sight;
  }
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
