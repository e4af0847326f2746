type GreetingTone = 'light' | 'graphite';

const WIDTH = 16;
const HEIGHT = 8;

/** Luminance of one channel of an sRGB colour, 0 to 255. */
function linear(channel: number): number {
  const c = channel / 255;
  return c <= 0.04045 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4;
}

const GRAPHITE = linear(0x1f);
/** The ground on which white and graphite text are equally legible. */
const THRESHOLD = Math.sqrt(1.05 * (GRAPHITE + 0.05)) - 0.05;
/** A tone stays a little beyond the threshold, so that it doesn't flicker over a moving picture. */
const HOLD = 0.025;

/** The middle luminance of RGBA pixels that can be seen; nothing when none can. */
export function medianLuminance(pixels: ArrayLike<number>): number | null {
  const seen: number[] = [];
  for (let at = 0; at < pixels.length; at += 4) {
    const [r = 0, g = 0, b = 0, opacity = 0] = [pixels[at], pixels[at + 1], pixels[at + 2], pixels[at + 3]];
    if (opacity > 127) seen.push(0.2126 * linear(r) + 0.7152 * linear(g) + 0.0722 * linear(b));
  }
  return seen.sort((a, b) => a - b)[Math.floor(seen.length / 2)] ?? null;
}

export function toneOn(luminance: number, current?: string): GreetingTone {
  const shift = current === 'graphite' ? -HOLD : current === 'light' ? HOLD : 0;
  return luminance > THRESHOLD + shift ? 'graphite' : 'light';
}

interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** The part of a picture under a box of the page, in the picture's own pixels; it covers its place and is centred. */
export function regionUnder(target: Box, place: Box, natural: { width: number; height: number }): Box {
  const scale = Math.max(place.width / natural.width, place.height / natural.height);
  const cutX = (natural.width * scale - place.width) / 2;
  const cutY = (natural.height * scale - place.height) / 2;
  return {
    left: (target.left - place.left + cutX) / scale,
    top: (target.top - place.top + cutY) / scale,
    width: target.width / scale,
    height: target.height / scale,
  };
}

/**
 * Keeps logo and title of the greeting readable on the picture behind them.
 * Answers the function that stops it; nothing when there is no greeting or picture.
 */
export function pickGreetingTone(container: HTMLElement): (() => void) | undefined {
  const greeting = container.parentElement?.querySelector<HTMLElement>('.code-background-greeting');
  const title = greeting?.querySelector('h1, strong');
  const media = container.querySelector<HTMLImageElement | HTMLVideoElement>('img, video');
  const canvas = new OffscreenCanvas(WIDTH, HEIGHT).getContext('2d', { willReadFrequently: true });
  if (!greeting || !title || !media || !canvas) return undefined;

  const luminanceUnder = (target: Box, natural: { width: number; height: number }) => {
    const region = regionUnder(target, media.getBoundingClientRect(), natural);
    const left = Math.max(0, region.left);
    const top = Math.max(0, region.top);
    const width = Math.min(natural.width, region.left + region.width) - left;
    const height = Math.min(natural.height, region.top + region.height) - top;
    if (!(width > 0 && height > 0)) return null;
    canvas.clearRect(0, 0, WIDTH, HEIGHT);
    canvas.drawImage(media, left, top, width, height, 0, 0, WIDTH, HEIGHT);
    return medianLuminance(canvas.getImageData(0, 0, WIDTH, HEIGHT).data);
  };

  const update = () => {
    const natural = naturalSize(media);
    const place = media.getBoundingClientRect();
    if (!natural || place.width * place.height === 0) return;
    const box = greeting.getBoundingClientRect();
    const side = greeting.firstElementChild?.getBoundingClientRect().width ?? 0;
    const logo = { left: box.left + (box.width - side) / 2, top: box.top, width: side, height: side };
    for (const [name, target] of [
      ['logoTone', logo],
      ['titleTone', title.getBoundingClientRect()],
    ] as const) {
      const luminance = luminanceUnder(target, natural);
      if (luminance === null) continue;
      const tone = toneOn(luminance, greeting.dataset[name]);
      if (greeting.dataset[name] !== tone) greeting.dataset[name] = tone;
    }
  };

  const sizes = new ResizeObserver(update);
  sizes.observe(container);
  sizes.observe(greeting);
  const events = ['load', 'loadeddata', 'timeupdate', 'seeked'];
  for (const name of events) media.addEventListener(name, update);
  update();
  return () => {
    sizes.disconnect();
    for (const name of events) media.removeEventListener(name, update);
    delete greeting.dataset.logoTone;
    delete greeting.dataset.titleTone;
  };
}

/** Nothing while there is no frame to look at. */
function naturalSize(media: HTMLImageElement | HTMLVideoElement) {
  if (media instanceof HTMLImageElement) {
    return media.naturalWidth > 0 ? { width: media.naturalWidth, height: media.naturalHeight } : null;
  }
  const ready = media.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA && media.videoWidth > 0;
  return ready ? { width: media.videoWidth, height: media.videoHeight } : null;
}
