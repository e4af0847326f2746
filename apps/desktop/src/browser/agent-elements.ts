import { isRecord } from '../shared/values';
import { Failure, failures, short } from './agent-failures';
import { type AgentPage, textOf } from './agent-tabs';

export interface Point {
  x: number;
  y: number;
}

/** The element of a ref, which may begin with "@". */
export function elementOf(page: AgentPage, ref: unknown): number {
  const node = page.refs.get(textOf(ref).replace(/^@/, ''));
  if (node === undefined) throw failures.staleRef();
  return node;
}

/** Runs a function of the page on the element. */
export async function callOn(
  page: AgentPage,
  backendNodeId: number,
  functionDeclaration: string,
  ...values: unknown[]
): Promise<unknown> {
  const resolved = await page.send('DOM.resolveNode', { backendNodeId }).catch((error: unknown) => {
    if (error instanceof Failure) throw error;
    return undefined;
  });
  const object = isRecord(resolved) && isRecord(resolved.object) ? resolved.object : {};
  const { objectId } = object;
  if (typeof objectId !== 'string') throw failures.goneElement();
  const answer = await page.send('Runtime.callFunctionOn', {
    objectId,
    functionDeclaration,
    arguments: values.map((value) => ({ value })),
    awaitPromise: true,
    returnByValue: true,
    userGesture: true,
  });
  try {
    return resultOf(answer, 'element_error', 'The page refused the action.');
  } catch (error) {
    if (!(error instanceof Failure)) throw error;
    // Our own words, without the places in the script that says them.
    throw new Failure(error.code, error.message.replace(/^\w*Error: /, '').replace(/\n\s+at [\s\S]*$/, ''));
  }
}

export async function evaluateIn(page: AgentPage, expression: string): Promise<unknown> {
  const answer = await page.send('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
    userGesture: true,
  });
  return resultOf(answer, 'evaluation_failed', 'Evaluation failed');
}

function resultOf(answer: unknown, code: string, otherwise: string): unknown {
  const { result, exceptionDetails } = isRecord(answer) ? answer : {};
  if (isRecord(exceptionDetails)) {
    const { exception, text } = exceptionDetails;
    const description = isRecord(exception) ? textOf(exception.description) || textOf(exception.value) : '';
    throw new Failure(code, short(description || textOf(text) || otherwise));
  }
  return isRecord(result) ? result.value : undefined;
}

/** Brings the element into view; the point to click. */
export async function centerOf(page: AgentPage, backendNodeId: number): Promise<Point> {
  await page.send('DOM.scrollIntoViewIfNeeded', { backendNodeId }).catch(ignoreFailed);
  const answer = await page.send('DOM.getContentQuads', { backendNodeId }).catch(ignoreFailed);
  const quads: unknown[] = isRecord(answer) && Array.isArray(answer.quads) ? answer.quads : [];
  const quad = readQuad(quads[0]);
  if (!quad) throw failures.noArea();
  const mean = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;
  return { x: mean(quad.map(({ x }) => x)), y: mean(quad.map(({ y }) => y)) };
}

/** Elements without a box have none of the things that are asked for; a closed tab is another matter. */
export function ignoreFailed(error: unknown): undefined {
  if (error instanceof Failure) throw error;
  return undefined;
}

export function readQuad(quad: unknown): Point[] | undefined {
  if (!Array.isArray(quad) || quad.length !== 8 || !quad.every((value) => typeof value === 'number')) return undefined;
  return [0, 2, 4, 6].map((at) => ({ x: Number(quad[at]), y: Number(quad[at + 1]) }));
}

export interface MouseOptions {
  button?: 'left' | 'right' | 'middle';
  count?: number;
  modifiers?: number;
}

export async function moveTo(page: AgentPage, point: Point, modifiers = 0): Promise<void> {
  await page.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...point, modifiers });
}

export async function clickAt(page: AgentPage, point: Point, options: MouseOptions = {}): Promise<void> {
  const { button = 'left', count = 1, modifiers = 0 } = options;
  await moveTo(page, point, modifiers);
  for (const type of ['mousePressed', 'mouseReleased']) {
    await page.send('Input.dispatchMouseEvent', { type, ...point, button, clickCount: count, modifiers });
  }
}

