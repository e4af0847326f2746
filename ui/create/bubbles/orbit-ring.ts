/*
 * Moves the buttons of a bubble along a rounded rectangle around it and keeps a matching circle
 * for each in scene.floating. The scene drives it: each step of its movement goes through #turn,
 * which updates speed, angle, growth and shape, while changes of the view, the node or the
 * presence go straight to #place. #place is the one spot that writes positions. A ring registers
 * itself on construction, so its owner must call end.
 */
import { prefersReducedMotion } from '@varnok/shell/lib/use-reduced-motion';
import {
  type BodyShape,
  BUBBLE_RADIUS,
  circle,
  orbitAngle,
  roundBody,
  roundedRectBoundaryPoint,
} from '../scene/bubble-shape';
import { easeOut } from '../scene/frame-loop';
import { Presence } from '../scene/presence';
import { type Scene, toStage } from '../scene/scene';

/** Units between the middle of a bubble at rest and those of its choices. */
const RING = 143.56;
const CHOICE_RADIUS = 44;
/** Share by which a choice grows under the pointer. */
const GROWN_BY = 0.24;
const GROW_MS = 240;
/**
 * For one full turn at full speed, which is 10 degrees a second.
 */
const TURN_MS = 36_000;
const FIRST_ANGLE = (-3 * Math.PI) / 4;
/** Milliseconds in which the ring takes up speed, and in which it comes closer again. */
const SPEEDS_UP = 160;
const COMES_CLOSER = 180;

interface Choice {
  element: HTMLElement;
  /**
   * From 0 to 1, before easing. It widens the circle in scene.floating, not the element.
   */
  growth: number;
}

/** Leads the choices around their bubble. It rests for the pointer and the keyboard. */
export class OrbitRing {
  readonly #scene: Scene;
  readonly #node: string;
  readonly #choices: Choice[];
  readonly #presence: Presence;
  readonly #stops: (() => void)[];
  #angle = FIRST_ANGLE;
  /**
   * Share of the full speed: 0 at rest, 1 when turning freely.
   */
  #speed = 1;
  /**
   * The path of the choices, kept between steps because it may lag behind the bubble. Undefined
   * until the first #place.
   */
  #shape: BodyShape | undefined;
  #isClosing = false;

