import { VISUAL_REFERENCE_NAME } from '@varnok/desktop/shared/message-texts';
import { bytesToBase64 } from '@varnok/shell/lib/base64';
import { type ImageMarks, MARK_UNITS, type MarkItem, markBounds, zonePath } from './marks-record';
import { drawImageMarks, NEUTRAL_FILL, newCanvas, paintNeutralBackdrop } from './paint-marks';

/** A picture made for the agent. */
export interface DerivedPart {
  mime: 'image/png';
  /** Base64. */
  data: string;
  name: string;
}

/** Pixels of the longer side. */
const MAX_SIDE = 1536;

/** What a zone shows, or without one the drawing alone in the framing of the whole picture. */
export async function cropVisualPart(image: ImageBitmap, marks: ImageMarks, zone?: MarkItem): Promise<DerivedPart> {
  const { width: fullWidth, height: fullHeight, items } = marks;
  const bounds = zone ? markBounds(zone) : { left: 0, top: 0, right: MARK_UNITS, bottom: MARK_UNITS };
  const left = Math.floor((bounds.left * fullWidth) / MARK_UNITS);
  const top = Math.floor((bounds.top * fullHeight) / MARK_UNITS);
  const width = Math.max(1, Math.ceil((bounds.right * fullWidth) / MARK_UNITS) - left);
  const height = Math.max(1, Math.ceil((bounds.bottom * fullHeight) / MARK_UNITS) - top);
  const scale = Math.min(1, MAX_SIDE / Math.max(width, height));

  const canvas = newCanvas(Math.max(1, Math.round(width * scale)), Math.max(1, Math.round(height * scale)));
  const size = canvas.canvas;
  if (zone) {
    canvas.fillStyle = NEUTRAL_FILL;
    canvas.fillRect(0, 0, size.width, size.height);
  }
  canvas.scale(size.width / width, size.height / height);
  canvas.translate(-left, -top);
  if (zone) {
    const outline = new Path2D();
    outline.addPath(new Path2D(zonePath(zone)), {
      a: fullWidth / MARK_UNITS,
      d: fullHeight / MARK_UNITS,
    });
    canvas.clip(outline, 'evenodd');
    canvas.imageSmoothingQuality = 'high';
    canvas.drawImage(image, 0, 0, fullWidth, fullHeight);
  } else {
    drawImageMarks(canvas, items, fullWidth, fullHeight);
    paintNeutralBackdrop(canvas);
  }
  const file = await size.convertToBlob({ type: 'image/png' });
  return {
    mime: 'image/png',
    name: VISUAL_REFERENCE_NAME,
    data: bytesToBase64(new Uint8Array(await file.arrayBuffer())),
  };
}
