import type { Box } from '@varnok/canvas-core/interface';
import { desktop } from '@varnok/shell/bridge';
import { prefersReducedMotion } from '@varnok/shell/lib/use-reduced-motion';
import { withEntry } from '@varnok/shell/lib/with-entry';
import { type RefObject, useEffect, useRef, useState } from 'react';
import { localRect } from '../stage/stage-elements';
import type { Point } from '../stage/viewport';
import { type Canvas, type CanvasViewProps, useCanvas, useCanvasState } from '../state/canvas-state';
import { AGENT_PRIMARY_COLOR, agentColor, glideTime, tipOf } from './cursor-place';
import './agent-cursors.css';

/** Milliseconds that a pointer is seen after it has come somewhere. */
const SEEN_FOR = 1350;
const PULSE_TIME = 320;

/** What an agent had to do with last: layers it changed or looked at, or a frame it is writing. */
type CursorEvent =
  | { readonly action: 'edit' | 'inspect'; readonly revision: number; readonly targetIds: readonly string[] }
  | { readonly action: 'draft'; readonly frameId: string; readonly sectionId: string | undefined };

type AgentCursorsProps = Pick<CanvasViewProps, 'canvasId' | 'sessionId' | 'working' | 'agents' | 'active'>;

/** Shows where agents are, as long as one of them works. Mount it anew for each canvas and conversation. */
export function AgentCursors(props: AgentCursorsProps) {
  // Agents keep their colours while they rest.
  const [palette] = useState(() => new Map<string, string>());
  const isAnyWorking = props.working || props.agents.some(({ running }) => running);
  return props.active && isAnyWorking ? <WorkingCursors {...props} palette={palette} /> : null;
}

