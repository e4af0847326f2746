/*
 * Draws the items of one payload along a connection, from the first frame until they vanish or
 * sink into the target. Each frame goes through `#step`, which reads the clock, and `#draw`, which
 * finds an ideal place per item and lets a spring follow it. The scene's threads and bodies are
 * read anew each time, so a moved bubble takes its packets along. On arrival `PacketFlow` either
 * sets `isWaiting` or calls `end`; `absorb` is meant for a packet that waits. Shapes are also
 * entered in `scene.packets`, and `end` must take them out again.
 */
import type { CreateEdge } from '@varnok/desktop/shared/service-records';
import { prefersReducedMotion } from '@varnok/shell/lib/use-reduced-motion';
import { edgeKey, type Point } from '../graph/graph-records';
import type { CreatePayload } from '../graph/payloads';
import { type GlassBody, landingPoint, roundBody } from '../scene/bubble-shape';
import {
  type Curve,
  type MeasuredCurve,
  measureCurve,
  pointAtLength,
  type Span,
  visibleSpan,
} from '../scene/connection-curve';
import type { Scene } from '../scene/scene';
import { itemsOf, PacketFace, type PacketLook } from './packet-face';
import {
  type Ideal,
  initialPacketState,
  type PacketSpringState,
  packetEasing,
  packetSettleMs,
  packetTargetInset,
  springStep,
  travelProgress,
  travelTime,
} from './packet-motion';

const RADIUS = 29;
const STAGGER_MS = 500;
const SPACING = 42;
const ABSORB_MS = 260;
const FADE_MS = 180;

interface Item {
  /**
   * Names this item in `scene.packets`. It is random, so two packets with the same content don't
   * overwrite each other's shapes.
   */
  key: string;
  face: PacketFace;
  /**
   * Undefined until the first frame that needs it, and for good under reduced motion.
   */
  spring: PacketSpringState | undefined;
}

export interface PacketRoute {
  edge: CreateEdge;
  payload: CreatePayload;
  /**
   * If true, the items stop at the target's outline and wait for `absorb`; if false, they run 52
   * units into it and are removed on arrival.
   */
  retain: boolean;
  forwarded: boolean;
}

/** Content on its way along a connection. */
export class Packet {
  readonly route: PacketRoute;
  /** It has arrived and stays at the rim of its target. */
  isWaiting = false;
  readonly #scene: Scene;
  readonly #items: Item[];
  readonly #arrived: () => void;
  #begun: number | undefined;
  /**
   * Its presence alone switches `#step` from travelling to sinking in; `begun` is filled in by the
   * first frame after that.
   */
  #absorbing: { begun: number | undefined; done: () => void } | undefined;
  #way: { curve: Curve; measured: MeasuredCurve; span: Span; key: string } | undefined;
  readonly #stops: (() => void)[];

