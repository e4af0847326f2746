import type { Question } from '../application-host';
import { draw, drawButton, drawDialog } from './drawn-dialog';

/** A message box. Escape and `dismiss` press the cancel button. */
export function drawQuestion(question: Question): { answer: Promise<number>; dismiss: () => void } {
  let choose = (_button: number): void => undefined;
  const chosen = new Promise<number>((resolve) => (choose = resolve));
  const dismiss = () => choose(question.cancel);
  const dialog = drawDialog('question', dismiss, (event) => {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const at = buttons.findIndex((button) => button.matches(':focus'));
    buttons[(at + step + buttons.length) % buttons.length]?.focus();
  });
  const buttons = question.buttons.map((label, index) => drawButton(label, '', () => choose(index)));
  dialog.element.setAttribute('role', 'alertdialog');
  dialog.element.setAttribute('aria-label', question.title);
  dialog.element.setAttribute('aria-describedby', 'message detail');
  dialog.element.append(
    draw('h2', { id: 'message' }, question.message),
    draw('p', { id: 'detail' }, question.detail),
    draw('div', { class: 'actions' }, ...buttons),
  );
  buttons[question.cancel]?.focus();
  return { answer: chosen.finally(() => dialog.close()), dismiss };
}
