/*
 * Runs in a tab whose whole page is photographed, in a world that the page can't see. What a page
 * loads or shows only once it is scrolled to would be missing in the picture, and a header that
 * stays in view would cover its middle.
 */

/** Called by the shell. */
export interface WholePage {
  /** Has the page show all that it holds, and leaves it at its top. */
  varnokShowAll(): Promise<void>;
  /** Scrolls everything back to where it was. */
  varnokScrollBack(): void;
}

/** A page may be endless, or get longer with each look. */
const MOST_LOOKING_MS = 2500;
/** A page that draws nothing at the moment is not waited for. */
const DRAWN_MS = 100;
const MOST_LOADING_MS = 2000;
/** What comes into view often fades in. */
const FADING_MS = 400;

let places: { element: Element; left: number; top: number }[] = [];

const pause = (time: number) => new Promise<void>((resolve) => setTimeout(resolve, time));
const drawn = () => Promise.race([new Promise(requestAnimationFrame), pause(DRAWN_MS)]);
const loaded = (image: HTMLImageElement) =>
  new Promise<void>((resolve) => {
    if (image.complete) return resolve();
    for (const end of ['load', 'error']) image.addEventListener(end, () => resolve(), { once: true });
  });

Object.assign(globalThis, {
  async varnokShowAll() {
    const page = document.scrollingElement;
    if (!page) return;
    places = Array.from(document.querySelectorAll('*'), (element) => ({
      element,
      left: element.scrollLeft,
      top: element.scrollTop,
    })).filter(({ left, top }) => left !== 0 || top !== 0);
    const { scrollHeight } = page;
    const start = performance.now();
    for (let top = 0; top < scrollHeight && performance.now() - start < MOST_LOOKING_MS; top += innerHeight) {
      page.scrollTo({ top, left: 0, behavior: 'instant' });
      // What watches for elements in view is told after a frame.
      await drawn();
      await drawn();
    }
    page.scrollTo({ top: 0, left: 0, behavior: 'instant' });
    if (scrollHeight <= innerHeight) return;
    const images = Promise.all(Array.from(document.images, loaded));
    await Promise.all([Promise.race([images, pause(MOST_LOADING_MS)]), pause(FADING_MS)]);
  },
  varnokScrollBack() {
    for (const { element, left, top } of places) element.scrollTo({ left, top, behavior: 'instant' });
    places = [];
  },
} satisfies WholePage);
