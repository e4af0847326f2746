import { useLayoutEffect } from 'react';
import { isCovered } from './covering';

/** Tells a form, a page or a row from all others, also after it was drawn anew: `data-written-in`. */
const placeOf = (name: string) => document.querySelector<HTMLElement>(`.code [data-written-in="${CSS.escape(name)}"]`);
const FIELDS = 'input, textarea, [contenteditable="true"]';
const fieldsOf = (place: Element | null) => [...(place?.querySelectorAll<HTMLElement>(FIELDS) ?? [])];
/** Whoever uses one of these is about to leave, and was somewhere else before. */
const WAYS_OUT = '.side-controls, .account-menu';

/** Where the user was when they went to another product. */
let left: { place: string; at: number; selection: [number, number] | undefined } | undefined;

/**
 * Whoever comes back to Code goes on in the field where they were. `wait` is told of a place
 * whose field isn't there yet.
 */
export function useLeftField(wait: (place: string) => void) {
  useLayoutEffect(() => {
    let last: { place: string; field: HTMLElement } | undefined;
    const focused = ({ target }: Event) => {
      if (!(target instanceof HTMLElement) || target.closest(WAYS_OUT)) return;
      const place = target.closest<HTMLElement>('[data-written-in]')?.dataset.writtenIn;
      last = place !== undefined && target.matches(FIELDS) ? { place, field: target } : undefined;
    };
    document.addEventListener('focusin', focused);
    if (left) goBack(left, wait);
    // A comment takes the keyboard whenever it is drawn, but the user was elsewhere.
    else if (!isCovered()) document.querySelector<HTMLElement>('.code :focus')?.blur();
    return () => {
      document.removeEventListener('focusin', focused);
      left = last && {
        place: last.place,
        at: fieldsOf(placeOf(last.place)).indexOf(last.field),
        selection: selectionOf(last.field),
      };
    };
  }, [wait]);
}

function goBack({ place, at, selection }: NonNullable<typeof left>, wait: (place: string) => void) {
  const element = placeOf(place);
  if (!element) return;
  // A title that was being changed is a row again.
  const field = fieldsOf(element)[at] ?? element;
  field.focus({ preventScroll: true });
  if (document.activeElement !== field) wait(place);
  else if (selection && isText(field)) field.setSelectionRange(...selection);
}

const isText = (field: Element) => field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;

function selectionOf(field: Element): [number, number] | undefined {
  // Boxes that are ticked have none.
  if (!isText(field) || field.selectionStart === null || field.selectionEnd === null) return undefined;
  return [field.selectionStart, field.selectionEnd];
}