  constructor(scene: Scene, node: string, elements: readonly HTMLElement[]) {
    this.#scene = scene;
    this.#node = node;
    this.#choices = elements.map((element) => ({ element, growth: 0 }));
    this.#presence = new Presence(scene, () => this.#place());
    this.#stops = [
      scene.move((_, passed) => this.#turn(passed)),
      scene.followView(() => this.#place()),
      scene.follow([node], () => this.#place()),
    ];
    // Gives the elements a position at once instead of leaving them untransformed until the scene
    // next moves.
    this.#place();
  }

  /**
   * The keys count from choice-0 in any ring and don't name the node. A ring must therefore end
   * before its successor is made, or it would delete the successor's circles.
   */
  end(): void {
    this.#presence.end();
    for (const stop of this.#stops) stop();
    for (const at of this.#choices.keys()) this.#scene.floating.delete(`choice-${at}`);
    this.#scene.redraw();
  }

  show(visible: boolean, done?: () => void): void {
    // While closing, the ring neither turns nor changes its shape, so the choices vanish where
    // they were. Showing it again lifts this.
    this.#isClosing = !visible;
    this.#presence.show(visible, done);
  }

  #turn(passed: number): boolean {
    const isStill = prefersReducedMotion();
    // Nobody should have to aim at what moves.
    const isNear = this.#scene.near !== undefined;
    const rests = isStill || this.#isClosing || isNear || this.#isUsed(':hover, :focus-visible');
    const target = rests ? 0 : 1;
    // Approaches the target exponentially, so the pace does not depend on the frame rate: from 1
    // towards 0, about 0.37 is left after 160 ms. With reduced motion it is 0 at once.
    this.#speed = isStill ? 0 : target + (this.#speed - target) * Math.exp(-passed / SPEEDS_UP);
    this.#angle += (passed / TURN_MS) * 2 * Math.PI * this.#speed;
    for (const choice of this.#choices) {
      const wanted = isWanted(choice.element) ? 1 : 0;
      const step = isStill ? 1 : passed / GROW_MS;
      // Growth runs back from wherever it got to: 120 ms under the pointer give 0.5, and leaving
      // then takes another 120 ms to reach 0.
      choice.growth = Math.max(0, Math.min(1, choice.growth + (wanted ? step : -step)));
    }
    // Infinity leaves nothing of the old shape in the exponential, so reduced motion jumps to the
    // new one.
    this.#shape = this.#nextShape(isStill ? Infinity : passed);
    this.#place();
    return true;
  }

  #isUsed(how: string): boolean {
    return this.#choices.some(({ element }) => element.matches(how));
  }

  /** Grows with the bubble at once and follows it back slowly, or not at all under the pointer. */
  #nextShape(passed: number): BodyShape {
    const body = this.#scene.bodies.get(this.#node) ?? circle(BUBBLE_RADIUS);
    // The same room is added on each side, so the distance between a bubble and its choices holds
    // when the bubble grows.
    const room = RING - BUBBLE_RADIUS;
    const target = {
      halfWidth: body.halfWidth + room,
      halfHeight: body.halfHeight + room,
      cornerRadius: body.cornerRadius + room,
    };
    const last = this.#shape;
    if (!last) return target;
    // A choice under the pointer must not slip away, even if the bubble changes size.
    if (this.#isClosing || this.#isUsed(':hover')) return last;
    // With the keyboard on a choice, the full difference is kept: the ring can still widen but
    // doesn't come closer.
    const left = this.#isUsed(':focus-visible') ? 1 : Math.exp(-passed / COMES_CLOSER);
    const follow = (now: number, wanted: number) => wanted + (now - wanted) * left;
    // The larger value wins, so growing is immediate and only shrinking is eased. From 200 to a
    // target of 150, it is at about 168 after 180 ms.
    const halfWidth = Math.max(target.halfWidth, follow(last.halfWidth, target.halfWidth));
    const halfHeight = Math.max(target.halfHeight, follow(last.halfHeight, target.halfHeight));
    const cornerRadius = follow(last.cornerRadius, target.cornerRadius);
    // A corner can't be rounder than half a side, which matters here because the sides may jump
    // while the radius is eased.
    return { halfWidth, halfHeight, cornerRadius: Math.min(cornerRadius, halfWidth, halfHeight) };
  }

  #place(): void {
    const { view, centres, floating } = this.#scene;
    this.#shape ??= this.#nextShape(0);
    // A node the scene has no centre for is treated as lying at the origin, so placing never
    // fails.
    const centre = centres.get(this.#node) ?? roundBody({ x: 0, y: 0 });
    const scale = view.scale * this.#presence.value;
    for (const [at, { element, growth }] of this.#choices.entries()) {
      const beside = roundedRectBoundaryPoint(this.#shape, orbitAngle(at, this.#choices.length, this.#angle));
      const { x, y } = toStage(view, { x: centre.x + beside.x, y: centre.y + beside.y });
      element.style.transform = `translate(${x}px, ${y}px) scale(${scale})`;
      // At a scale of 1, a fully grown choice gets a radius of 44 × 1.24 = 54.56.
      floating.set(`choice-${at}`, { x, y, ...circle(CHOICE_RADIUS * scale * (1 + GROWN_BY * easeOut(growth))) });
    }
    this.#scene.redraw();
  }
}

/**
 * A disabled choice doesn't grow, though pointing at it still brings the ring to rest, since
 * #isUsed does not ask whether it is enabled.
 */
const isWanted = (element: HTMLElement) => element.matches(':enabled:is(:hover, :focus-visible)');
