import { randomUUID } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { CANVAS_BASE_RESET_CSS } from '../markup/document-css';
import { awaitDrawnCall, putFontsCall } from './page-scripts';
import type { RenderPage } from './render-page';

/** On the stage a frame keeps its first margin inside, too. */
const BASE_CSS = `${CANVAS_BASE_RESET_CSS}
html, body { overflow: hidden; }
[data-frame-id] { display: flow-root; }`;

/** The document in which designs are drawn. */
export function renderDocument(css: string, body: string): string {
  const head = `<meta charset="utf-8"><style data-canvas-base>${BASE_CSS}</style><style>${css}</style>`;
  return `<!doctype html><html><head>${head}</head><body class="cv-frame-scope">${body}</body></html>`;
}

/** Characters from which a rule goes by way of a file: in messages it would hold up shell and browser for seconds. */
const LARGE = 1 << 19;

/** The numbers of the rules that each page has already: megabytes of fonts need not come for every document. */
const known = new WeakMap<RenderPage, Map<string, number>>();
let lastRule = 0;

/** Puts `@font-face` rules into the loaded document. */
export async function addFonts(page: RenderPage, rules: readonly string[]): Promise<void> {
  if (rules.length === 0) return;
  const numbers = known.get(page) ?? new Map<string, number>();
  // Until all have arrived, nobody may count on them.
  known.delete(page);
  const small: [rule: number, text: string][] = [];
  for (const rule of rules) {
    if (numbers.has(rule)) continue;
    lastRule += 1;
    numbers.set(rule, lastRule);
    if (rule.length < LARGE || !(await sendByFile(page, lastRule, rule))) small.push([lastRule, rule]);
  }
  const wanted = rules.flatMap((rule) => numbers.get(rule) ?? []);
  const isComplete = await page.evaluate(putFontsCall(small, wanted));
  // A page that had left its document has a new window.
  if (!isComplete) return addFonts(page, rules);
  known.set(page, numbers);
}

/** Answers whether it worked: the disk may be full. */
async function sendByFile(page: RenderPage, number: number, rule: string): Promise<boolean> {
  const file = join(tmpdir(), `varnok-font-${randomUUID()}.css`);
  try {
    await writeFile(file, rule, { mode: 0o600, flag: 'wx' });
    await page.giveFile(file);
    return Boolean(await page.evaluate(putFontsCall([[number, null]])));
  } catch {
    return false;
  } finally {
    await rm(file, { force: true }).catch(() => undefined);
  }
}

export async function allDrawn(page: RenderPage): Promise<void> {
  await page.evaluate(awaitDrawnCall());
}
