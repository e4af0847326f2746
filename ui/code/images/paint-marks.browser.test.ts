/*
 * Checks the painting of marks against real pixels, in a browser with its own canvas and image
 * decoder. Most tests build marks from fractions of the picture, paint or process them, then read
 * single pixels or bounds back. A picture of two flat halves tells picture content apart from
 * marks, since a fill or a crop shows at once which half it reached. The last tests go through the
 * encoded results, decoding each before they look at it.
 */
import { base64ToBytes } from '@varnok/shell/lib/base64';
import { expect, test } from 'vitest';
import { cropVisualPart } from './crop-parts';
import { describeDrawing } from './describe-drawing';
import { floodFillMask } from './flood-fill';
import { isValidImageMarks, type MarkItem, type MarkKind, type MarkPoint, type MarkStyle } from './marks-record';
import { arrowHeadLength, drawImageMarks, newCanvas } from './paint-marks';
import { buildVisualParts } from './visual-parts';

/**
 * Points count in ten-thousandths of each side, so here 1000 units are 40 px across but 20 px
 * down.
 */
const size = { width: 400, height: 200 };
const red: MarkStyle = { color: '#ff0000', width: 20, opacity: 1 };
/**
 * Spreading `more` last lets a test replace the red style as well as add pressure or a zone.
 */
const mark = (kind: MarkKind, points: MarkPoint[], more: Partial<MarkItem> = {}): MarkItem => ({
  kind,
  points,
  style: red,
  ...more,
});
const whole: MarkPoint[] = [
  [0, 0],
  [10_000, 10_000],
];

/** A picture whose left half is white and whose right half is black. */
async function picture({ width, height } = size) {
  const canvas = newCanvas(width, height);
  canvas.fillStyle = '#fff';
  canvas.fillRect(0, 0, width, height);
  canvas.fillStyle = '#000';
  canvas.fillRect(width / 2, 0, width / 2, height);
  // The blob is PNG by default, which is lossless, so colours and the edge between the halves
  // survive exactly.
  const file = new Uint8Array(await (await canvas.canvas.convertToBlob()).arrayBuffer());
  const image = new Image();
  image.src = URL.createObjectURL(new Blob([file]));
  await image.decode();
  // Spreading passes one argument per byte, which engines limit; two flat colours compress to few
  // enough bytes.
  return { image, data: btoa(String.fromCharCode(...file)) };
}

function painted(items: MarkItem[]) {
  // The canvas has the picture's own size, so no transform is needed and mark pixels equal canvas
  // pixels.
  const canvas = newCanvas(size.width, size.height, true);
  drawImageMarks(canvas, items, size.width, size.height);
  return (x: number, y: number) => [...canvas.getImageData(x, y, 1, 1).data];
}

const RED = [255, 0, 0, 255];
const CLEAR = [0, 0, 0, 0];

test('strokes are as thick as the pen is pressed, and even where they cross themselves', () => {
  // The first stroke is a lone point at (40, 100), which becomes a disc, since there is no line to
  // stroke.
  const at = painted([
    mark('ink', [[1000, 5000]], { pressure: [1] }),
    mark(
      'ink',
      [
        [3000, 5000],
        [4000, 5000],
      ],
      { pressure: [0, 0] },
    ),
    mark(
      'ink',
      [
        [6000, 5000],
        [8000, 5000],
        [6000, 5000],
      ],
      { style: { ...red, opacity: 0.5 } },
    ),
  ]);
  // Full pressure gives a radius of 20 / 2 = 10, so the disc starts at y 90, between the two
  // samples. Zero pressure still leaves a quarter of the width: radius 2.5 around y 100 includes
  // 101 but not 104.
  expect([at(40, 92), at(40, 88), at(140, 101), at(140, 104)]).toEqual([RED, CLEAR, RED, CLEAR]);
  // The stroke runs back over itself, yet alpha is half of 255, rounded. Painted as two separate
  // segments it would be about 191.
  expect(at(280, 100)[3]).toBe(128);
});

