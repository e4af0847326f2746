import { useLayoutEffect } from 'react';
import { isCovered } from './covering';

/** Tells a form, a page or a row from all others, also after it was drawn anew: `data-written-in`. */
const placeOf = (name: string) => document.querySelector<HTMLElement>(`.code [data-written-in="${CSS.escape(name)}"]`);
/** Web pages count as one. */
const FIELDS = 'input, textarea, [contenteditable="true"], [data-view]';
const fieldsOf = (place: Element | null) => [...(place?.querySelectorAll<HTMLElement>(FIELDS) ?? [])];
/** Whoever uses one of these is about to leave, and was somewhere else before. */
const WAYS_OUT = '.side-controls, .account-menu';
/** Editors keep some of these for themselves. */
const USES = ['focusin', 'beforeinput', 'input'];

/** Where the user was when they went to another product. */
let left: { place: string; at: number; selection: [number, number] | undefined } | undefined;

/**
 * Whoever comes back to Code goes on in the field where they were. `wait` is told of a place
 * whose field isn't there yet.
 */
export function useLeftField(wait: (place: string) => void) {
  useLayoutEffect(() => {
    let last: { place: string; field: HTMLElement } | undefined;
    let isTabbing = false;
    const pressed = ({ type, key }: KeyboardEvent) => {
      isTabbing = type === 'keydown' && key === 'Tab';
    };
    const used = ({ type, target }: Event) => {
      if (!(target instanceof HTMLElement) || target.closest(WAYS_OUT)) return;
      // The way out may lead through fields in which nothing is written.
      if (type === 'focusin' && isTabbing) return;
      const place = target.closest<HTMLElement>('[data-written-in]')?.dataset.writtenIn;
      last = place !== undefined && target.matches(FIELDS) ? { place, field: target } : undefined;
    };
    const keys = ['keydown', 'keyup'] as const;
    for (const type of keys) window.addEventListener(type, pressed, true);
    for (const type of USES) document.addEventListener(type, used);
    if (left) goBack(left, wait);
    // A comment takes the keyboard whenever it is drawn, but the user was elsewhere.
    else if (!isCovered()) document.querySelector<HTMLElement>('.code :focus')?.blur();
    return () => {
      for (const type of keys) window.removeEventListener(type, pressed, true);
      for (const type of USES) document.removeEventListener(type, used);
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