  constructor(scene: Scene, layer: HTMLElement, look: PacketLook, route: PacketRoute, arrived: () => void) {
    this.route = route;
    this.#scene = scene;
    this.#arrived = arrived;
    this.#items = itemsOf(route.payload).map((item) => ({
      key: crypto.randomUUID(),
      face: new PacketFace(item, look, scene.view.scale),
      spring: undefined,
    }));
    layer.append(...this.#items.map(({ face }) => face.element));
    const { from, to } = route.edge;
    this.#stops = [
      scene.move((now) => this.#step(now)),
      scene.follow([from, to], () => {
        // A waiting packet no longer draws frame by frame, so it has to be redrawn when a bubble
        // moves. During absorption `#step` does that already.
        if (this.isWaiting && !this.#absorbing) this.#draw(0);
      }),
    ];
  }

  get isAbsorbed(): boolean {
    return this.#absorbing !== undefined;
  }

  /**
   * May run twice: after absorption `#step` calls it, `done` lets `PacketFlow.absorb` go on, and
   * that removes the packet once more. `done` is also called when absorption is cut short, or the
   * caller would wait forever.
   */
  end(): void {
    for (const stop of this.#stops) stop();
    for (const { key, face } of this.#items) {
      face.remove();
      this.#scene.packets.delete(key);
    }
    this.#scene.redraw();
    this.#absorbing?.done();
  }

  /** Has it sink into the bubble that it waits at. */
  absorb(done: () => void): void {
    this.#absorbing = { begun: undefined, done };
    // The first frame callback finished when the packet arrived, so sinking in needs one of its
    // own.
    this.#stops.push(this.#scene.move((now) => this.#step(now)));
  }

  #step(now: number): boolean {
    const absorbing = this.#absorbing;
    if (absorbing) {
      absorbing.begun ??= now;
      const progress = prefersReducedMotion() ? 1 : Math.min(1, (now - absorbing.begun) / ABSORB_MS);
      this.#draw(0, progress);
      if (progress < 1) return true;
      this.end();
      return false;
    }
    // A hidden window can make the packet arrive between two frames; stopping here keeps
    // `#arrived` from being called again.
    if (this.isWaiting) return false;
    // The clock starts with the first frame, not with construction, so a late first frame skips
    // nothing.
    this.#begun ??= now;
    const duration = this.#duration();
    const elapsed = prefersReducedMotion() ? duration : now - this.#begun;
    this.#draw(elapsed);
    if (elapsed < duration) return true;
    this.#arrived();
    return false;
  }

  /**
   * Lasts until the last item is there. For 390 units and three retained items: 3000 ms of way,
   * 1400 to settle and 1000 of stagger make 5400.
   */
  #duration(): number {
    const { start, end } = this.#currentWay().span;
    const stagger = Math.max(0, this.#items.length - 1) * STAGGER_MS;
    return travelTime(end - start) + (this.route.retain ? packetSettleMs : 0) + stagger;
  }

  /** The thread may be moved while something travels on it. */
  #currentWay() {
    const { edge, retain, forwarded } = this.route;
    // If the thread has gone from the scene meanwhile, the packet finishes on the last curve it
    // knew.
    const curve = this.#scene.threads.get(edgeKey(edge)) ?? this.#way?.curve;
    if (!curve) throw new Error('This connection is unavailable.');
    const [source, target] = [this.#body(edge.from, curve.from), this.#body(edge.to, curve.to)];
    // Bodies are compared by value, since they can move or grow while the curve stays the same
    // object. Then only the span is worked out again and the measured curve is kept.
    const key = JSON.stringify([source, target]);
    if (this.#way?.curve === curve && this.#way.key === key) return this.#way;
    const measured = this.#way?.curve === curve ? this.#way.measured : measureCurve(curve);
    // Negative insets lie inside the outline: forwarded content starts 36 units deep in its
    // source, other content 6.
    const insets = { source: forwarded ? -36 : -6, target: retain ? 0 : -packetTargetInset };
    this.#way = { curve, measured, key, span: visibleSpan(measured, source, target, insets) };
    return this.#way;
  }

  #body = (id: string, otherwise: Point): GlassBody => this.#scene.bodies.get(id) ?? roundBody(otherwise);

  /** All items at a time since the beginning; `absorbed` from 0 to 1 once they sink in. */
  #draw(elapsed: number, absorbed = 0): void {
    const scene = this.#scene;
    const { measured, span } = this.#currentWay();
    const { edge, retain, forwarded } = this.route;
    const target = this.#body(edge.to, measured.curve.to);
    // Where the thread arrives decides on which side they wait.
    const anchor = pointAtLength(
      measured,
      visibleSpan(measured, roundBody(measured.curve.from, 0), { ...target, strength: 0 }).end,
    );
    // The first 14% of absorption only nudges the items outward, by up to 2.5 units, and ends at 0
    // so that the pull sets in without a jump. Halfway through the rest, at 0.57, the pull is
    // 0.25.
    const pull = Math.max(0, (absorbed - 0.14) / 0.86) ** 2;
    const bounce = absorbed > 0 && absorbed < 0.14 ? 2.5 * Math.sin((Math.PI * absorbed) / 0.14) : 0;
    const length = span.end - span.start;
    const count = this.#items.length;
    // Closer together on a short way: three items on 90 units keep 30 apart, so even the last has
    // 30 units to go.
    const spacing = Math.min(SPACING, length / Math.max(1, count));
    const duration = travelTime(length);

    for (const [at, item] of this.#items.entries()) {
      const time = Math.max(0, elapsed - STAGGER_MS * at);
      const landing = landingPoint(target, anchor, at, count);
      const own = Math.max(0, length - (retain ? at * spacing : 0));
      const shareAt = (after: number) =>
        packetEasing(retain ? travelProgress(after, duration) : Math.min(1, after / duration), own, forwarded, !retain);
      // Retained items leave the thread for their landing place over the last 18% of their share:
      // at 0.91 `near` is 0.5, and so is the blend.
      const ideal: Ideal = (after) => {
        if (this.isWaiting) return landing;
        const share = shareAt(after);
        const point = pointAtLength(measured, span.start + own * share);
        const near = retain ? Math.max(0, Math.min(1, (share - 0.82) / 0.18)) : 0;
        const blend = near * near * (3 - 2 * near);
        return { x: point.x + (landing.x - point.x) * blend, y: point.y + (landing.y - point.y) * blend };
      };
      let position: Point = landing;
      if (!this.isWaiting && !prefersReducedMotion()) {
        item.spring ??= initialPacketState(ideal);
        position = springStep(item.spring, time, ideal);
      }
      const x = position.x + (target.x - position.x) * pull + landing.dx * bounce;
      const y = position.y + (target.y - position.y) * pull + landing.dy * bounce;
      const isOnItsWay = elapsed >= STAGGER_MS * at || this.isWaiting;
      // Forwarded items appear whole when their turn comes; others fade in, and grow with it, over
      // 180 ms.
      const opacity = this.isWaiting ? 1 : forwarded ? Number(isOnItsWay) : Math.min(1, time / FADE_MS);
      const form = this.isWaiting ? STILL : stretchOf(item.spring, ideal, time);
      this.#show(item, { x, y }, opacity, (1 - pull) * opacity, form);
    }
    scene.redraw();
  }

  #show({ key, face }: Item, { x, y }: Point, opacity: number, size: number, form: Form): void {
    const { packets, bodies } = this.#scene;
    const radius = RADIUS * size;
    const { style } = face.element;
    style.opacity = String(opacity);
    style.transform = `translate(${x}px, ${y}px) rotate(${form.tilt}rad) scale(${size * form.width}, ${size * form.height})`;
    face.paint(x, y, size, bodies.values());
    // Items whose turn hasn't come, or which have sunk in fully, have size 0 and must leave no
    // shape behind in the scene.
    if (radius <= 0) {
      packets.delete(key);
      return;
    }
    const halfWidth = radius * form.width;
    const halfHeight = radius * form.height;
    packets.set(key, {
      x,
      y,
      halfWidth,
      halfHeight,
      cornerRadius: Math.min(halfWidth, halfHeight),
      angle: 0,
      strength: 0,
    });
  }
}