const SELECT_ALL = `function () {
  const field = this instanceof HTMLTextAreaElement || (this instanceof HTMLInputElement &&
    !['checkbox', 'radio', 'file', 'submit', 'button', 'image', 'reset', 'range', 'color'].includes(this.type));
  if (!this.isContentEditable && (!field || this.disabled || this.readOnly)) {
    throw new Error('Target is not an enabled editable text field. Take a fresh snapshot and choose a textbox; use browser.select for dropdowns and browser.check for checkboxes.');
  }
  this.focus();
  if (field) return this.select();
  const range = document.createRange();
  range.selectNodeContents(this);
  getSelection().removeAllRanges();
  getSelection().addRange(range);
}`;
/** By the browser's own setter: libraries that have put theirs on the element would see no change in the event. */
const SET_VALUE = `(element, value) => {
  const { prototype } = element instanceof HTMLTextAreaElement ? HTMLTextAreaElement : HTMLInputElement;
  Object.getOwnPropertyDescriptor(prototype, 'value').set.call(element, value);
}`;
const EMPTY = `function () {
  if (this.isContentEditable) this.textContent = '';
  else (${SET_VALUE})(this, '');
  for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true }));
}`;

/** Fields that are typed into part by part, and what their values look like. */
const TIMES = {
  date: 'YYYY-MM-DD',
  'datetime-local': 'YYYY-MM-DDTHH:MM',
  month: 'YYYY-MM',
  week: 'YYYY-Www',
  time: 'HH:MM',
};
/** Answers whether it is such a field. */
const FILL_TIME = `function (text) {
  const form = this instanceof HTMLInputElement && ${JSON.stringify(TIMES)}[this.type];
  if (!form || this.disabled || this.readOnly) return false;
  const before = this.value;
  const set = ${SET_VALUE};
  set(this, text);
  if (text && !this.value) {
    set(this, before);
    throw new Error('Use ' + form);
  }
  for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true }));
  return true;
}`;

export async function fill(page: AgentPage, ref: unknown, text: string): Promise<void> {
  const node = elementOf(page, ref);
  await centerOf(page, node);
  if ((await callOn(page, node, FILL_TIME, text)) === true) return;
  await callOn(page, node, SELECT_ALL);
  if (text) await page.send('Input.insertText', { text });
  else await callOn(page, node, EMPTY);
}

const CHOOSE = `function (values) {
  if (!(this instanceof HTMLSelectElement) || this.disabled) {
    throw new Error('Target is not an enabled HTML select. Take a fresh snapshot and choose an enabled dropdown ref.');
  }
  if (!this.multiple && values.length !== 1) throw new Error('This dropdown accepts exactly one value.');
  const options = Array.from(this.options);
  const enabled = options.filter((option) => !option.disabled && !option.parentElement.disabled);
  if (!values.every((value) => enabled.some((option) => option.value === value))) {
    throw new Error('Option value was not found or is disabled. Values are option values, not visible labels.');
  }
  for (const option of options) option.selected = values.includes(option.value);
  for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true }));
}`;

export async function choose(page: AgentPage, ref: unknown, values: readonly string[]): Promise<void> {
  await callOn(page, elementOf(page, ref), CHOOSE, values);
}

const IS_CHECKED = `function () {
  if (!(this instanceof HTMLInputElement) || !['checkbox', 'radio'].includes(this.type) || this.disabled) {
    throw new Error('Target is not an enabled checkbox or radio. Take a fresh snapshot and choose the correct ref.');
  }
  return { checked: this.checked, radio: this.type === 'radio' };
}`;

export async function check(page: AgentPage, ref: unknown, wanted: boolean): Promise<void> {
  const node = elementOf(page, ref);
  const read = async () => {
    const state = await callOn(page, node, IS_CHECKED);
    return isRecord(state) ? state : {};
  };
  const { checked, radio } = await read();
  if (checked === wanted) return;
  if (radio === true && !wanted) {
    throw new Failure(
      'element_error',
      'A selected radio cannot be cleared. Select a different radio in its group instead.',
    );
  }
  await clickAt(page, await centerOf(page, node));
  if ((await read()).checked !== wanted) {
    throw new Failure(
      'element_error',
      'The page did not keep the requested checked state. Inspect the page before retrying.',
    );
  }
}
