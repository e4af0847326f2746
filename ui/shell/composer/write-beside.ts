import type { MouseEvent } from 'react';
import { writeOn } from '../lib/write-on';

/** A press into the gaps of a composer line, beside its text and its buttons, is meant for the text. */
export function writeBeside(event: MouseEvent<HTMLElement>) {
  const { target, currentTarget, button } = event;
  const editor = currentTarget.querySelector<HTMLElement>('[contenteditable="true"]');
  if (button !== 0 || target !== currentTarget || !editor) return;
  event.preventDefault();
  writeOn(editor);
}
