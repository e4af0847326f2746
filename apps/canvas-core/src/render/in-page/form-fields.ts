import type { PathPrimitive } from '../../document/types';
import type { ReadStyle } from './read-style';
import type { Fields } from './style-source';
import { sideOf } from './text-styles';

/** What a field shows: the words in it, or the hint that stands there while it is empty. */
export interface FieldText {
  readonly content: string;
  /** The colour of a hint; words have that of the field. */
  readonly color?: string;
}

const BUTTONS = /^(?:button|submit|reset)$/;
const BUTTON_WORDS: Readonly<Record<string, string>> = { submit: 'Submit', reset: 'Reset' };
const DRAWN = /^(?:checkbox|radio|range|color|file|hidden|image)$/;

export function isFormField(element: Element): element is HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement {
  return /^(?:input|textarea|select)$/.test(element.localName);
}

export function isButtonField(element: Element): boolean {
  return element instanceof HTMLInputElement && BUTTONS.test(element.type);
}

/** Nothing for a field that shows no text. */
export function fieldText(element: Element): FieldText | undefined {
  if (element instanceof HTMLSelectElement) {
    return { content: (element.selectedOptions[0]?.label ?? '').replace(/\s+/g, ' ').trim() };
  }
  if (element instanceof HTMLInputElement) {
    if (DRAWN.test(element.type)) return undefined;
    if (isButtonField(element)) return { content: element.value || (BUTTON_WORDS[element.type] ?? '') };
    if (element.type === 'password' && element.value) return { content: '•'.repeat(element.value.length) };
  } else if (!(element instanceof HTMLTextAreaElement)) return undefined;
  if (element.value) return { content: element.value };
  return { content: element.placeholder, color: getComputedStyle(element, '::placeholder').color };
}

/** How a text sits in a field, which no declaration of the field says. */
export function fieldLayout(element: Element, read: ReadStyle): { layout: Fields; typography: Fields } {
  const isInline = read('display').startsWith('inline');
  if (element instanceof HTMLTextAreaElement) {
    return { layout: { display: isInline ? 'inline-block' : 'block' }, typography: { whiteSpace: 'pre-wrap' } };
  }
  const justify = { center: 'center', right: 'flex-end' }[sideOf(read)];
  return {
    layout: { display: isInline ? 'inline-flex' : 'flex', align: 'center', ...(justify && { justify }) },
    typography: { whiteSpace: 'pre' },
  };
}

/** The browser's own drawing of a box or circle to tick, on a grid of 13 units. */
export function tickDrawing(element: Element, read: ReadStyle): readonly PathPrimitive[] | undefined {
  if (!(element instanceof HTMLInputElement) || !/^(?:checkbox|radio)$/.test(element.type)) return undefined;
  if (read('appearance') === 'none') return undefined;
  const accent = read('accent-color') === 'auto' ? '#0075ff' : read('accent-color');
  const color = element.checked ? accent : '#767676';
  if (element.type === 'radio') {
    const ring: PathPrimitive = {
      tag: 'circle',
      attrs: { cx: '6.5', cy: '6.5', r: '6', fill: '#ffffff', stroke: color },
    };
    const dot: PathPrimitive = { tag: 'circle', attrs: { cx: '6.5', cy: '6.5', r: '4', fill: color } };
    return element.checked ? [ring, dot] : [ring];
  }
  const fill = element.checked ? color : '#ffffff';
  const box: PathPrimitive = {
    tag: 'rect',
    attrs: { x: '0.5', y: '0.5', width: '12', height: '12', rx: '2', fill, stroke: color },
  };
  const tick: PathPrimitive = {
    tag: 'path',
    d: 'M3 6.5L5.5 9L10 4',
    attrs: { fill: 'none', stroke: '#ffffff', 'stroke-width': '2' },
  };
  return element.checked ? [box, tick] : [box];
}
