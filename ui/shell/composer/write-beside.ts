import type { MouseEvent } from 'react';
import { writeOn } from '../lib/write-on';

/** Whatever takes a press itself, or lies over the composer. */
const TAKEN = 'button, a, input, textarea, summary, [contenteditable="true"], dialog, .popover, .card-ask';

/** A press into an empty place of a composer, beside its text or what goes along with it, is meant for the text. */
export function writeBeside(event: MouseEvent<HTMLElement>) {
  const { target, currentTarget, button } = event;
  if (button !== 0 || !(target instanceof Element) || target.closest(TAKEN) || hasWords(target)) return;
  const editor = currentTarget.querySelector<HTMLElement>('[contenteditable="true"], .written-ahead:not([hidden])');
  if (!editor) return;
  event.preventDefault();
  writeOn(editor);
}

/** They can be selected. */
const hasWords = ({ childNodes }: Element) =>
  Array.from(childNodes).some((node) => node instanceof Text && node.data.trim() !== '');
