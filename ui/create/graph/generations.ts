import type {
  CreateGeneration,
  CreateNode,
  CreateReference,
  CreateSession,
} from '@varnok/desktop/shared/service-records';
import { shareEqual } from '@varnok/shell/lib/share-equal';
import { earlierResult, hasFailed, resultOf, runOf } from './graph-records';

type Runs = Pick<CreateSession, 'runs'>;
type Open = Pick<CreateSession, 'runs' | 'graph'>;

/** What a run is asked for. */
export type Wanted = Required<Pick<CreateGeneration, 'prompt' | 'settings' | 'refs'>>;

const generationOf = ({ key, prompt, settings, refs, madeWith, standsFor }: CreateGeneration): CreateGeneration => ({
  key,
  prompt,
  settings,
  refs,
  madeWith,
  standsFor,
});

/** What the node shows once the coming generation turns out to have brought nothing. */
const resultBefore = (session: Runs, node: CreateNode): CreateGeneration =>
  node.before && !runOf(session, node)?.result ? node.before : generationOf(node);

function withGeneration(node: CreateNode, generation: CreateGeneration): CreateNode {
  const { before: _, ...rest } = node;
  return { ...rest, ...generationOf(generation) };
}

/** The node with a new generation, which has begun or is about to. */
export function beginGeneration(session: Open, node: CreateNode, key: string, wanted: Wanted): CreateNode {
  const standsFor = withResult(takeBackFailed(session, node), unchangedResult(session, node, wanted));
  const { lost: _, ...rest } = withGeneration(node, { key, ...wanted, madeWith: wanted.settings, standsFor });
  return { ...rest, instructionInput: true, before: resultBefore(session, node) };
}

/** What another result of the node stands for when it takes the place of this one. */
const withResult = ({ standsFor = [] }: CreateNode, result: CreateReference | undefined) =>
  result && [...new Set([...standsFor, result.id])];

/** The node with another version of what it shows, and the attached picture that it had with that. */
export function showVersion(
  session: Runs,
  node: CreateNode,
  version: CreateReference,
  attachment: CreateReference | undefined,
): CreateNode {
  const key = session.runs.find(({ result }) => result?.id === version.id)?.key;
  const isKnown = key !== undefined || version.id === attachment?.id;
  const last = resultOf(session, node);
  if (!isKnown || version.id === last?.id) return node;
  const shown = takeBackFailed(session, node);
  const name = attachment?.id === node.attachment?.id ? node.name : undefined;
  return { ...shown, key, attachment, name, before: undefined, standsFor: withResult(shown, last) };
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
  const { key, madeWith: _, standsFor: __, ...asked } = lost;
  return shareEqual(asked, wanted) === asked ? key : undefined;
}

/**
 * What the node shows, if the same would be asked for again, or nothing could be, without any words; a run that failed
 * has replaced nothing. Of older results nobody knows all that they were made of: that counts as equal.
 */
export function unchangedResult(session: Open, node: CreateNode, wanted: Wanted): CreateReference | undefined {
  const shown = takeBackFailed(session, node);
  const { prompt = wanted.prompt, refs = wanted.refs, madeWith = wanted.settings } = shown;
  const made = { prompt, settings: madeWith, refs: refs.map((ref, at) => sameInput(session, ref, wanted.refs[at])) };
  const isUnchanged = !wanted.prompt.trim() || shareEqual(made, wanted) === made;
  return isUnchanged ? runOf(session, shown)?.result : undefined;
}

/** The reference that flows in now, if it stands for the one that did so then. */
function sameInput(session: Open, made: CreateReference, now: CreateReference | undefined): CreateReference {
  const source = session.graph.nodes.find((node) => resultOf(session, node)?.id === now?.id);
  return now && source?.standsFor?.includes(made.id) ? now : made;
}
