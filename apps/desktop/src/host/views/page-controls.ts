/** A list or picker of the page, told so that the interface can open its like. */
export type PageControl = { x: number; y: number; width: number; height: number } & (
  | { type: 'select'; options: ControlOption[]; selected: number }
  | { type: string; value: string; min: string; max: string; step: string; options?: undefined }
);
export interface ControlOption {
  label: string;
  disabled: boolean;
  /** Name of the group it belongs to. */
  group: string;
}

const PICKERS = ['date', 'datetime-local', 'month', 'week', 'time', 'color'];
/** With a `<datalist>` these suggest; sliders only get marks from theirs. */
const SUGGESTING = ['text', 'search', 'url', 'tel', 'email'];
/** Width of the sign at the end of a date field, which opens its picker; the rest is typed into. */
const SIGN_WIDTH = 28;
/** A longer list takes nobody to its end; typing does. */
const MOST_OPTIONS = 5000;

export interface OpenedControl {
  element: HTMLSelectElement | HTMLInputElement;
  control: PageControl;
  /** What a field suggests, in the order of the options. */
  suggested?: string[];
}

/** The control that this event opens, if it opens one. */
export function describeControl(event: MouseEvent | KeyboardEvent): OpenedControl | undefined {
  const [element] = event.composedPath();
  const isList = element instanceof HTMLSelectElement && !element.multiple && element.size <= 1;
  const isPicker = element instanceof HTMLInputElement && (PICKERS.includes(element.type) || isSuggesting(element));
  if ((!isList && !isPicker) || element.disabled || !opens(event, element)) return undefined;
  const { x, y, width, height } = element.getBoundingClientRect();
  const place = { x, y, width, height };
  if (element instanceof HTMLInputElement) {
    if (element.readOnly) return undefined;
    if (isSuggesting(element)) return describeSuggestions(element);
    const { type, value, min, max, step } = element;
    return { element, control: { ...place, type, value, min, max, step } };
  }
  // Lists that the page draws itself are part of its picture.
  if (getComputedStyle(element).appearance === 'base-select') return undefined;
  const options = Array.from(element.options)
    .slice(0, MOST_OPTIONS)
    .map((option) => {
      const group = option.parentElement instanceof HTMLOptGroupElement ? option.parentElement : undefined;
      return { label: option.label, disabled: option.disabled || group?.disabled === true, group: group?.label ?? '' };
    });
  return { element, control: { ...place, type: 'select', options, selected: element.selectedIndex } };
}

/** Those of the field's `<datalist>` that hold what is typed already. */
export function describeSuggestions(element: HTMLInputElement): OpenedControl | undefined {
  const { x, y, width, height } = element.getBoundingClientRect();
  const typed = element.value.toLowerCase();
  const fitting = Array.from(element.list?.options ?? [])
    .filter(({ value, label, disabled }) => !disabled && `${value}\n${label}`.toLowerCase().includes(typed))
    .slice(0, MOST_OPTIONS);
  if (fitting.length === 0) return undefined;
  const options = fitting.map(({ value, label }) => ({
    label: !label || label === value ? value : `${value} – ${label}`,
    disabled: false,
    group: '',
  }));
  return {
    element,
    control: { x, y, width, height, type: 'select', options, selected: -1 },
    suggested: fitting.map(({ value }) => value),
  };
}

function opens(event: MouseEvent | KeyboardEvent, element: HTMLSelectElement | HTMLInputElement): boolean {
  const isList = element instanceof HTMLSelectElement;
  if (event instanceof KeyboardEvent) {
    const { key, altKey, ctrlKey } = event;
    if (isSuggesting(element)) return false;
    if (key === 'F4' || (altKey && /^Arrow(Up|Down)$/.test(key))) return true;
    return !ctrlKey && !altKey && (key === ' ' || (key === 'Enter' && element.type === 'color'));
  }
  if (event.button !== 0) return false;
  if (isList) return event.type === 'mousedown';
  const { left, right } = element.getBoundingClientRect();
  const rightToLeft = getComputedStyle(element).direction === 'rtl';
  const fromEnd = rightToLeft ? event.clientX - left : right - event.clientX;
  return element.type === 'color' || fromEnd <= SIGN_WIDTH;
}

export const isSuggesting = (element: HTMLInputElement | HTMLSelectElement): boolean =>
  element instanceof HTMLInputElement && element.list !== null && SUGGESTING.includes(element.type);

/** As if the user had chosen it in the page: by place in a list, else by text. */
export function setControl(element: HTMLSelectElement | HTMLInputElement, value: string | number): void {
  if (element instanceof HTMLSelectElement) {
    if (element.selectedIndex === value) return;
    element.selectedIndex = Number(value);
  } else {
    if (element.value === value) return;
    element.value = String(value);
  }
  element.dispatchEvent(new Event('input', { bubbles: true, composed: true }));
  element.dispatchEvent(new Event('change', { bubbles: true }));
}
