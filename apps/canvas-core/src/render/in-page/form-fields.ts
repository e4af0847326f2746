import { collapsed } from '../../document/fields';
import type { PathPrimitive } from '../../document/types';
import type { AuthoredStyles } from './authored-styles';
import { type ReadStyle, styleReader } from './read-style';
import type { Fields } from './style-source';
import { sideOf } from './text-styles';
import { tokenOr } from './values';

/** What a field shows: the words in it, or the hint that stands there while it is empty. */
export interface FieldText {
  readonly content: string;
  /** The colour of a hint; words have that of the field. */
  readonly color?: string;
}

const BUTTONS = /^(?:button|submit|reset)$/;
const BUTTON_WORDS: Readonly<Record<string, string>> = { submit: 'Submit', reset: 'Reset' };
const DRAWN = /^(?:checkbox|radio|range|color|file|hidden|image)$/;

export function isFormField(element: Element): element is HTMLElement {
  return element instanceof HTMLElement && /^(?:input|textarea|select|progress|meter)$/.test(element.localName);
}

export function isButtonField(element: Element): boolean {
  return element instanceof HTMLInputElement && BUTTONS.test(element.type);
}

/** Whether a list shows its choices and not only the one that was made. */
export function isOpenList(element: Element): element is HTMLSelectElement {
  return element instanceof HTMLSelectElement && (element.multiple || element.size > 1);
}

/** Nothing for a field that shows no text. */
export function fieldText(element: Element, authored: AuthoredStyles): FieldText | undefined {
  if (element instanceof HTMLSelectElement) {
    return { content: collapsed(element.selectedOptions[0]?.label ?? '') };
  }
  if (element instanceof HTMLInputElement) {
    if (DRAWN.test(element.type)) return undefined;
    if (isButtonField(element)) return { content: element.value || (BUTTON_WORDS[element.type] ?? '') };
    if (element.type === 'password' && element.value) return { content: '•'.repeat(element.value.length) };
  } else if (!(element instanceof HTMLTextAreaElement)) return undefined;
  if (element.value) return { content: element.value };
  return {
    content: element.placeholder,
    color: tokenOr(authored, styleReader(getComputedStyle(element, '::placeholder')), 'color'),
  };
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

/** What a browser draws for a field by itself. */
export interface FieldDrawing {
  readonly name: string;
  readonly viewBox: string;
  readonly primitives: readonly PathPrimitive[];
}

/** The browser's own drawing of a field without words; nothing where the author took its place. */
export function fieldDrawing(element: HTMLElement, read: ReadStyle, given: string): FieldDrawing | undefined {
  if (read('appearance') === 'none') return undefined;
  const accent = given === 'auto' ? '#0075ff' : given;
  if (element instanceof HTMLProgressElement) return bar('Progress', element, accent, element.position);
  if (element instanceof HTMLMeterElement) return bar('Meter', element, '#107c10', shareOf(element, element.value));
  if (!(element instanceof HTMLInputElement)) return undefined;
  if (element.type === 'range') return slider(element, accent);
  if (!/^(?:checkbox|radio)$/.test(element.type)) return undefined;
  return { name: 'Checkbox', viewBox: '0 0 13 13', primitives: tick(element, accent) };
}

/** On a grid of 13 units. */
function tick(element: HTMLInputElement, accent: string): readonly PathPrimitive[] {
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
  const mark: PathPrimitive = {
    tag: 'path',
    d: 'M3 6.5L5.5 9L10 4',
    attrs: { fill: 'none', stroke: '#ffffff', 'stroke-width': '2' },
  };
  return element.checked ? [box, mark] : [box];
}

/** Pixels. */
const TRACK = 8;
const KNOB = 16;

/** How far a value lies between the ends. */
export function shareOf({ min, max }: { min: string | number; max: string | number }, value: number): number {
  const [from, to] = [Number(min) || 0, max === '' ? 100 : Number(max)];
  return to > from ? Math.min(1, Math.max(0, (value - from) / (to - from))) : 0;
}

/** A track that is filled up to a share of its width, on a grid of its pixels. */
function bar(name: string, element: HTMLElement, color: string, share: number): FieldDrawing {
  const { offsetWidth: width, offsetHeight: height } = element;
  const thickness = Math.min(TRACK, height);
  const [top, round] = [(height - thickness) / 2, thickness / 2];
  const track: PathPrimitive = {
    tag: 'rect',
    attrs: {
      x: '0.5',
      y: `${top + 0.5}`,
      width: `${width - 1}`,
      height: `${thickness - 1}`,
      rx: `${round - 0.5}`,
      fill: '#efefef',
      stroke: '#b2b2b2',
    },
  };
  const end = Math.min(share * width, width - round);
  const tail = share < 1 ? `V${top + thickness}` : `a${round} ${round} 0 0 1 0 ${thickness}`;
  const d = `M${round} ${top}H${end}${tail}H${round}a${round} ${round} 0 0 1 0 ${-thickness}Z`;
  const filled: PathPrimitive = { tag: 'path', d, attrs: { fill: color } };
  return { name, viewBox: `0 0 ${width} ${height}`, primitives: end > round ? [track, filled] : [track] };
}

function slider(element: HTMLInputElement, accent: string): FieldDrawing {
  const { offsetWidth: width, offsetHeight: height } = element;
  const middle = KNOB / 2 + shareOf(element, element.valueAsNumber) * (width - KNOB);
  const drawing = bar('Slider', element, accent, middle / width);
  const attrs = { cx: `${middle}`, cy: `${height / 2}`, r: `${KNOB / 2 - 0.5}`, fill: accent };
  return { ...drawing, primitives: [...drawing.primitives, { tag: 'circle', attrs }] };
}
