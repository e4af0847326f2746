import { Icon } from '@varnok/shell/kit/icon';
import { DelayedStatus } from '@varnok/shell/kit/loading';
import { Fragment, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { Bubble } from '../bubbles/bubble';
import { OrbitChoices } from '../bubbles/orbit-choices';
import { FloatingGlass } from '../glass/floating-glass';
import { gridSpacing } from '../glass/glass-renderer';
import { SceneGlass } from '../glass/scene-glass';
import { edgeKey, isMaker } from '../graph/graph-records';
import { PacketLayer } from '../packets/packet-layer';
import { usePresenceList } from '../scene/presence';
import { clampStageView, fitCreateView, restingView } from '../scene/stage-view';
import { SettingsInspector } from '../settings-inspector';
import { type Studio, useStudio, useStudioState } from '../studio';
import { ErrorAlert } from './error-alert';
import { followPointer } from './pointer-input';
import { RemoveControl } from './remove-control';
import { followKeys, takeKeys } from './stage-keys';
import { StartHint } from './start-hint';
import { useGradually } from './use-gradually';
import { Wires } from './wires';
import { fitStage, zoomStage } from './zoom-stage';
import './stage.css';

interface StageProps {
  light: boolean;
  hasGlass: boolean;
}

/** The canvas without end on which the bubbles lie. */
export function Stage({ light, hasGlass }: StageProps) {
  const studio = useStudio();
  const stage = useRef<HTMLElement>(null);
  const world = useRef<HTMLDivElement>(null);
  const [flow, setFlow] = useState<HTMLElement | null>(null);
  const isLoading = useStudioState((state) => state.isLoading);
  const isRunning = useStudioState((state) => state.isRunning);
  const session = useStudioState((state) => state.session?.id);
  const isEmpty = useStudioState((state) => state.session?.graph.nodes.length === 0);

  useLayoutEffect(() => {
    if (!stage.current || !world.current) return undefined;
    const ends = [
      followSize(studio, stage.current),
      followView(studio, stage.current, world.current),
      followPointer(studio, stage.current),
      followKeys(studio, stage.current),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, [studio]);

  const isShown = !isLoading && session !== undefined;
  useEffect(() => {
    if (isShown) takeKeys();
  }, [isShown, session]);
  return (
    <section
      ref={stage}
      className="create-stage product-pane"
      aria-label="Creation canvas"
      aria-busy={isRunning}
      // oxlint-disable-next-line no-noninteractive-tabindex -- it takes the keys of the canvas
      tabIndex={0}
    >
      <div className="create-canvas-area" aria-hidden="true" />
      {hasGlass && <SceneGlass light={light} />}
      <div ref={world} className="create-world">
        {isShown && (
          <Fragment key={session}>
            <Wires flow={flow} />
            <div ref={setFlow} className="create-flow" aria-hidden="true" />
            <PacketLayer light={light} />
            <Bubbles light={light} hasGlass={hasGlass} />
          </Fragment>
        )}
      </div>
      {hasGlass && <FloatingGlass light={light} />}
      {isLoading && <DelayedStatus className="create-empty">Loading sessions…</DelayedStatus>}
      {isShown && isEmpty && <StartHint />}
      {isShown && <Floating key={session} />}
      {isShown && <ZoomControls />}
      <ErrorAlert />
    </section>
  );
}

/** The world always covers the stage. */
function followSize({ scene, store }: Studio, stage: HTMLElement): () => void {
  const measure = () => {
    const isFirst = scene.size.width === 0;
    const { left, top } = stage.getBoundingClientRect();
    scene.origin = { x: left, y: top };
    scene.setSize({ width: stage.clientWidth, height: stage.clientHeight });
    const { session } = store.getState();
    const view = isFirst && session ? fitCreateView(session.graph.nodes, scene.size) : scene.view;
    scene.setView(clampStageView(view, scene.size));
  };
  measure();
  const observer = new ResizeObserver(measure);
  observer.observe(stage);
  return () => observer.disconnect();
}

/** Milliseconds without a movement after which the view rests. */
const RESTS_MS = 150;

/** Moves world and dots; nothing in them is drawn for it. */
function followView({ scene }: Studio, stage: HTMLElement, world: HTMLElement): () => void {
  let stopWaiting = () => {};
  const restSoon = () => {
    stopWaiting();
    let waited = 0;
    // Counted in frames: however slow they are, nothing that moves the view in each of them is at rest.
    stopWaiting = scene.move((_, passed) => {
      waited += passed;
      if (waited < RESTS_MS) return true;
      scene.setView(restingView(scene.view));
      return false;
    });
  };
  const show = () => {
    restSoon();
    const { x, y, scale } = scene.view;
    world.style.transform = `translate(${x}px, ${y}px) scale(${scale})`;
    stage.style.setProperty('--x', `${x}px`);
    stage.style.setProperty('--y', `${y}px`);
    stage.style.setProperty('--cell', `${gridSpacing * scale}px`);
  };
  show();
  const stop = scene.followView(show);
  return () => {
    stop();
    stopWaiting();
  };
}

function Bubbles({ light, hasGlass }: StageProps) {
  const nodes = useStudioState(({ session }) => session?.graph.nodes) ?? [];
  const { entries, exited } = usePresenceList(nodes, ({ id }) => id);
  const drawn = useGradually(entries.length, 15);
  return entries
    .slice(0, drawn)
    .map(({ key, value, visible }) => (
      <Bubble key={key} node={value} visible={visible} exited={exited} light={light} hasGlass={hasGlass} />
    ));
}

/** What belongs to one bubble or connection: its ring, its settings, its way out. */
function Floating() {
  const orbit = useStudioState((state) => state.orbit);
  const selection = useStudioState((state) => state.selection);
  const inspected = useStudioState((state) => state.inspected);
  const isCovered = useStudioState((state) => state.previewed !== undefined);
  const nodes = useStudioState(({ session }) => session?.graph.nodes) ?? [];
  const node = nodes.find(({ id }) => id === orbit?.node);
  const inspectedNode = nodes.find(({ id }) => id === inspected);

  const open = useMemo(() => (orbit && node ? [{ node, orbit }] : []), [node, orbit]);
  const rings = usePresenceList(open, (ring) => [ring.node.id, ring.node.kind, ring.orbit.contextual].join(':'));
  const ways = usePresenceList(selection ? [selection] : [], ({ edge }) => edgeKey(edge));
  const panels = usePresenceList(inspectedNode && isMaker(inspectedNode) ? [inspectedNode] : [], ({ id }) => id);
  return (
    <>
      {rings.entries.map(({ key, value, visible }) => (
        <OrbitChoices
          key={key}
          node={value.node}
          contextual={value.orbit.contextual}
          visible={visible}
          exited={() => rings.exited(key)}
        />
      ))}
      {ways.entries.map(({ key, value, visible }) => (
        <RemoveControl key={key} selection={value} visible={visible} exited={() => ways.exited(key)} />
      ))}
      {panels.entries.map(({ key, value, visible }) => (
        <SettingsInspector
          key={key}
          node={value}
          visible={visible && !isCovered}
          exited={() => visible || panels.exited(key)}
        />
      ))}
    </>
  );
}

function ZoomControls() {
  const studio = useStudio();
  const output = useRef<HTMLOutputElement>(null);
  useLayoutEffect(() => {
    const { scene } = studio;
    const show = () => {
      if (output.current) output.current.textContent = `${Math.round(scene.view.scale * 100)}%`;
    };
    show();
    return scene.followView(show);
  }, [studio]);
  return (
    <div className="create-zoom">
      <div className="create-zoom-group" role="group" aria-label="Zoom">
        <button
          type="button"
          className="icon-button"
          aria-label="Zoom out"
          data-tooltip="Zoom out"
          onClick={() => zoomStage(studio, 0.8)}
        >
          <Icon name="minus" />
        </button>
        <output ref={output} aria-label="Canvas zoom" />
        <button
          type="button"
          className="icon-button"
          aria-label="Zoom in"
          data-tooltip="Zoom in"
          onClick={() => zoomStage(studio, 1.25)}
        >
          <Icon name="plus" />
        </button>
      </div>
      <div>
        <button
          type="button"
          className="icon-button create-fit"
          aria-label="Fit canvas"
          data-tooltip="Fit canvas"
          onClick={() => fitStage(studio)}
        >
          <Icon name="maximize" />
        </button>
      </div>
    </div>
  );
}