function WorkingCursors(props: AgentCursorsProps & { palette: Map<string, string> }) {
  const { canvasId, sessionId, working, agents, palette } = props;
  const { store, live } = useCanvas();
  const [events, setEvents] = useState<ReadonlyMap<string, CursorEvent>>(new Map());

  useEffect(() => {
    const record = (agent: string, event: CursorEvent) => setEvents((last) => withEntry(last, agent, event));
    const { previews } = store.getState();
    for (const [agent, draft] of newDrafts(previews, new Map())) record(agent, draft);
    const stops = [
      desktop.canvas.onPresence(({ agentId, ...event }) => {
        if (event.canvasId === canvasId && event.targetIds.length > 0) record(agentId, event);
      }),
      store.subscribe((state, last) => {
        if (state.previews === last.previews) return;
        for (const [agent, draft] of newDrafts(state.previews, last.previews)) record(agent, draft);
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [store, canvasId]);
  useEffect(() => {
    const hasStopped = (id: string) =>
      isMain(id, sessionId) ? !working : agents.some((agent) => agent.id === id && !agent.running);
    setEvents((last) =>
      [...last.keys()].some(hasStopped) ? new Map([...last].filter(([id]) => !hasStopped(id))) : last,
    );
  }, [sessionId, working, agents]);
  useLabelsUnderPointer(live.stage);

  return [...events].map(([id, event]) => {
    const looks = isMain(id, sessionId)
      ? { color: AGENT_PRIMARY_COLOR }
      : { color: colorOf(id, palette), label: agents.find((agent) => agent.id === id)?.title ?? 'Subagent' };
    return <AgentCursor key={id} id={id} event={event} {...looks} />;
  });
}

/** The conversation's own agent; "primary" when nobody knows whose call it was. */
const isMain = (id: string, sessionId: string | undefined) => id === 'primary' || id === sessionId;

function colorOf(id: string, palette: Map<string, string>): string {
  const color = palette.get(id) ?? agentColor(palette.size);
  palette.set(id, color);
  return color;
}

type Previews = ReturnType<Canvas['store']['getState']>['previews'];

/** Where agents have come since, by their sessions. */
function newDrafts(previews: Previews, last: Previews): [agent: string, CursorEvent][] {
  return [...previews].flatMap(([frameId, { writes }]) => {
    const known = last.get(frameId)?.writes;
    return writes
      .filter((write) => !known?.includes(write))
      .map(({ sessionID, sections }): [string, CursorEvent] => [
        sessionID,
        { action: 'draft', frameId, sectionId: sections.at(-1)?.id },
      ]);
  });
}

interface AgentCursorProps {
  id: string;
  event: CursorEvent;
  color: string;
  label?: string;
}

function AgentCursor({ id, event, color, label }: AgentCursorProps) {
  const canvas = useCanvas();
  const cursor = useRef<HTMLDivElement>(null);
  const ring = useRef<HTMLElement>(null);
  /** Where it is seen; nowhere after it has faded. */
  const place = useRef<Point>(undefined);
  const seen = useRef<CursorEvent>(undefined);
  // Only the document that the event speaks of has its layers where they are.
  const isDue = useCanvasState(({ doc }) => event.action === 'draft' || (doc?.revision ?? 0) >= event.revision);
  const isWriting = useCanvasState(({ previews }) =>
    [...previews.values()].some(({ writes }) => writes.some(({ sessionID }) => sessionID === id)),
  );

  useEffect(() => {
    if (isWriting) return undefined;
    const timer = setTimeout(() => {
      seen.current = event;
      place.current = undefined;
      cursor.current?.style.setProperty('opacity', '0');
    }, SEEN_FOR);
    return () => clearTimeout(timer);
  }, [event, isWriting]);

  useEffect(() => {
    if (!isDue || seen.current === event) return undefined;
    const frame = requestAnimationFrame(() => {
      seen.current = event;
      const tip = findTip(canvas, event);
      const time = tip && move(cursor, place.current, tip, canvas.live.current.zoom);
      if (!tip) cursor.current?.style.setProperty('opacity', '0');
      place.current = tip;
      if (time !== undefined && event.action === 'edit' && !prefersReducedMotion()) pulse(ring, time);
    });
    return () => cancelAnimationFrame(frame);
  }, [canvas, event, isDue]);

  return (
    <div
      ref={cursor}
      className="cv-agent-cursor"
      data-agent={id}
      style={{ '--cv-agent': color, opacity: 0 } as React.CSSProperties}
    >
      <div ref={canvas.live.keepSize}>
        <i ref={ring} />
        <svg viewBox="0 0 16 16" aria-hidden="true">
          <path d="M1.5 1.5 14 6.3 8.3 8.3 6.3 14Z" />
        </svg>
        {label !== undefined && <span>{label}</span>}
      </div>
    </div>
  );
}

/** Glides there, or is there at once when it was nowhere before. Answers the milliseconds of the way. */
function move(cursor: RefObject<HTMLElement | null>, from: Point | undefined, to: Point, zoom: number): number {
  const time = from && !prefersReducedMotion() ? glideTime(Math.hypot(to.x - from.x, to.y - from.y) * zoom) : 0;
  if (cursor.current) {
    const { style } = cursor.current;
    style.setProperty('--glide', `${time}ms`);
    style.translate = `${to.x}px ${to.y}px`;
    style.opacity = '1';
  }
  return time;
}

function pulse(ring: RefObject<HTMLElement | null>, delay: number) {
  for (const running of ring.current?.getAnimations() ?? []) running.cancel();
  ring.current?.animate(
    [
      { opacity: 0.8, scale: 0.2 },
      { opacity: 0, scale: 1 },
    ],
    { delay, duration: PULSE_TIME, easing: 'ease-out' },
  );
}

function findTip({ elements, live, store }: Canvas, event: CursorEvent): Point | undefined {
  if (event.action !== 'draft') {
    for (const id of event.targetIds) {
      const box = elements.boxOf(id);
      if (box) return tipOf(box, elements.frameContent(id) !== undefined);
    }
    return undefined;
  }
  const { frameId, sectionId } = event;
  const frame = store
    .getState()
    .doc?.pages.flatMap(({ frames }) => frames)
    .find(({ id }) => id === frameId);
  if (!frame) return undefined;
  const wrap = elements.wrapOf(frameId);
  const drawn = wrap && sectionId !== undefined && firstElementOf(wrap, sectionId);
  if (!drawn) return tipOf(frame, true);
  const box: Box = localRect(drawn, wrap, live.shown.zoom);
  return tipOf({ ...box, x: frame.x + box.x, y: frame.y + box.y }, false);
}

/** Of a section that is drawn before it is saved. */
function firstElementOf(wrap: HTMLElement, sectionId: string): Element | undefined {
  const root = wrap.querySelector('.cv-provisional-stratum')?.shadowRoot;
  const section = root?.querySelector(`[data-extract-section="${CSS.escape(sectionId)}"]`);
  return [...(section?.children ?? [])].find((element) => element.getClientRects().length > 0);
}

/** The arrows let the pointer through; whoever has a name tells it while the pointer is over its arrow. */
function useLabelsUnderPointer(stage: HTMLElement | undefined) {
  useEffect(() => {
    if (!stage) return undefined;
    const show = (isUnder: (arrow: DOMRect) => boolean) => {
      for (const cursor of stage.querySelectorAll<HTMLElement>('.cv-agent-cursor:has(span)')) {
        const arrow = cursor.querySelector('svg')?.getBoundingClientRect();
        cursor.toggleAttribute('data-hover', arrow !== undefined && isUnder(arrow));
      }
    };
    const moved = ({ clientX: x, clientY: y }: PointerEvent) =>
      show(({ left, top, right, bottom }) => x >= left && x <= right && y >= top && y <= bottom);
    const left = () => show(() => false);
    stage.addEventListener('pointermove', moved, { passive: true });
    stage.addEventListener('pointerleave', left);
    return () => {
      stage.removeEventListener('pointermove', moved);
      stage.removeEventListener('pointerleave', left);
    };
  }, [stage]);
}
