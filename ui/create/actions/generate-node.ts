import {
  type CreateNode,
  type CreateReference,
  type CreateRun,
  type CreateRunRequest,
  isPendingState,
} from '@varnok/desktop/shared/service-records';
import { cancelReason, throwIfCancelled } from '../graph/cancelling';
import { changeNode } from '../graph/edit-graph';
import { beginGeneration, lostKey, takeBackLost } from '../graph/generations';
import { isVideo, mediumOf } from '../graph/graph-records';
import { type CreatePayload, instructionText } from '../graph/payloads';
import { validateInputs } from '../graph/run-contracts';
import { imageSettingsOf, videoSettingsOf } from '../graph/settings';
import { getSession, isUnanswered, startRun } from '../session/create-requests';
import { takeRuns } from '../session/follow-session';
import { saveGraph } from '../session/save-session';
import type { Studio } from '../studio';
import { cancelRuns } from './stop-waiting';
import { saveStep } from './undo';

/** How often a request is sent again that got no answer. */
const TRIES = 3;
const RETRY_MS = 700;

/** Has the service make a node's picture or video, and waits until it is there. */
export async function generateNode(
  studio: Studio,
  { id }: CreateNode,
  payload: CreatePayload,
  signal: AbortSignal,
): Promise<CreateReference> {
  throwIfCancelled(signal);
  const { session } = studio.store.getState();
  const node = session?.graph.nodes.find((each) => each.id === id);
  if (!session || !node) throw new Error('This session is unavailable.');
  validateInputs(node, payload);

  const asked = wantedOf(node, payload);
  const key = lostKey(node, asked) ?? crypto.randomUUID();
  const isSaved = await saveStep(studio, (graph) =>
    changeNode(graph, id, (each) => beginGeneration(session, each, key, asked)),
  );
  if (!isSaved) throw new Error('Could not save this generation.');
  const { prompt, settings, refs } = asked;
  await start(studio, session.id, id, { key, prompt, kind: mediumOf(node), references: refs, settings }, signal);
  return await settled(studio, session.id, key, signal);
}

/** What the service is asked for when this flows into the node. */
function wantedOf(node: CreateNode, payload: CreatePayload) {
  const refs = [...payload.references];
  return { prompt: instructionText(payload), settings: runSettings(node, refs), refs };
}

function runSettings(node: CreateNode, references: readonly CreateReference[]): CreateRunRequest['settings'] {
  if (node.kind !== 'video') return imageSettingsOf(node);
  const settings = videoSettingsOf(node);
  return { ...settings, mode: inputMode(settings.mode, references) };
}

type InputMode = 'text' | 'first_frame' | 'references';

/** What a video does with the content it gets; the user's choice counts for a single picture. */
export function inputMode(chosen: InputMode, references: readonly CreateReference[]): InputMode {
  if (references.some(isVideo)) return 'first_frame';
  if (references.length === 0) return 'text';
  return references.length > 1 || chosen === 'references' ? 'references' : 'first_frame';
}

/** Starts a run. Without an answer only the session tells whether it has begun. */
async function start(
  studio: Studio,
  session: string,
  node: string,
  run: CreateRunRequest,
  signal: AbortSignal,
): Promise<void> {
  for (let tries = 1; ; tries += 1) {
    try {
      // Here: what is stopped before it has begun is taken back like a request that got lost.
      throwIfCancelled(signal);
      await startRun(session, run);
      // It was stopped on its way, and may have arrived behind the word to stop.
      if (signal.aborted) await cancelRuns(studio, session);
      return;
    } catch (failure) {
      const stored = await getSession(session).catch(() => undefined);
      if (stored) takeRuns(studio, session, stored.runs);
      if (stored?.runs.some(({ key }) => key === run.key)) return;
      if (!stored && isUnanswered(failure) && tries < TRIES) {
        // With the same key nothing is made twice.
        await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
        continue;
      }
      await saveGraph(studio, (graph) =>
        changeNode(graph, node, (each) => (each.key === run.key ? takeBackLost(stored ?? { runs: [] }, each) : each)),
      );
      throw failure;
    }
  }
}

/** Completes with the run's result. The session is looked after while a sequence runs. */
function settled({ store }: Studio, id: string, key: string, signal: AbortSignal): Promise<CreateReference> {
  return new Promise((resolve, reject) => {
    const check = () => {
      const { session } = store.getState();
      const run = session?.runs.find((each) => each.key === key);
      if (session?.id !== id) end(() => reject(new Error('The session changed.')));
      else if (run && !isPendingState(run.status)) {
        const { result } = run;
        end(() => (result ? resolve(result) : reject(new Error(failureOf(run)))));
      }
    };
    const cancel = () => end(() => reject(cancelReason(signal)));
    const stop = store.subscribe(check);
    const end = (settle: () => void) => {
      stop();
      signal.removeEventListener('abort', cancel);
      settle();
    };
    signal.addEventListener('abort', cancel);
    if (signal.aborted) cancel();
    else check();
  });
}

function failureOf({ status, error }: CreateRun): string {
  if (error) return error;
  if (status === 'unknown') return 'Generation needs reconciliation before continuing.';
  return 'Generation stopped before completing the sequence.';
}
