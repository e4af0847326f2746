import type { CreateNode } from '@varnok/desktop/shared/service-records';
import { cancelReason, throwIfCancelled } from '../graph/cancelling';
import { isAnyRunPending, mediumOf, resultOf, runOf } from '../graph/graph-records';
import type { CreatePayload } from '../graph/payloads';
import { type AssetOf, type GraphWalk, planContracts, walkGraph } from '../graph/plan-run';
import { runSequence } from '../graph/run-sequence';
import { forgetAsked, noteAsked } from '../session/cut-off';
import { flushInstructionDrafts, withTexts } from '../session/flush-texts';
import { restingNow } from '../session/follow-session';
import { isIdle, NOTHING_OPEN, type Studio, showFailure } from '../studio';
import { generateNode } from './generate-node';

/** Makes a node's picture or video out of all that flows into it, and shows whatever goes wrong. */
export async function generateFromNode(studio: Studio, target: CreateNode): Promise<void> {
  const { store, work, packets } = studio;
  const { session } = store.getState();
  const isPending = () => isAnyRunPending(store.getState().session ?? { runs: [] });
  if (!target.kind || !session || isPending() || !isIdle(studio)) return;

  const controller = new AbortController();
  const { signal } = controller;
  work.sequence = controller;
  // From here on, though saves may take a while: no other bubble offers to begin.
  store.setState({ ...NOTHING_OPEN, isRunning: true, error: '' });
  noteAsked(studio, session, target);
  try {
    if (!(await flushInstructionDrafts(studio)) || isPending()) return;
    throwIfCancelled(signal);
    const asset: AssetOf = (node) => resultOf(store.getState().session ?? { runs: [] }, node);
    const walk = checkedWalk(studio, target.id, asset);
    store.setState({ locked: new Set(walk.nodes.map((node) => node.id)) });
    await runSequence(walk, {
      asset,
      signal,
      unhandled: () => store.setState({ error: 'Some content has no compatible destination after this bubble.' }),
      travel: (edge, payload, options) => packets.travel(edge, payload, options),
      generate: oneByOne(async (node, payload) => {
        throwIfCancelled(signal);
        await packets.absorb(node.id);
        return await generateNode(studio, node, payload, signal);
      }),
    });
  } catch (failure) {
    if (!signal.aborted) controller.abort(failure);
    if (!studio.gone.aborted) showFailure(studio, cancelReason(signal));
  } finally {
    if (!studio.gone.aborted) forgetAsked(studio, session);
    packets.clear();
    work.sequence = undefined;
    store.setState(restingNow);
  }
}

function checkedWalk({ store }: Studio, id: string, asset: AssetOf): GraphWalk {
  const { session, texts, capabilities } = store.getState();
  if (!session) throw new Error('This session is unavailable.');
  const graph = { ...session.graph, nodes: withTexts(session.graph.nodes, texts) };
  const walk = walkGraph(graph, id, asset);
  if (walk.nodes.some((node) => runOf(session, node)?.status === 'unknown')) {
    throw new Error('Generation needs reconciliation before continuing.');
  }
  const { generating } = planContracts(walk, asset);
  if (walk.nodes.some((node) => generating.has(node.id) && !capabilities[mediumOf(node)])) {
    throw new Error('Creation is unavailable for a connected model.');
  }
  return walk;
}

/** The service makes one thing after another; the bubbles wait for their turn here. */
function oneByOne<T>(make: (node: CreateNode, payload: CreatePayload) => Promise<T>): typeof make {
  let last: Promise<unknown> = Promise.resolve();
  return (node, payload) => {
    const next = last.then(() => make(node, payload));
    last = next.catch(() => {});
    return next;
  };
}
