import { prefersReducedMotion } from '@varnok/shell/lib/use-reduced-motion';
import { centreOf, type Point } from '../graph/graph-records';
import {
  type BodyShape,
  BUBBLE_RADIUS,
  type BulgingShape,
  bubbleBodyMetrics,
  circle,
  type GlassBody,
  type Size,
} from '../scene/bubble-shape';
import { curveExitAngle } from '../scene/connection-curve';
import { easeOut } from '../scene/frame-loop';
import type { Painting } from '../scene/painting';
import { Presence } from '../scene/presence';
import type { Scene } from '../scene/scene';
import type { Studio } from '../studio';

const GROW_MS = 240;
const RESIZE_MS = 180;
const FADE_MS = 180;
/** Units that a bubble without a picture or text grows under the pointer. */
const GROWN_BY = 17;
/** Units between the outline and what can be pressed: the rim draws out connections. */
export const RIM = 6;
/** Units of a bulge at full pull. */
const BULGE = 20;

/** Called with the shape whenever it has changed, and with the growth from 0 to 1. */
export type ShapeListener = (shape: BulgingShape, growth: number) => void;

/** A bubble in the scene: where it is, how far it has grown, how it leans. */
export class BubbleBody {
  readonly id: string;
  readonly scene: Scene;
  readonly painting: Painting;
  /** What it shows lies in this shape; a scaling of the whole bubble is not part of it. */
  shape: BulgingShape = { ...circle(BUBBLE_RADIUS), angle: 0, strength: 0 };
  growth = 0;
  /** Something that can hover is over it. */
  isHovered = false;
  readonly #element: HTMLElement;
  readonly #presence: Presence;
  readonly #listeners = new Set<ShapeListener>();
  readonly #remove: () => void;
  #place: Point;
  /** Of its picture. */
  #aspect: number | undefined;
  /** Of its text, when grown. */
  #size: Size | undefined;
  #isFlat = false;
  #hadFocus = false;
  #target = 0;
  #stopGrowing = () => {};
  #stopResizing = () => {};
  /** The shape it had before its picture came or went, and the share of the way from there. */
  #last: { shape: BodyShape; share: number } | undefined;
  #stopMorphing = () => {};

  constructor(
    { scene, painting }: Pick<Studio, 'scene' | 'painting'>,
    { id, element, place }: { id: string; element: HTMLElement; place: Point },
  ) {
    this.scene = scene;
    this.painting = painting;
    this.id = id;
    this.#element = element;
    this.#place = place;
    this.#presence = new Presence(scene, () => scene.reshape(id));
    this.#remove = scene.addBody(id, () => this.#shape());
    this.#shape();
  }

  end(): void {
    this.#presence.end();
    this.#stopGrowing();
    this.#stopResizing();
    this.#stopMorphing();
    this.#remove();
  }

  show(visible: boolean, done?: () => void): void {
    this.#presence.show(visible, done);
  }

  moveTo(place: Point): void {
    this.#place = place;
    this.scene.reshape(this.id);
  }

  /** A clip stands in a card; there is no glass about it. */
  setFlat(isFlat: boolean): void {
    this.#isFlat = isFlat;
    this.scene.reshape(this.id);
  }