/**
 * How one item departs from a plain circle; width and height are factors of its size.
 */
interface Form {
  /** Radians. */
  tilt: number;
  width: number;
  height: number;
}
const STILL: Form = { tilt: 0, width: 1, height: 1 };

/** A packet is drawn long where it is pulled along, and leans into its curves. */
function stretchOf(spring: PacketSpringState | undefined, ideal: Ideal, time: number): Form {
  if (!spring) return STILL;
  // The ideal velocity is taken from 8 ms before to 8 ms after; at time 0 only the later half
  // exists, hence the computed `seconds`.
  const [before, after] = [ideal(Math.max(0, time - 8)), ideal(time + 8)];
  const seconds = (time + 8 - Math.max(0, time - 8)) / 1000;
  const heading = Math.atan2(after.y - before.y, after.x - before.x);
  const [cos, sin] = [Math.cos(heading), Math.sin(heading)];
  const goal = ideal(time);
  const lag = { x: spring.position.x - goal.x, y: spring.position.y - goal.y };
  const speed = {
    x: spring.velocity.x - (after.x - before.x) / seconds,
    y: spring.velocity.y - (after.y - before.y) / seconds,
  };
  const along = (vector: Point) => Math.abs(cos * vector.x + sin * vector.y);
  // Being 42 units a second off the ideal speed gives 0.1, and a lag of 9 units another 0.05; more
  // than 0.16 is cut off.
  const stretch = Math.min(0.16, along(speed) / 420 + along(lag) / 180);
  return {
    tilt: Math.max(-0.09, Math.min(0.09, (cos * speed.y - sin * speed.x) / 600)),
    width: Math.hypot((1 + stretch) * cos, (1 - stretch) * sin),
    height: Math.hypot((1 + stretch) * sin, (1 - stretch) * cos),
  };
}