test('an eraser removes drawing, an arrow has a head that suits it', () => {
  // Order matters: the eraser takes away only what was painted before it, here a disc of radius 10
  // around (200, 100).
  const at = painted([mark('box', whole, { style: { ...red, solid: true } }), mark('erase', [[5000, 5000]])]);
  expect([at(200, 100), at(220, 100)]).toEqual([CLEAR, RED]);
  // The three cases are 0.42 of a short shaft, 3.1 times the thickness, and the minimum of 10
  // where 3.1 × 2 = 6.2 is less.
  expect([arrowHeadLength(10, 8), arrowHeadLength(1000, 8), arrowHeadLength(1000, 2)]).toEqual([4.2, 24.8, 10]);
});

test('a fill stays inside what bounds it', async () => {
  const { image } = await picture();
  const ring = mark('ellipse', [
    [2500, 2500],
    [7500, 7500],
  ]);
  // The starting point is (160, 100), in the white half and inside the ring.
  const fill = (source: 'drawing' | 'image' | 'selection', marks: MarkItem[], selection?: MarkItem) =>
    floodFillMask({ image, marks, point: [4000, 5000], style: red, tolerance: 24, source, selection });
  // Turns units into whole percent, in the order left, top, right, bottom.
  const boundsOf = (item: MarkItem | undefined) => item?.points.flat().map((unit) => Math.round(unit / 100));

  expect(boundsOf(fill('drawing', []))).toEqual([0, 0, 100, 100]);
  expect(boundsOf(fill('image', []))).toEqual([0, 0, 50, 100]);
  // The eraser opens the ring, but leaves the picture as it is.
  expect(boundsOf(fill('image', [mark('erase', [[5000, 5000]])]))).toEqual([0, 0, 50, 100]);
  const inside = fill('drawing', [ring]);
  // The ring's line is 20 px thick, so its inner edge runs from x 110 to 290 and y 60 to 140. That
  // is 27.5 to 72.5 percent across, rounded up to 28 and 73.
  expect(boundsOf(inside)).toEqual([28, 30, 73, 70]);
  const zone = mark(
    'rectangle',
    [
      [1000, 1000],
      [2000, 3000],
    ],
    { zone: 0 },
  );
  // The starting point lies outside this zone, yet the zone is filled from edge to edge: with this
  // source the selection decides, not the point.
  expect(boundsOf(fill('selection', [zone], zone))).toEqual([10, 10, 20, 30]);
  expect(isValidImageMarks({ id: crypto.randomUUID(), ...size, items: [inside, zone] })).toBe(true);
  const at = painted(inside ? [inside] : []);
  expect([at(200, 100), at(20, 20)]).toEqual([RED, CLEAR]);
});

test('a drawing in words leaves out what is covered or erased', () => {
  const line = (y: number, style = red) =>
    mark(
      'line',
      [
        [1000, y],
        [3000, y],
      ],
      { style },
    );
  // Covers the start of the arrow at (120, 45). An opacity of 0.6 is already enough for the arrow
  // to count as partially obscured.
  const cover = mark(
    'box',
    [
      [0, 0],
      [5000, 4000],
    ],
    { style: { ...red, solid: true, opacity: 0.6 } },
  );
  const arrow = mark(
    'arrow',
    [
      [3000, 2250],
      [7500, 10_000],
    ],
    { style: { ...red, width: 8 } },
  );
  // These dots come after the eraser in the list, so it can't touch them. Dots of equal style are
  // counted together, while one with pressure gets its own entry.
  const ink = (x: number, more?: Partial<MarkItem>) => mark('ink', [[x, 8000]], more);
  expect(
    describeDrawing(
      [
        line(9000),
        mark(
          'erase',
          [
            [500, 9000],
            [3500, 9000],
          ],
          { style: { ...red, width: 40 } },
        ),
        arrow,
        ink(1000),
        ink(2000),
        ink(3000, { pressure: [0.5] }),
        mark('rectangle', whole, { zone: 0 }),
        mark('arrow', [
          [8000, 1000],
          [9000, 1000],
        ]),
        cover,
      ],
      size.width,
      size.height,
    ),
  ).toEqual([
    'arrow (partially obscured or erased): #FF0000, 100% opacity, 8 px stroke, source geometry (120, 45) to (300, 200).',
    'arrow: #FF0000, 100% opacity, 20 px stroke, tail (320, 20), tip (360, 20).',
    'rectangle: #FF0000, 60% opacity, filled, source geometry (0, 0) to (200, 80).',
    'Brush (2): #FF0000, 100% opacity, 20 px.',
    'Brush (1): #FF0000, 100% opacity, 20 px nominal, pressure-sensitive.',
  ]);
  // The lines are 5 px apart and 1 px wide, so none hides another. Thirty are described and one
  // closing sentence stands for the other ten.
  const many = describeDrawing(
    Array.from({ length: 40 }, (_, at) => line(at * 250, { ...red, width: 1 })),
    400,
    200,
  );
  expect([many.length, many.at(-1)]).toEqual([31, 'Additional drawing details are visible in the layer.']);
});

