import { base64ToBytes } from '@varnok/shell/lib/base64';
import { cropVisualPart, type DerivedPart } from './crop-parts';
import { describeDrawing } from './describe-drawing';
import { type ImageMarks, isZoneMark } from './marks-record';

export interface MarkedViewsRequest {
  /** The picture's number in the message, for failures. */
  number: number;
  mime: string;
  /** Base64. */
  data: string;
  marks: ImageMarks;
}

/** What the marks of a picture show. Heavy work: it belongs into a worker. */
export interface MarkedViews {
  /** One for each zone, in the order of the marks, then one for all that is drawn. */
  views: DerivedPart[];
  /** The drawing in words. */
  drawing: string[];
}

/** Hands over each view as soon as it is made, and answers the drawing in words. */
export async function makeMarkedViews(
  { number, mime, data, marks }: MarkedViewsRequest,
  deliver: (view: DerivedPart) => void,
): Promise<string[]> {
  const image = await createImageBitmap(new Blob([base64ToBytes(data)], { type: mime })).catch(() => {
    throw new Error(`Image ${number} can't be read. Remove it or its marks and send again.`);
  });
  try {
    const { width, height, items } = marks;
    if (image.width !== width || image.height !== height) {
      throw new Error(`Reopen Image ${number} and mark it again. Its decoded dimensions changed.`);
    }
    for (const zone of items.filter(isZoneMark)) deliver(await cropVisualPart(image, marks, zone));
    if (items.every(isZoneMark)) return [];
    deliver(await cropVisualPart(image, marks));
    return describeDrawing(items, width, height);
  } finally {
    image.close();
  }
}
