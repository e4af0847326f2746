/*
 * Renders the actions of one bubble as buttons and carries out the chosen one. Store selectors
 * tell orbitOptions what to offer and isDisabled what may be pressed; an OrbitRing then moves the
 * buttons, while React keeps ownership of the elements. Three layout effects run in the order they
 * are written: build the ring, show or hide it, move the focus. A click goes to choose, which
 * mostly works by setting fields of the studio's store.
 */
import type { CreateNode } from '@varnok/desktop/shared/service-records';
import { Icon } from '@varnok/shell/kit/icon';
import { useLayoutEffect, useRef } from 'react';
import { generateFromNode } from '../actions/generate-graph';
import { chooseNodeKind } from '../actions/new-nodes';
import { deleteNode, isBeingMade, isLocked, nodeOf } from '../actions/node-actions';
import { stopWaiting } from '../actions/stop-waiting';
import { isAnyRunPending, isMaker, isPicture, mediumOf, resultOf, runOf } from '../graph/graph-records';
import { RING_REACH, showPlace } from '../scene/show-place';
import { type Studio, type StudioState, useStudio, useStudioState } from '../studio';
import { lookOf, type OrbitOption, orbitOptions, restsWhileLocked } from './orbit-options';
import { OrbitRing } from './orbit-ring';
import { controlOf } from './own-control';
import './orbit-choices.css';

interface OrbitChoicesProps {
  node: CreateNode;
  contextual: boolean;
  /** False on its way out; `exited` follows. */
  visible: boolean;
  exited: () => void;
}

/** The actions of a bubble, on a ring around it. */
export function OrbitChoices({ node, contextual, visible, exited }: OrbitChoicesProps) {
  const studio = useStudio();
  const { scene } = studio;
  const { id, kind } = node;
  const hasInputs = useStudioState(({ session }) => Boolean(session?.graph.edges.some(({ to }) => to === id)));
  const hasPicture = useStudioState(({ session }) => Boolean(session && isPicture(resultOf(session, node))));
  const locked = useStudioState((state) => isLocked(state, id));
  const isResting = useStudioState(({ attaching }) => attaching !== undefined);
  const canGenerate = useStudioState((state) => mayGenerate(state, node));
  const hasVideo = useStudioState(({ capabilities }) => capabilities.video);
  const isMade = useStudioState((state) => isBeingMade(state, node));
  // What is offered and what is enabled are decided apart: a missing capability greys a choice
  // out, while a missing input takes Generate off the ring.
  const options = orbitOptions({ kind, hasInputs, hasPicture, contextual, isBeingMade: isMade });
  // An attachment under way disables everything. A lock leaves stop, settings and preview usable,
  // so a locked image bubble can't be deleted or given another picture.
  const isDisabled = (option: OrbitOption) =>
    isResting ||
    (locked && restsWhileLocked(option)) ||
    (option === 'generate' && !canGenerate) ||
    (option === 'video' && !hasVideo);

  const group = useRef<HTMLDivElement>(null);
  const ring = useRef<OrbitRing>(undefined);
  // The options are a new array at each render. Joined to a string they compare by value, so the
  // ring is rebuilt when the offer changes and not at each render.
  const offered = options.join();
  useLayoutEffect(() => {
    const buttons = [...(group.current?.querySelectorAll<HTMLElement>('button') ?? [])];
    const made = new OrbitRing(scene, id, offered ? buttons : []);
    ring.current = made;
    const centre = scene.centres.get(id);
    // Asks for room around the centre, so that the ring fits as well as the bubble.
    if (centre) showPlace(scene, centre, { width: RING_REACH, height: RING_REACH });
    // The old ring ends before the next one is made, as both use the same keys in scene.floating.
    return () => made.end();
  }, [scene, id, offered]);
  // Has to follow the effect above, which sets ring.current. It depends on offered too, because a
  // rebuilt ring has not been shown yet. The callback is passed only for hiding.
  useLayoutEffect(() => ring.current?.show(visible, visible ? undefined : exited), [visible, exited, offered]);
  useLayoutEffect(() => {
    // The first enabled choice gets the keyboard: when Generate is disabled, that is the next one
    // in the ring that isn't.
    if (visible) group.current?.querySelector<HTMLElement>('button:enabled')?.focus({ preventScroll: true });
    // A text that gets the keyboard would be written in.
    else if (kind !== 'instruction' && group.current?.contains(document.activeElement)) {
      controlOf(id)?.focus({ preventScroll: true });
    }
  }, [visible, id, kind]);

  return (
    <div ref={group} className="create-orbit" role="group" aria-label="Creation actions" inert={!visible}>
      {options.map((option) => {
        const { icon, label, name } = lookOf(option, kind);
        return (
          <button
            key={option}
            type="button"
            className="create-orbit-choice"
            data-option={option}
            aria-label={name}
            disabled={isDisabled(option)}
            onClick={() => choose(studio, node, option)}
          >
            <Icon name={icon} />
            <span>{label}</span>
          </button>
        );
      })}
    </div>
  );
}

/**
 * Refuses without a session, while something runs or is pending, for a node that makes nothing,
 * and when its last known run has the status 'unknown'. A node without a run passes that check.
 * What remains is up to the capability for the node's medium.
 */
function mayGenerate({ session, isRunning, capabilities }: StudioState, node: CreateNode): boolean {
  if (!session || isRunning || !isMaker(node) || isAnyRunPending(session)) return false;
  return runOf(session, node)?.status !== 'unknown' && capabilities[mediumOf(node)];
}

/**
 * Reads the session from the store at the time of the click. The branches for delete, attach and
 * the kinds leave orbit as it is; the others clear it.
 */
function choose(studio: Studio, node: CreateNode, option: OrbitOption): void {
  const { store } = studio;
  const { id, kind } = node;
  const { session } = store.getState();
  const reference = session && resultOf(session, node);
  if (option === 'delete') {
    void deleteNode(studio, id);
    // At once: Ctrl+Z there brings it back.
    document.querySelector<HTMLElement>('.create-stage')?.focus({ preventScroll: true });
  } else if (option === 'generate') {
    // Cleared before the generation starts, so the ring does not wait for it.
    store.setState({ orbit: undefined });
    // As it is now: the ring may show an older one.
    void generateFromNode(studio, nodeOf(store.getState(), id) ?? node);
  } else if (option === 'stop') {
    // The pressed button sits in the ring, so the focus moves to the bubble before the ring is
    // told to go.
    controlOf(id)?.focus({ preventScroll: true });
    store.setState({ orbit: undefined });
    void stopWaiting(studio);
  } else if (option === 'attach') {
    // attachTo names the receiving bubble before the shared file input is opened, since the click
    // itself can't carry the id.
    store.setState({ attachTo: id });
    document.querySelector<HTMLInputElement>('.create-files')?.click();
  } else if (option === 'preview') {
    // Whatever has the keyboard now gets it back; the ring will be gone.
    controlOf(id)?.focus({ preventScroll: true });
    // Without a result, previewed becomes undefined and no preview is set.
    store.setState({ orbit: undefined, previewed: reference && { node: id, reference } });
  } else if (option === 'settings') {
    // One option, two targets: a text is opened for editing, other kinds for inspection.
    store.setState({ orbit: undefined, ...(kind === 'instruction' ? { edited: id } : { inspected: id }) });
  } else {
    // What is left of OrbitOption here is 'instruction', 'image' and 'video', the kinds a bubble
    // can be given.
    void chooseNodeKind(studio, id, option);
  }
}