async function pixelsOf(data: string) {
  const image = await createImageBitmap(new Blob([base64ToBytes(data)]));
  const canvas = newCanvas(image.width, image.height, true);
  canvas.drawImage(image, 0, 0);
  return { size: [image.width, image.height], at: (x: number, y: number) => [...canvas.getImageData(x, y, 1, 1).data] };
}

test('a crop shows the picture inside its zone alone, the drawing has the frame of the whole picture', async () => {
  const big = { width: 3000, height: 2000 };
  const { image } = await picture(big);
  // In pixels the corners are (1200, 0), (1800, 0) and (1200, 200), a triangle that crosses the
  // middle at x 1500 and has a bounding box of 600 by 200.
  const lasso = mark(
    'lasso',
    [
      [4000, 0],
      [6000, 0],
      [4000, 1000],
    ],
    { zone: 0 },
  );
  const marks = { id: '', ...big, items: [lasso, mark('ink', [[5000, 5000]], { style: { ...red, width: 200 } })] };
  const bitmap = await createImageBitmap(image);
  const crop = await pixelsOf((await cropVisualPart(bitmap, marks, lasso)).data);
  const grey = [232, 232, 232, 255];
  expect(crop.size).toEqual([600, 200]);
  // Crop coordinates start at x 1200: 50 falls on white, 320 on black. The point (500, 150) is in
  // the box but beyond the slanted side, so it shows the neutral fill.
  expect([crop.at(50, 50), crop.at(320, 20), crop.at(500, 150)]).toEqual([[255, 255, 255, 255], [0, 0, 0, 255], grey]);
  // Without a zone the drawing is made instead, scaled by 0.512, which takes the dot from (1500,
  // 1000) to (768, 512). The corner is grey, not white, because the picture itself is left out.
  const layer = await pixelsOf((await cropVisualPart(bitmap, marks)).data);
  expect([layer.size, layer.at(768, 512), layer.at(10, 10)]).toEqual([[1536, 1024], RED, grey]);
});

test('the parts of a message are made beside the page; a picture that changed or broke stops it with a sentence', async () => {
  const { data } = await picture();
  const zone = mark(
    'rectangle',
    [
      [0, 0],
      [5000, 5000],
    ],
    { zone: 0 },
  );
  const drawn = {
    id: 'a',
    mime: 'image/png',
    data,
    name: 'a.png',
    marks: { id: '', ...size, items: [zone, mark('ink', whole)] },
  };
  const { images, files } = await buildVisualParts([drawn]);
  // The original goes through byte for byte, followed by the zone's crop and the drawing layer.
  expect(images.map(({ data: made }) => made === data)).toEqual([true, false, false]);
  expect((await pixelsOf(images[1]?.data ?? '')).size).toEqual([200, 100]);
  expect(files.length).toBe(1);
  // Points are relative to the size they were drawn on, so one pixel of difference from the
  // decoded 400 is refused.
  await expect(buildVisualParts([{ ...drawn, marks: { ...drawn.marks, width: 401 } }])).rejects.toThrow(
    'Reopen Image 1 and mark it again. Its decoded dimensions changed.',
  );
  await expect(buildVisualParts([{ ...drawn, data: btoa('no picture') }])).rejects.toThrow("Image 1 can't be read.");
});
