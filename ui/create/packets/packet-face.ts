import type { CreateReference } from '@varnok/desktop/shared/service-records';
import { instructionInk, measuredWidths, type Widths, wrapLines } from '../bubbles/instruction-text';
import { loadPicture, smallPictureUrl } from '../bubbles/small-picture';
import type { CreatePayload } from '../graph/payloads';
import { bubbleOutline, type GlassBody } from '../scene/bubble-shape';
import { frameUrl } from '../session/create-requests';

/** Units; the edge of the disc fades out. */
const RADIUS = 24;
const ROOM = 29;
/** Pixels for each unit. */
const FINEST = 4;
/** Units of the band in which a bubble's outline hides what goes into it. */
const SOFT = 1.25;

export interface PacketLook {
  session: string;
  light: boolean;
}

type Item = { text: string } | { reference: CreateReference };

/** What is seen of a payload: one disc for each text, picture or clip. */
export const itemsOf = ({ instructions, references }: CreatePayload): Item[] => [
  ...instructions.filter(({ text }) => text.trim()).map(({ text }) => ({ text })),
  ...references.map((reference) => ({ reference })),
];

/** A small soft disc on a canvas of its own, hidden wherever it lies within a bubble. */
export class PacketFace {
  readonly element = document.createElement('canvas');
  readonly #content = document.createElement('canvas');
  readonly #leaving = new AbortController();
  readonly #fineness: number;
  #hidden = '';

  constructor(item: Item, look: PacketLook, zoom: number) {
    // No finer than it will be seen: the browser would leave out rows, and letters fall apart.
    const pixels = Math.ceil(2 * ROOM * Math.min(FINEST, devicePixelRatio * zoom));
    this.#fineness = pixels / (2 * ROOM);
    for (const canvas of [this.element, this.#content]) canvas.width = canvas.height = pixels;
    this.element.className = 'create-packet';
    if ('text' in item) this.#write(item.text, look.light);
    else void this.#show(item.reference, look.session);
  }

  remove(): void {
    this.#leaving.abort();
    this.element.remove();
  }

  /** Paints it at its place in the world, without what the bodies cover. */
  paint(x: number, y: number, scale: number, bodies: Iterable<GlassBody>): void {
    const touched = [...bodies].filter((body) => {
      const reach = ROOM * scale + body.strength;
      return Math.abs(body.x - x) < body.halfWidth + reach && Math.abs(body.y - y) < body.halfHeight + reach;
    });
    const key = touched.length > 0 ? JSON.stringify([x, y, scale, touched]) : 'free';
    if (key === this.#hidden) return;
    this.#hidden = key;
    const context = this.element.getContext('2d');
    if (!context) return;
    context.setTransform(1, 0, 0, 1, 0, 0);
    context.clearRect(0, 0, this.element.width, this.element.height);
    context.drawImage(this.#content, 0, 0);
    context.globalCompositeOperation = 'destination-out';
    context.filter = `blur(${SOFT * this.#fineness}px)`;
    for (const body of touched) {
      const unit = this.#fineness / Math.max(0.01, scale);
      context.setTransform(
        unit,
        0,
        0,
        unit,
        ROOM * this.#fineness + (body.x - x) * unit,
        ROOM * this.#fineness + (body.y - y) * unit,
      );
      context.fill(bubbleOutline(body, 0));
    }
    context.filter = 'none';
    context.globalCompositeOperation = 'source-over';
  }

  #write(text: string, light: boolean): void {
    const context = this.#begin();
    if (!context) return;
    const { ink, ground } = instructionInk(light, false);
    // Its ground hides the arrow heads below.
    context.fillStyle = ground;
    context.fillRect(-ROOM, -ROOM, 2 * ROOM, 2 * ROOM);
    context.fillStyle = ink;
    context.font = '500 7px Manrope';
    context.textAlign = 'center';
    const lines = wrapLines(text.trim(), halfWidths, 36, 4);
    for (const [at, line] of lines.entries()) context.fillText(line, 0, (at - (lines.length - 1) / 2) * 8.5 + 2.5);
    this.#feather(context);
  }

  async #show(reference: CreateReference, session: string): Promise<void> {
    const address =
      reference.kind === 'video' ? frameUrl(session, reference.id, 0) : smallPictureUrl(session, reference);
    const picture = await loadPicture(address, this.#leaving.signal).catch(() => undefined);
    const context = picture && this.#begin();
    if (!picture || !context) return;
    const scale = (2 * RADIUS) / Math.min(picture.width, picture.height);
    const [width, height] = [picture.width * scale, picture.height * scale];
    context.drawImage(picture, -width / 2, -height / 2, width, height);
    picture.close();
    this.#feather(context);
  }

  #begin(): CanvasRenderingContext2D | null {
    const context = this.#content.getContext('2d');
    context?.setTransform(this.#fineness, 0, 0, this.#fineness, ROOM * this.#fineness, ROOM * this.#fineness);
    return context;
  }

  #feather(context: CanvasRenderingContext2D): void {
    const fade = context.createRadialGradient(0, 0, 0, 0, 0, RADIUS);
    fade.addColorStop(0.65, '#000');
    fade.addColorStop(1, 'transparent');
    context.globalCompositeOperation = 'destination-in';
    context.fillStyle = fade;
    context.fillRect(-ROOM, -ROOM, 2 * ROOM, 2 * ROOM);
    context.globalCompositeOperation = 'source-over';
    this.#hidden = '';
  }
}

const widths = measuredWidths();
/** Packets are written half as large as bubbles. */
const halfWidths: Widths = (character, before) => widths(character, before) / 2;
