/** Milliseconds in one unit of the field's own time. */
const PACE = 950;

/**
 * Paints the soft grey field that stands for a picture in the making. `time` is in milliseconds,
 * `grey` the middle of its greys, 0 to 255.
 */
export function paintWaitingField(canvas: HTMLCanvasElement, time: number, grey: number): void {
  const context = canvas.getContext('2d');
  if (!context) return;
  const { width, height } = canvas;
  const image = context.createImageData(width, height);
  const pixels = new Uint32Array(image.data.buffer);
  const k = time / PACE;
  const turn = 0.55 * Math.sin(0.28 * k);
  const [cos, sin] = [Math.cos(turn), Math.sin(turn)];
  const zoom = Math.exp(0.42 * Math.sin(0.65 * k));
  const contrast = grey > 128 ? 27 : 38;
  const inner = Math.sin(0.55 * k);
  for (let y = 0, index = 0; y < height; y += 1) {
    const v = y / height;
    const q = v - 0.5;
    const driftX = 0.5 + 0.12 * Math.sin(3.4 * v + 0.55 * k);
    for (let x = 0; x < width; x += 1, index += 1) {
      const u = x / width;
      const p = u - 0.5;
      const a = (p * cos - q * sin) / zoom + driftX;
      const b = (p * sin + q * cos) * zoom + 0.5 + 0.12 * Math.sin(3.1 * u - 0.48 * k);
      const wave =
        0.42 * Math.sin(3.8 * a + Math.sin(3.2 * b + 0.7 * k) + k) +
        0.32 * Math.sin(4.5 * b - 1.95 * a - 0.8 * k) +
        0.26 * Math.cos(3.3 * a + 3.9 * b + inner);
      const level = Math.max(0, Math.min(255, Math.round(grey + contrast * wave)));
      // Opaque, with equal parts of the three colours: the order of the bytes makes no difference.
      pixels[index] = 0xff000000 | (level << 16) | (level << 8) | level;
    }
  }
  context.putImageData(image, 0, 0);
}
