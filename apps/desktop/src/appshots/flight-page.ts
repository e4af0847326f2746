/*
 * Runs in the windows that lie over all displays while a picture of another application's
 * window is taken. Each draws its own part of what spans several.
 */

interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}
interface Moment {
  /** Of the display on the desktop; all places count from there. */
  origin: { x: number; y: number };
  /** Milliseconds since 1970, the same for all displays. */
  start: number;
  duration: number;
}
/** Called by the shell. */
export interface FlightPage {
  flash(options: Moment & { rect: Box }): Promise<void>;
  /** Has the picture, in base64, ready to fly. */
  prepare(flight: number, image: string): Promise<void>;
  fly(options: Moment & { flight: number; from: Box; to: Box }): Promise<void>;
}

/** Of a flown picture, before it goes: the card is there by then. */
const REST_MS = 160;
const pictures = new Map<number, HTMLCanvasElement>();

const page: FlightPage = {
  async flash({ rect, origin, start, duration }) {
    const light = document.createElement('div');
    light.className = 'flash';
    Object.assign(light.style, {
      left: `${rect.x - origin.x}px`,
      top: `${rect.y - origin.y}px`,
      width: `${rect.width}px`,
      height: `${rect.height}px`,
    });
    document.body.append(light);
    const frames = [{ opacity: 0 }, { opacity: 0.9, offset: 0.18 }, { opacity: 0 }];
    const delay = Math.max(0, start - Date.now());
    try {
      await light.animate(frames, { duration, delay, easing: 'ease-out' }).finished;
    } finally {
      light.remove();
    }
  },

  async prepare(flight, image) {
    const bytes = Uint8Array.from(atob(image), (sign) => sign.charCodeAt(0));
    const bitmap = await createImageBitmap(new Blob([bytes]));
    const canvas = Object.assign(document.createElement('canvas'), { width: bitmap.width, height: bitmap.height });
    canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(bitmap);
    pictures.set(flight, canvas);
  },

  fly({ flight, from, to, origin, start, duration }) {
    const picture = pictures.get(flight);
    pictures.delete(flight);
    if (!picture) return Promise.resolve();
    const box = document.createElement('div');
    box.className = 'flight';
    box.append(picture);
    document.body.append(box);
    const middle = ({ x, y, width, height }: Box) => ({ x: x + width / 2, y: y + height / 2 });
    const [a, b] = [middle(from), middle(to)];
    return new Promise((resolve) => {
      const draw = () => {
        const t = Math.min(1, Math.max(0, (Date.now() - start) / duration));
        const place = t < 0.5 ? 4 * t ** 3 : 1 - (2 - 2 * t) ** 3 / 2;
        // It is small early, and stays so for most of the way.
        const size = 1 - (1 - t) ** 2.2;
        const width = from.width + (to.width - from.width) * size;
        const height = from.height + (to.height - from.height) * size;
        if (Date.now() >= start) {
          Object.assign(box.style, {
            width: `${width}px`,
            height: `${height}px`,
            borderRadius: `${8 + 2 * t}px`,
            translate: `${a.x + (b.x - a.x) * place - width / 2 - origin.x}px ${a.y + (b.y - a.y) * place - height / 2 - origin.y}px`,
            visibility: 'visible',
          });
        }
        if (t < 1) return requestAnimationFrame(draw);
        resolve();
        setTimeout(() => box.remove(), REST_MS);
      };
      draw();
    });
  },
};
Object.assign(globalThis, page);
