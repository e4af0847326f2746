/*
 * Runs in the window that lies over the display on which Computer works. White, grey and
 * black only, each with its counterpart beside it: it must show on any picture.
 */

export interface IndicatorState {
  text: string;
  /** The window isn't in front, so nothing happens. */
  paused: boolean;
  /** Where the pointer's tip is, in pixels of the page. */
  point?: { x: number; y: number };
}
/** Called by the shell. */
export interface IndicatorPage {
  /** Completes when the pointer has arrived. */
  paint(state: IndicatorState): Promise<void>;
}

const GLIDE = { duration: 220, easing: 'cubic-bezier(.2, .75, .25, 1)' };

const part = (name: string) => document.querySelector<HTMLElement>(`#${name}`) ?? document.body;
const [words, pointer] = [part('text'), part('pointer')];
const still = matchMedia('(prefers-reduced-motion: reduce)');
let last: IndicatorState['point'];

const page: IndicatorPage = {
  async paint({ text, paused, point }) {
    words.textContent = text;
    document.documentElement.toggleAttribute('data-paused', paused);
    const shown = paused ? undefined : point;
    pointer.toggleAttribute('data-shown', shown !== undefined);
    const from = last;
    last = shown;
    if (!shown) return;
    const place = ({ x, y }: { x: number; y: number }) => `${x}px ${y}px`;
    pointer.style.translate = place(shown);
    if (!from || still.matches || place(from) === place(shown)) return;
    await pointer.animate({ translate: [place(from), place(shown)] }, GLIDE).finished;
  },
};
Object.assign(globalThis, page);
