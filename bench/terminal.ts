import { withBenchPage } from './bench-page';

export interface TerminalFigures {
  /** Between two frames of the page while the terminal is flooded, by the same with a plain element, 99 of 100. */
  ratio: number;
  /** From the last output to the last line on screen, in milliseconds. */
  behind: number;
}

/** Floods a terminal of the side panel's size, as fast as the Code host sends. */
export async function measureTerminal(megabytes = 50): Promise<TerminalFigures> {
  return withBenchPage('terminal', (page) =>
    page.evaluate(
      (size) => (Reflect.get(window, 'measure') as (size: number) => Promise<TerminalFigures>)(size),
      megabytes,
    ),
  );
}
