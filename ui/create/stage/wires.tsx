import type { CreateEdge } from '@varnok/desktop/shared/service-records';
import { useReducedMotion } from '@varnok/shell/lib/use-reduced-motion';
import { memo, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { isEdgeLocked, nodeOf } from '../actions/node-actions';
import { edgeKey, isVideo, NODE_WIDTH, type Point, resultOf, VIDEO_HEIGHT } from '../graph/graph-records';
import { BUBBLE_RADIUS, roundBody } from '../scene/bubble-shape';
import {
  curveExitAngle,
  curvePath,
  measureCurve,
  type Span,
  threadCurve,
  visibleSpan,
} from '../scene/connection-curve';
import type { Scene } from '../scene/scene';
import { useStudio, useStudioState } from '../studio';
import { ConnectionControl } from './connection-control';
import { ARROWS, ArrowFlow } from './connection-flow';
import { useGradually } from './use-gradually';
import './wires.css';

/** Among more connections than this nobody could follow an arrow head, nor the browser move them all. */
const CROWDED = 150;

/** All connections, and the one on its way out of a bubble. `flow` is where their arrow heads drift. */
export function Wires({ flow }: { flow: HTMLElement | null }) {
  const edges = useStudioState(({ session }) => session?.graph.edges) ?? [];
  const drawn = useGradually(edges.length, 20);
  return (
    <svg className="create-wires" aria-label="Connections">
      <desc id="create-trajectory-help">
        Click to remove. Hold and drag to reshape. Home resets. Arrow keys bend the curve; Escape cancels.
      </desc>
      {edges.slice(0, drawn).map((edge) => (
        <Wire key={edgeKey(edge)} edge={edge} flow={edges.length > CROWDED ? null : flow} />
      ))}
      <DragWire />
    </svg>
  );
}

/** Arrow heads go a little into their target. */
const INSETS = { source: 0, target: -14 };
/** Half the width of the focus mark, whose ends are round. */
const FOCUS_CAP = 8;

/** The mark of the focus lies between the bubbles, not in them. */
function markFocus({ style }: SVGPathElement, { start, end }: Span): void {
  const from = start + FOCUS_CAP;
  const length = Math.max(0, end + INSETS.target - FOCUS_CAP - from);
  style.strokeDasharray = `${length} 1000000`;
  style.strokeDashoffset = `${-from}`;
}

/** The zoom below which arrow heads are smaller than two pixels: dust that moves. */
const FAR = 0.4;

const Wire = memo(function Wire({ edge, flow }: { edge: CreateEdge; flow: HTMLElement | null }) {
  const { scene, painting } = useStudio();
  const key = edgeKey(edge);
  const { from, to, bend } = edge;
  const isFromCard = useStudioState((state) => isCard(state, from));
  const isToCard = useStudioState((state) => isCard(state, to));
  const target = useStudioState((state) => nodeOf(state, to)?.kind);
  const isSelected = useStudioState(({ selection }) => selection !== undefined && edgeKey(selection.edge) === key);
  const isDisabled = useStudioState((state) => state.attaching !== undefined || isEdgeLocked(state, edge));
  const isStill = useReducedMotion();
  const line = useRef<SVGPathElement>(null);
  const hit = useRef<SVGPathElement>(null);
  const focus = useRef<SVGPathElement>(null);
  const arrows = useRef<(HTMLElement | null)[]>([]);

  useLayoutEffect(() => {
    const drift = new ArrowFlow(
      arrows.current.filter((arrow) => arrow !== null),
      isStill,
    );
    const lay = () => {
      const [source, end] = [scene.centres.get(from), scene.centres.get(to)];
      if (!source || !end) return;
      const shown = scene.bends.has(key) ? scene.bends.get(key) : bend;
      const curve = threadCurve(source, end, isFromCard, shown);
      scene.threads.set(key, curve);
      if (!scene.hasGlass) line.current?.setAttribute('d', curvePath(curve));
      painting.soon(key);
    };
    /** Where it can be pressed, and its arrow heads: with many threads these may come a frame later. */
    const layRest = () => {
      const curve = scene.threads.get(key);
      if (!curve) return;
      for (const element of [hit, focus]) element.current?.setAttribute('d', curvePath(curve));
      const leaves = scene.bodies.get(from) ?? roundBody(curve.from, isFromCard ? 0 : BUBBLE_RADIUS);
      const arrives = isToCard ? cardBody(curve.to) : (scene.bodies.get(to) ?? roundBody(curve.to));
      const isFar = painting.zoom < FAR;
      const marked = hit.current === document.activeElement ? focus.current : null;
      if (isFar) drift.end();
      if (isFar && !marked) return;
      const measured = measureCurve(curve);
      const span = visibleSpan(measured, leaves, arrives, INSETS);
      if (marked) markFocus(marked, span);
      if (!isFar) drift.lay(measured, span);
    };
    const control = hit.current;
    control?.addEventListener('focus', layRest);
    const ends = [
      painting.add(key, { paint: layRest, place: () => scene.threads.get(key)?.to }),
      scene.follow([from, to], lay),
    ];
    // At once: something may be about to travel on it.
    lay();
    return () => {
      for (const stop of ends) stop();
      control?.removeEventListener('focus', layRest);
      drift.end();
      scene.threads.delete(key);
      scene.redraw();
    };
  }, [scene, painting, key, from, to, bend, isFromCard, isToCard, isStill, flow]);

  return (
    <g data-selected={isSelected || undefined}>
      <path ref={line} className="create-wire" />
      <ConnectionControl
        edge={edge}
        direction={isFromCard ? 1 : undefined}
        name={`Connection to ${target ?? 'action'}`}
        expanded={isSelected}
        disabled={isDisabled}
        path={hit}
      />
      <path ref={focus} className="create-trajectory-focus" aria-hidden="true" />
      {flow &&
        createPortal(
          ARROWS.map((at) => (
            <i
              key={at}
              ref={(element) => {
                arrows.current[at] = element;
              }}
              hidden={isSelected}
            />
          )),
          flow,
          key,
        )}
    </g>
  );
});

const isCard = (state: Parameters<typeof nodeOf>[0], id: string) => {
  const node = nodeOf(state, id);
  return Boolean(state.session && node && isVideo(resultOf(state.session, node)));
};

const cardBody = ({ x, y }: Point) => ({
  x,
  y: y + (VIDEO_HEIGHT - 144) / 2,
  halfWidth: NODE_WIDTH / 2,
  halfHeight: VIDEO_HEIGHT / 2,
  cornerRadius: 20,
  angle: 0,
  strength: 0,
});

function DragWire() {
  const { scene } = useStudio();
  const wire = useRef<SVGGElement>(null);
  const line = useRef<SVGPathElement>(null);
  const end = useRef<SVGCircleElement>(null);
  useLayoutEffect(
    () =>
      scene.paint(() => {
        const { tip, view } = scene;
        const path = dragPath(scene);
        if (wire.current) wire.current.style.display = path ? '' : 'none';
        if (!tip || !path) return;
        line.current?.setAttribute('d', path);
        line.current?.setAttribute('stroke-width', String(1.5 / view.scale));
        end.current?.setAttribute('cx', String(tip.x));
        end.current?.setAttribute('cy', String(tip.y));
        end.current?.setAttribute('r', String(3 / view.scale));
      }),
    [scene],
  );
  return (
    <g ref={wire} style={{ display: 'none' }}>
      <path ref={line} className="create-wire-drag" />
      <circle ref={end} className="create-wire-tip" />
    </g>
  );
}

/** Leaves the rim where the bubble bulges, and comes in flat. */
function dragPath({ tip, centres, bodies }: Scene): string | undefined {
  const centre = tip && centres.get(tip.source);
  if (!tip || !centre) return undefined;
  const isFromCard = !bodies.has(tip.source);
  const angle = isFromCard ? 0 : curveExitAngle(centre, tip);
  const reach = isFromCard ? NODE_WIDTH / 2 : BUBBLE_RADIUS + 20;
  const from = { x: centre.x + Math.cos(angle) * reach, y: centre.y + Math.sin(angle) * reach };
  const handle = Math.min(100, 0.35 * Math.hypot(tip.x - from.x, tip.y - from.y));
  const [x, y] = [Math.cos(angle) * handle, Math.sin(angle) * handle];
  return curvePath({
    from,
    first: { x: from.x + x, y: from.y + y },
    second: { x: tip.x - x, y: tip.y - y * 0.3 },
    to: tip,
  });
}