  setAspect(aspect: number | undefined): void {
    this.#aspect = aspect;
    this.scene.reshape(this.id);
    if (this.growth === 0) return;
    // Open below a resting pointer, it would jump from one shape to the other.
    const { shape } = this;
    this.#last = { shape, share: 0 };
    this.#stopMorphing();
    this.#stopMorphing = this.#animate(RESIZE_MS, (share) => {
      this.#last = share < 1 ? { shape, share } : undefined;
    });
  }

  setSize(size: Size | undefined): void {
    const from = this.#size;
    if (from?.width === size?.width && from?.height === size?.height) return;
    this.#stopResizing();
    if (!from || !size) {
      this.#size = size;
      this.scene.reshape(this.id);
      return;
    }
    this.#stopResizing = this.#animate(RESIZE_MS, (share) => {
      this.#size = {
        width: from.width + (size.width - from.width) * share,
        height: from.height + (size.height - from.height) * share,
      };
    });
  }

  /** Grows to what it shows, or back to its circle. */
  grow(isGrown: boolean): void {
    const hasShape = this.#aspect !== undefined || this.#size !== undefined;
    // Growing alone is motion for its own sake; what shows more of a picture or text stays.
    const target = isGrown && (hasShape || !prefersReducedMotion()) ? 1 : 0;
    if (target === this.#target) return;
    this.#target = target;
    this.#stopGrowing();
    const from = this.growth;
    this.#stopGrowing = this.#animate(GROW_MS, (share) => {
      this.growth = from + (target - from) * share;
    });
  }

  isFocused(): boolean {
    return this.#element.matches(':has(:focus-visible)');
  }

  /** Leads an element to full sight, or out of it, from wherever it is. */
  fade({ style }: HTMLElement, visible: boolean, done: () => void): () => void {
    const target = visible ? 1 : 0;
    const from = Number(style.opacity || 0);
    style.opacity = String(from);
    return this.#animate(FADE_MS, (share) => {
      style.opacity = String(from + (target - from) * share);
      if (share === 1) done();
    });
  }

  /**
   * Keeps the keyboard's place at the bubble when its control makes room for another one, also after
   * a while without any. Whoever has gone elsewhere meanwhile stays there.
   */
  keepFocus(control: HTMLElement): () => void {
    if (this.#hadFocus && document.activeElement === document.body) control.focus({ preventScroll: true });
    this.#hadFocus = false;
    return () => {
      this.#hadFocus = document.activeElement === control;
    };
  }

  /** Paints its face now and whenever it has to be painted anew. */
  paint(paint: () => void): () => void {
    return this.painting.add(this.id, { isFace: true, paint, place: () => this.scene.centres.get(this.id) });
  }

  /** Listens to the shape from now on; the first call comes at once. */
  follow(listener: ShapeListener): () => void {
    this.#listeners.add(listener);
    listener(this.shape, this.growth);
    return () => void this.#listeners.delete(listener);
  }

  /** Keeps an element in its shape, so many units inside the outline. */
  fit({ style }: HTMLElement, inset = 0): () => void {
    return this.follow(({ halfWidth, halfHeight, cornerRadius }) => {
      style.width = `${2 * (halfWidth - inset)}px`;
      style.height = `${2 * (halfHeight - inset)}px`;
      style.borderRadius = `${cornerRadius - inset}px`;
    });
  }

  #animate(duration: number, step: (share: number) => void): () => void {
    let elapsed = 0;
    return this.scene.move((_, passed) => {
      elapsed += passed;
      const progress = prefersReducedMotion() ? 1 : Math.min(1, elapsed / duration);
      step(easeOut(progress));
      this.scene.reshape(this.id);
      return progress < 1;
    });
  }

  #shape(): void {
    const { scene, id, growth } = this;
    const centre = centreOf(scene.moves.get(id) ?? this.#place);
    const scale = this.#presence.value;
    scene.centres.set(id, centre);
    this.#element.style.transform = `translate(${centre.x}px, ${centre.y}px) scale(${scale})`;
    if (this.#isFlat) {
      if (scene.bodies.delete(id)) scene.redraw();
      return;
    }
    const isDrawnOut = scene.tip?.source === id;
    const hasShape = this.#aspect !== undefined || this.#size !== undefined;
    const lengths = hasShape
      ? bubbleBodyMetrics(growth, this.#aspect ?? 1, this.#size)
      : circle(BUBBLE_RADIUS + (isDrawnOut ? 0 : GROWN_BY * growth));
    const morphed = this.#last ? shapeBetween(this.#last.shape, lengths, this.#last.share) : lengths;
    const next = { ...morphed, ...this.#bulge(centre) };
    scene.bodies.set(id, scaledBody(centre, next, scale));
    if (isSameShape(next, this.shape)) return;
    this.shape = next;
    for (const listener of this.#listeners) listener(next, growth);
  }

  #bulge(centre: Point): { angle: number; strength: number } {
    const { tip, near } = this.scene;
    if (tip?.source === this.id) return { angle: curveExitAngle(centre, tip), strength: BULGE };
    if (near?.id !== this.id) return { angle: 0, strength: 0 };
    return { angle: near.angle, strength: near.strength * BULGE * (1 - this.growth) };
  }
}

function shapeBetween(from: BodyShape, to: BodyShape, share: number): BodyShape {
  const between = (key: keyof BodyShape) => from[key] + (to[key] - from[key]) * share;
  return {
    halfWidth: between('halfWidth'),
    halfHeight: between('halfHeight'),
    cornerRadius: between('cornerRadius'),
  };
}

const scaledBody = ({ x, y }: Point, shape: BulgingShape, scale: number): GlassBody => ({
  x,
  y,
  halfWidth: shape.halfWidth * scale,
  halfHeight: shape.halfHeight * scale,
  cornerRadius: shape.cornerRadius * scale,
  angle: shape.angle,
  strength: shape.strength * scale,
});

const isSameShape = (a: BulgingShape, b: BulgingShape) =>
  a.halfWidth === b.halfWidth &&
  a.halfHeight === b.halfHeight &&
  a.cornerRadius === b.cornerRadius &&
  a.angle === b.angle &&
  a.strength === b.strength;
