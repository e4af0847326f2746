import type {
  CreateGeneration,
  CreateNode,
  CreateReference,
  CreateSession,
} from '@varnok/desktop/shared/service-records';
import { earlierResult, hasFailed, isSameRecord, resultOf, runOf } from './graph-records';

type Runs = Pick<CreateSession, 'runs'>;

/** What a run is asked for. */
export type Wanted = Required<Pick<CreateGeneration, 'prompt' | 'settings' | 'refs'>>;

const generationOf = ({ key, prompt, settings, refs }: CreateGeneration): CreateGeneration => ({
  key,
  prompt,
  settings,
  refs,
});

/** What the node shows once the coming generation turns out to have brought nothing. */
const resultBefore = (session: Runs, node: CreateNode): CreateGeneration =>
  node.before && !runOf(session, node)?.result ? node.before : generationOf(node);

function withGeneration(node: CreateNode, generation: CreateGeneration): CreateNode {
  const { before: _, ...rest } = node;
  return { ...rest, ...generationOf(generation) };
}

/** The node with a new generation, which has begun or is about to. */
export function beginGeneration(session: Runs, node: CreateNode, key: string, wanted: Wanted): CreateNode {
  const { lost: _, ...rest } = withGeneration(node, { key, ...wanted });
  return { ...rest, instructionInput: true, before: resultBefore(session, node) };
}

/** The node with another version of what it shows, and the attached picture that it had with that. */
export function showVersion(
  session: Runs,
  node: CreateNode,
  version: CreateReference,
  attachment: CreateReference | undefined,
): CreateNode {
  const key = session.runs.find(({ result }) => result?.id === version.id)?.key;
  const isKnown = key !== undefined || version.id === attachment?.id;
  if (!isKnown || version.id === resultOf(session, node)?.id) return node;
  const name = attachment?.id === node.attachment?.id ? node.name : undefined;
  return { ...takeBackFailed(session, node), key, attachment, name, before: undefined };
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
  if (!lost) return undefined;
  const { key, prompt, settings, refs } = lost;
  return isSameRecord({ prompt, settings, refs }, wanted) ? key : undefined;
}
