/*
 * Drives the lightbox in a real browser with keys, clicks and raw pointer events, and checks what
 * it reports back. `open` mounts a small owner that holds the pictures and the index, clicks its
 * button and waits until the picture has a size. From there a test acts through the keyboard or
 * `drag`, which takes places in hundredths of the picture and turns them into pointer coordinates.
 * Changes reach the owner through `updateMarks`, which copies them into the module variable
 * `marks` for the assertions. `marks` and the picture are set anew before each test.
 */
import { show } from '@varnok/shell/testing/show';
import { useState } from 'react';
import { beforeEach, expect, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { ImageLightbox, type ImageLightboxProps, type LightboxItem } from './image-lightbox';
import type { MarkItem } from './marks-record';
import { newCanvas } from './paint-marks';

const insertReference = vi.fn();
/**
 * Undefined before the first change, and again when undoing has taken the last mark away.
 */
let marks: readonly MarkItem[] | undefined;
let picture: string;
beforeEach(async () => {
  marks = undefined;
  // 800 by 400 pixels, so at actual size one hundredth is 8 pixels across and 4 down.
  const canvas = newCanvas(800, 400);
  canvas.fillRect(0, 0, 400, 400);
  const file = await canvas.canvas.convertToBlob();
  // `btoa` wants one character per byte. The spread hands over every byte as an argument, which
  // works only for a small file.
  picture = btoa(String.fromCharCode(...new Uint8Array(await file.arrayBuffer())));
  // Fixed, because zoom levels and distances in pixels are checked below.
  await page.viewport(1144, 960);
});

/**
 * An undefined index means closed: the lightbox is then unmounted, not hidden. `props` are spread
 * last, so a test can replace a callback or take it away by passing undefined.
 */
function Viewer({ pictures, ...props }: { pictures: LightboxItem[] } & Partial<ImageLightboxProps>) {
  const [items, setItems] = useState(pictures);
  const [index, setIndex] = useState<number>();
  return (
    <>
      <button type="button" onClick={() => setIndex(0)}>
        Open
      </button>
      {index !== undefined && (
        <ImageLightbox
          items={items}
          index={index}
          setIndex={setIndex}
          close={() => setIndex(undefined)}
          updateMarks={(id, next) => {
            // Kept outside React for the assertions. The state below hands the same marks back to
            // the lightbox, so that the next change builds on them.
            marks = next?.items;
            setItems((old) => old.map((item) => (item.id === id ? { ...item, marks: next } : item)));
          }}
          insertReference={insertReference}
          {...props}
        />
      )}
    </>
  );
}

/**
 * Without arguments there is one picture with id "0", name "0.png" and number 1. Fields given by a
 * test win over these.
 */
async function open(pictures: Partial<LightboxItem>[] = [{}], props: Partial<ImageLightboxProps> = {}) {
  const items = pictures.map((item, at) => ({
    id: `${at}`,
    name: `${at}.png`,
    image: picture,
    number: at + 1,
    ...item,
  }));
  await show(<Viewer pictures={items} {...props} />);
  await userEvent.click(page.getByRole('button', { name: 'Open' }));
  // `drag` measures the picture before it presses, so its places would be wrong if the picture had
  // no size yet.
  await expect.poll(() => box().width).toBeGreaterThan(1);
}

/**
 * Measured anew with each call, since zooming and dragging move the picture. The pattern fits both
 * "0.png" and the "Screenshot of …" of an appshot.
 */
const box = () =>
  page
    .getByRole('img', { name: /png|Screenshot/ })
    .element()
    .getBoundingClientRect();
/**
 * Without `exact`, a name would also match as part of a longer one.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
const zoom = () => button('Actual size').element().textContent;

interface Press {
  button?: 'left' | 'right';
  pointerType?: 'mouse' | 'pen';
  force?: number;
}

/** Real pointer events, at hundredths of the picture's size. */
async function drag(places: [x: number, y: number][], { button: pressed = 'left', ...how }: Press = {}) {
  // Worked out once, before the press. A drag that moves the picture would otherwise shift its own
  // later places.
  const at = pointerPlaces();
  // `buttons` is a bit mask of what is held down: 1 for the left button, 2 for the right.
  const send = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', place: [number, number]) =>
    cdp().send('Input.dispatchMouseEvent', {
      type,
      ...at(place),
      button: pressed,
      buttons: pressed === 'left' ? 1 : 2,
      clickCount: 1,
      ...how,
    });
  // The first place is only pressed, the others are moved to, and the last is also where the
  // button is let go. A single place therefore makes a click without any movement.
  await send('mousePressed', places[0] ?? [0, 0]);
  for (const place of places.slice(1)) await send('mouseMoved', place);
  await send('mouseReleased', places.at(-1) ?? [0, 0]);
}

/** The test's page lies inside another one, perhaps made smaller. */
function pointerPlaces() {
  const { left, top, width, height } = box();
  // The browser counts from the outermost page, while `box` counts from this frame. Without a
  // frame the offsets are 0 and the scale is 1.
  const outside = window.frameElement?.getBoundingClientRect() ?? { left: 0, top: 0, width: innerWidth };
  // With an inner width of 1144 shown 572 wide the scale is 0.5, so a point 100 pixels into the
  // frame lies 50 pixels from its outer edge.
  const scale = outside.width / innerWidth;
  return ([x, y]: [number, number]) => ({
    x: outside.left + (left + (x * width) / 100) * scale,
    y: outside.top + (top + (y * height) / 100) * scale,
  });
}

test('zones are drawn, named in the message and removed', async () => {
  await open();
  await userEvent.keyboard('1');
  await drag([
    [10, 10],
    [20, 30],
    [30, 50],
  ]);
  await userEvent.keyboard('2');
  await drag([
    [60, 20],
    [80, 20],
    [80, 60],
    [60, 60],
  ]);
  // Three places still make a rectangle of two corners, while the lasso keeps each of its four
  // points.
  expect(marks?.map(({ kind, zone, points }) => [kind, zone, points.length])).toEqual([
    ['rectangle', 0, 2],
    ['lasso', 1, 4],
  ]);
  // Points are in ten-thousandths of the picture, so 1000 is 10 percent. Rounding to hundredths
  // absorbs the pixel grid.
  expect(marks?.[0]?.points.flat().map((unit) => Math.round(unit / 100))).toEqual([10, 10, 30, 50]);

  await userEvent.click(button('Zone A'));
  await userEvent.click(button('Remove zone'));
  // The button just clicked goes away with its zone, so the focus has to be put somewhere that
  // remains.
  await expect.element(button('Close')).toHaveFocus();
  await userEvent.click(button('Zone B'));
  await userEvent.click(button('Insert reference'));
  // The second zone keeps its number 1 although zone 0 is gone. The first argument is the number
  // of the picture.
  expect(insertReference).toHaveBeenCalledWith(1, 1);
  await expect.element(button('Open')).toHaveFocus();
});

test('a rectangle is set with the keys alone; Escape first takes back what has begun', async () => {
  await open();
  await userEvent.keyboard('1{Tab}');
  // Tabs on until the drawing area is reached, however many controls come before it.
  while (document.activeElement?.role !== 'application') await userEvent.keyboard('{Tab}');
  // This Escape drops only the rectangle just begun. Had it closed the viewer, the next line would
  // have nothing to draw on.
  await userEvent.keyboard('{Enter}{ArrowRight}{Escape}');
  // The first arrow has left the cursor at 5100, 5000. With Shift a step is 500 instead of 100,
  // which gives the corner at 5600, 5500.
  await userEvent.keyboard('{Enter}{Shift>}{ArrowRight}{ArrowDown}{/Shift}{Enter}');
  expect(marks?.map(({ points }) => points)).toEqual([
    [
      [5100, 5000],
      [5600, 5500],
    ],
  ]);
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(marks).toBeUndefined();
  // Nothing is begun now, so Escape closes the viewer, and the mark brought back stays.
  await userEvent.keyboard('{Control>}y{/Control}{Escape}');
  await expect.element(button('Open')).toHaveFocus();
  expect(marks?.length).toBe(1);
});

test('a pen draws as thick as it is pressed; every change can be undone', async () => {
  await open();
  await userEvent.keyboard('3');
  await drag(
    [
      [10, 10],
      [20, 30],
      [30, 50],
    ],
    { pointerType: 'pen', force: 0.25 },
  );
  // There is one pressure for each point, next to the width of the whole stroke.
  expect(marks?.[0]).toMatchObject({ kind: 'ink', pressure: [0.25, 0.25, 0.25], style: { width: 8, opacity: 1 } });
  // A press without movement leaves a dot with the pen, but no arrow further down.
  await drag([[50, 50]]);
  expect(marks?.[1]?.points.length).toBe(1);

  await userEvent.click(button('Shapes'));
  await userEvent.click(button('Arrow'));
  await drag([[60, 60]]);
  expect(marks?.length).toBe(2);
  await drag([
    [60, 60],
    [80, 60],
  ]);
  await userEvent.keyboard('v');
  // Grabbed in the middle, the arrow moves as a whole by 5 and 10: its ends go from 60, 60 and 80,
  // 60 to 65, 70 and 85, 70. The next drag takes only the second end to 95.
  await drag([
    [70, 60],
    [75, 70],
  ]);
  await drag([
    [85, 70],
    [95, 70],
  ]);
  expect(marks?.[2]?.points.flat().map((unit) => Math.round(unit / 100))).toEqual([65, 70, 95, 70]);

  await userEvent.keyboard('g');
  await drag([[50, 90]]);
  await userEvent.keyboard('{Enter}');
  expect(marks?.at(-1)).toMatchObject({
    kind: 'fill',
    points: [
      [0, 0],
      [10_000, 10_000],
    ],
  });
  // Undone in turn are the fill, the moved end, the moved arrow, the arrow itself and the dot. The
  // two moves change no count, hence 3 three times.
  for (const left of [3, 3, 3, 2, 1]) {
    await userEvent.click(button('Undo drawing'));
    expect(marks?.length).toBe(left);
  }
  await userEvent.click(button('Redo drawing'));
  expect(marks?.length).toBe(2);
});

test('colours and widths are typed, and Escape closes only their panel', async () => {
  await open();
  await userEvent.keyboard('3');
  await userEvent.click(button('Color'));
  const hex = page.getByRole('textbox', { name: 'HEX color' });
  // Not accepted in this form, so the field goes back to the colour it had.
  await userEvent.fill(hex, 'abc');
  await userEvent.keyboard('{Enter}');
  await expect.element(hex).toHaveValue('#652BDA');
  await userEvent.fill(hex, '#ABCDEF');
  await userEvent.keyboard('{Enter}{Escape}');
  await expect.element(button('Color')).toHaveFocus();
  await userEvent.click(button('Stroke size'));
  // More than allowed: the stroke below comes out 512 wide.
  await userEvent.fill(page.getByRole('spinbutton', { name: 'Stroke size in image pixels' }), '900');
  await userEvent.keyboard('{Escape}');
  await drag([[50, 50]]);
  expect(marks?.[0]?.style).toMatchObject({ color: '#abcdef', width: 512 });

  // Whoever draws on has chosen.
  await userEvent.click(button('Color'));
  // No Enter follows; starting to draw is what takes the colour over.
  await userEvent.fill(hex, '#00ff00');
  await drag([[50, 50]]);
  expect(marks?.[1]?.style?.color).toBe('#00ff00');
});

// Elsewhere the browser draws the choices, and their keys never reach the page.
const drawsChoices = CSS.supports('appearance', 'base-select');
test.runIf(drawsChoices)('keys in an open list of choices are not meant for the picture', async () => {
  await open();
  await userEvent.keyboard('3');
  await userEvent.click(button('Fill'));
  const reference = page.getByRole('combobox', { name: 'Fill reference' });
  await userEvent.click(reference);
  await expect.element(page.getByRole('option', { name: 'Drawing layer' })).toHaveFocus();
  // In the picture "b" would choose another tool and Escape would close the viewer. Here both
  // belong to the list, and Fill stays chosen.
  await userEvent.keyboard('{ArrowDown}b{Escape}');
  await expect.element(reference).toHaveFocus();
  await expect.element(button('Fill')).toHaveAttribute('aria-pressed', 'true');
});

test('keys, wheel and drags move through pictures and around in one', async () => {
  await open([{}, { name: 'b.png' }]);
  expect(zoom()).toBe('100 %');
  // What was opened with the mouse has the focus on a button, and doesn't show it.
  await userEvent.keyboard('0 ');
  // Had the space pressed the focused Close button, the dialog would be gone.
  await expect.element(page.getByRole('dialog')).toBeVisible();
  const { left, width } = box();
  await cdp().send('Input.dispatchMouseEvent', {
    type: 'mouseWheel',
    ...pointerPlaces()([45, 50]),
    deltaX: 0,
    deltaY: -100,
  });
  await expect.poll(() => zoom()).toBe('120 %');
  // What was under the pointer still is.
  expect(box().left + 0.45 * box().width).toBeCloseTo(left + 0.45 * width, -0.5);
  await userEvent.keyboard('0-');
  expect(zoom()).toBe('75 %');
  // Two steps up from 75 %, by way of 100 %.
  await userEvent.keyboard('{+}{+}');
  expect(zoom()).toBe('125 %');
  const before = box();
  await drag([
    [50, 50],
    [55, 50],
  ]);
  // At 125 % the picture is 1000 pixels wide, so 5 hundredths are 50 pixels.
  expect(box().left - before.left).toBeCloseTo(50, 0);
  // A second button moves the picture in every mode, and draws nothing.
  await userEvent.keyboard('3');
  await drag(
    [
      [50, 50],
      [45, 50],
    ],
    { button: 'right' },
  );
  expect([Math.round(box().left), marks]).toEqual([Math.round(before.left), undefined]);

  // The second arrow finds no further picture and changes nothing.
  await userEvent.keyboard('{ArrowRight}{ArrowRight}');
  expect([page.getByRole('dialog').element().ariaLabel, zoom()]).toEqual(['b.png', '100 %']);
  await userEvent.keyboard('{ArrowLeft}');
  expect(page.getByRole('dialog').element().ariaLabel).toBe('0.png');
});

test('the space bar presses the button that the keyboard has led to', async () => {
  await open();
  // Going back and forth with Tab ends on Close again, but now the keyboard has led there, so the
  // space presses it instead of holding the picture.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}{Tab} ');
  await expect.element(button('Open')).toHaveFocus();
});

test('a click beside the picture closes the viewer, a stroke from there does not', async () => {
  await open();
  await userEvent.keyboard('1');
  // Starts 5 hundredths left of the picture and ends inside it; this neither closes the viewer nor
  // leaves a mark.
  await drag([
    [-5, 50],
    [50, 60],
  ]);
  await expect.element(page.getByRole('dialog')).toBeVisible();
  await drag([[-5, 50]]);
  await expect.element(button('Open')).toHaveFocus();
  expect(marks).toBeUndefined();
});

test('an appshot shows its text; others only show marks, and a broken picture says so', async () => {
  // An empty text still makes an appshot; only a missing one doesn't. The GIF can be looked at but
  // not marked, and the last image holds no readable picture.
  await open([{ name: 'Notes', title: 'To do', text: '' }, { mime: 'image/gif' }, { image: 'AAAA', name: 'c.png' }], {
    insertReference: undefined,
  });
  await userEvent.click(button('View text'));
  await expect.element(page.getByText('This window shares no text. Code gets the screenshot.')).toBeVisible();
  await userEvent.click(button('View screenshot'));
  await userEvent.keyboard('{ArrowRight}');
  await expect.element(page.getByRole('dialog', { name: '1.png' })).toBeVisible();
  expect(button('Rectangle').query()).toBeNull();
  await userEvent.keyboard('{ArrowRight}');
  await expect.element(page.getByRole('alert')).toHaveTextContent("This picture can't be shown.");
});
