import type {
  CreateGeneration,
  CreateNode,
  CreateReference,
  CreateSession,
} from '@varnok/desktop/shared/service-records';
import { shareEqual } from '@varnok/shell/lib/share-equal';
import { earlierResult, hasFailed, runOf } from './graph-records';

type Runs = Pick<CreateSession, 'runs'>;

/** What a run is asked for. */
export type Wanted = Required<Pick<CreateGeneration, 'prompt' | 'settings' | 'refs'>>;

const generationOf = ({ key, prompt, settings, refs, madeWith }: CreateNode): CreateGeneration => ({
  key,
  prompt,
  settings,
  refs,
  madeWith,
});

/** What the node shows once the coming generation turns out to have brought nothing. */
const resultBefore = (session: Runs, node: CreateNode): CreateGeneration =>
  node.before && !runOf(session, node)?.result ? node.before : generationOf(node);

function withGeneration(node: CreateNode, { key, prompt, settings, refs, madeWith }: CreateGeneration): CreateNode {
  const { before: _, ...rest } = node;
  return { ...rest, key, prompt, settings, refs, madeWith };
}

/** The node with a new generation, which has begun or is about to. */
export function beginGeneration(session: Runs, node: CreateNode, key: string, wanted: Wanted): CreateNode {
  const { lost: _, ...rest } = withGeneration(node, { key, ...wanted, madeWith: wanted.settings });
  return { ...rest, instructionInput: true, before: resultBefore(session, node) };
}

/** A run that the service never heard of: the bubble has again what it had before it. */
export function takeBackLost(session: Runs, node: CreateNode): CreateNode {
  if (node.key === undefined || runOf(session, node)) return node;
  return { ...withGeneration(node, node.before ?? {}), lost: generationOf(node) };
}

/** A run that ended without a result: what the bubble showed before shows again. */
export function takeBackFailed(session: Runs, node: CreateNode): CreateNode {
  const hasEarlier = hasFailed(runOf(session, node)) && earlierResult(session, node);
  return hasEarlier ? withGeneration(node, node.before ?? {}) : node;
}

/** The key under which this was asked for already, should that request have got lost. */
export function lostKey({ lost }: CreateNode, wanted: Wanted): string | undefined {
  if (!lost?.key) return undefined;
  const { key, madeWith: _, ...asked } = lost;
  return shareEqual(asked, wanted) === asked ? key : undefined;
}

/**
 * What the node shows, if the same would be asked for again; a run that failed has replaced nothing. Of older
 * results nobody knows the settings: they count as equal.
 */
export function unchangedResult(session: Runs, node: CreateNode, wanted: Wanted): CreateReference | undefined {
  const shown = takeBackFailed(session, node);
  const { prompt, refs, madeWith = wanted.settings } = shown;
  const made = { prompt, settings: madeWith, refs };
  return shareEqual(made, wanted) === made ? runOf(session, shown)?.result : undefined;
}
