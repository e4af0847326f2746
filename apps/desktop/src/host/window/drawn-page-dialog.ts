import { draw, drawAside, drawButton } from './drawn-dialog';

/** What a web page asks or says. */
export interface PageQuestion {
  type: 'alert' | 'confirm' | 'prompt' | 'beforeunload';
  /** Whose words these are. */
  site: string;
  message: string;
  /** What a prompt begins with. */
  text: string;
}
export interface PageAnswer {
  accept: boolean;
  text?: string;
}

/** A page's own dialog. It covers that page and nothing else, and can be closed from outside. */
export function drawPageDialog(
  view: string,
  { type, site, message, text }: PageQuestion,
): { answer: Promise<PageAnswer | undefined>; dismiss: () => void } {
  const over = document.querySelector(`[data-view="${CSS.escape(view)}"]`);
  if (!over) return { answer: Promise.resolve(undefined), dismiss: () => undefined };
  let settle = (_answer?: PageAnswer): void => undefined;
  const settled = new Promise<PageAnswer | undefined>((resolve) => (settle = resolve));

  const leaving = type === 'beforeunload';
  const field = draw('input', { class: 'field', 'aria-labelledby': 'message', spellcheck: 'false' });
  field.value = text;
  const accept = () => settle({ accept: true, ...(type === 'prompt' ? { text: field.value } : {}) });
  const refuse = () => settle({ accept: type === 'alert' });
  const ok = drawButton(leaving ? 'Leave' : 'OK', 'primary', accept);
  const buttons = [type !== 'alert' && drawButton(leaving ? 'Stay' : 'Cancel', '', refuse), ok];
  const box = draw(
    'div',
    { class: 'dialog', role: 'alertdialog', 'aria-describedby': 'message' },
    draw('small', {}, site),
    draw('p', { id: 'message' }, leaving ? 'Leave this page? What you changed there may be lost.' : message),
    type === 'prompt' && field,
    draw('div', { class: 'actions' }, ...buttons),
  );
  // Whoever writes elsewhere goes on writing.
  const wanted = document.activeElement === over;
  const remove = drawAside(over, draw('div', { class: 'drawn-dialog page-dialog' }, box), (event) => {
    if (event.key !== 'Escape' && !(event.key === 'Enter' && field.matches(':focus'))) return;
    event.preventDefault();
    if (event.key === 'Enter') accept();
    else refuse();
  });
  if (wanted) (type === 'prompt' ? field : ok).focus();
  // What is typed takes the place of the proposal.
  field.select();
  const close = () => {
    // Whoever was in the dialog goes on in the page.
    if (over !== document.activeElement && over.contains(document.activeElement)) {
      over.shadowRoot?.querySelector('textarea')?.focus({ preventScroll: true });
    }
    remove();
  };
  return { answer: settled.finally(close), dismiss: () => settle() };
}
