/*
 * Numbers that a browser counts while it draws, for lists and for `content: counter(…)`. No page can
 * read them back, so they are counted as it counts: from what its computed styles say.
 */

/** A counter lives for the brothers and sisters that follow the element which began it, and all in them. */
interface Counter {
  readonly within: Element;
  value: number;
}

/** Of every counter around a place its values, outermost first. */
export type CounterValues = ReadonlyMap<string, readonly number[]>;

export interface Counters {
  /** The values before or after the content of an element. */
  at(host: Element, pseudo: '::before' | '::after'): CounterValues;
  /** The number of a list's item. */
  ofItem(item: Element): number | undefined;
}

const LIST_ITEM = 'list-item';

export function countIn(frame: Element): Counters {
  const counters = new Map<string, Counter[]>();
  const seen = new Map<string, WeakMap<Element, CounterValues>>([
    ['::before', new WeakMap()],
    ['::after', new WeakMap()],
  ]);
  const items = new WeakMap<Element, number>();

  const begin = (name: string, value: number, within: Element) => {
    const list = counters.get(name) ?? [];
    if (list.at(-1)?.within === within) list.pop();
    list.push({ within, value });
    counters.set(name, list);
  };
  const change = (name: string, within: Element, next: (value: number) => number) => {
    if (!counters.get(name)?.length) begin(name, 0, within);
    const counter = counters.get(name)?.at(-1);
    if (counter) counter.value = next(counter.value);
  };
  const apply = ({ counterReset, counterIncrement, counterSet }: CSSStyleDeclaration, within: Element) => {
    for (const [name, value] of pairs(counterReset)) begin(name, value, within);
    for (const [name, value] of pairs(counterIncrement)) change(name, within, (before) => before + value);
    for (const [name, value] of pairs(counterSet)) change(name, within, () => value);
  };
  const visit = (element: Element, within: Element) => {
    const style = getComputedStyle(element);
    if (style.display === 'none') return;
    if (element.matches('ol, ul, menu')) begin(LIST_ITEM, firstOf(element) - stepOf(element), within);
    if (style.display === 'list-item' && !style.counterIncrement.includes(LIST_ITEM)) {
      const given = element instanceof HTMLLIElement && element.hasAttribute('value') ? element.value : undefined;
      change(LIST_ITEM, within, (before) => given ?? before + stepOf(element.parentElement));
    }
    apply(style, within);
    const number = counters.get(LIST_ITEM)?.at(-1)?.value;
    if (number !== undefined) items.set(element, number);
    const look = (pseudo: string) => {
      const own = getComputedStyle(element, pseudo);
      if (/^(?:none|normal)$/.test(own.content) || own.display === 'none') return;
      apply(own, element);
      if (!own.content.includes('counter')) return;
      const values = new Map([...counters].map(([name, list]) => [name, list.map(({ value }) => value)]));
      seen.get(pseudo)?.set(element, values);
    };
    look('::before');
    for (const child of element.children) visit(child, element);
    look('::after');
    for (const list of counters.values()) while (list.at(-1)?.within === element) list.pop();
  };
  visit(frame, frame);
  return {
    at: (host, pseudo) => seen.get(pseudo)?.get(host) ?? new Map(),
    ofItem: (item) => items.get(item),
  };
}

function stepOf(list: Element | null): number {
  return list instanceof HTMLOListElement && list.reversed ? -1 : 1;
}

function firstOf(list: Element): number {
  if (!(list instanceof HTMLOListElement)) return 1;
  const isCountedDown = list.reversed && !list.hasAttribute('start');
  return isCountedDown ? [...list.children].filter((child) => child instanceof HTMLLIElement).length : list.start;
}

function pairs(text: string): [name: string, value: number][] {
  return [...text.matchAll(/(\S+)\s+(-?\d+)/g)].map(([, name = '', value]) => [name, Number(value)]);
}
