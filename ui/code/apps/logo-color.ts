import { code } from '@varnok/shell/bridge';

const SIDE = 48;
/** Transparent, dark and grey pixels say nothing about an app's colour. */
const LEAST = { alpha: 180, brightness: 76, chroma: 48, pixels: 8 };

interface Accent {
  pending: Promise<string | undefined>;
  resolved?: string;
}
const accents = new Map<string, Accent>();

/** The colour that most of a logo's coloured pixels share. */
async function appLogoColor(source: string): Promise<string | undefined> {
  const logo = await code.appLogo(source);
  if (!logo) return undefined;
  const address = URL.createObjectURL(new Blob([new Uint8Array(logo.bytes)], { type: logo.type }));
  try {
    const image = new Image();
    image.src = address;
    await image.decode();
    const canvas = document.createElement('canvas');
    canvas.width = SIDE;
    canvas.height = SIDE;
    const context = canvas.getContext('2d', { willReadFrequently: true });
    if (!context) return undefined;
    context.drawImage(image, 0, 0, SIDE, SIDE);
    return dominantColor(context.getImageData(0, 0, SIDE, SIDE).data);
  } finally {
    URL.revokeObjectURL(address);
  }
}

/** Of equally common colours the one that comes first wins. */
export function dominantColor(pixels: ArrayLike<number>): string | undefined {
  const buckets = new Map<number, { count: number; sum: [number, number, number] }>();
  for (let at = 0; at + 3 < pixels.length; at += 4) {
    const red = pixels[at] ?? 0;
    const green = pixels[at + 1] ?? 0;
    const blue = pixels[at + 2] ?? 0;
    const brightness = Math.max(red, green, blue);
    if ((pixels[at + 3] ?? 0) < LEAST.alpha || brightness < LEAST.brightness) continue;
    if (brightness - Math.min(red, green, blue) < LEAST.chroma) continue;
    const key = (red >> 5) * 64 + (green >> 5) * 8 + (blue >> 5);
    const bucket = buckets.get(key) ?? { count: 0, sum: [0, 0, 0] };
    bucket.count += 1;
    bucket.sum[0] += red;
    bucket.sum[1] += green;
    bucket.sum[2] += blue;
    buckets.set(key, bucket);
  }
  let winner: { count: number; sum: number[] } | undefined;
  for (const bucket of buckets.values()) if (bucket.count > (winner?.count ?? 0)) winner = bucket;
  if (!winner || winner.count < LEAST.pixels) return undefined;
  const { count, sum } = winner;
  return `rgb(${sum.map((total) => Math.round(total / count)).join(' ')})`;
}

/** Computed once a source; a logo that could not be read is tried again. */
export function appAccentColor(source: string): Promise<string | undefined> {
  const known = accents.get(source);
  if (known) return known.pending;
  const accent: Accent = {
    pending: appLogoColor(source).then(
      (color) => {
        accent.resolved = color;
        return color;
      },
      () => {
        accents.delete(source);
        return undefined;
      },
    ),
  };
  accents.set(source, accent);
  return accent.pending;
}

export function knownAppAccentColor(source: string | undefined): string | undefined {
  return source === undefined ? undefined : accents.get(source)?.resolved;
}
