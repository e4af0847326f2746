import { draw, drawAside, drawButton } from './drawn-dialog';

/** What a web page asks or says, or a browser about it. */
export interface PageQuestion {
  type: 'alert' | 'confirm' | 'prompt' | 'beforeunload' | 'resend' | 'login';
  /** Whose words these are. */
  site: string;
  message: string;
  /** What a prompt begins with. */
  text: string;
}
export interface PageAnswer {
  accept: boolean;
  /** What stands in its fields. */
  texts: string[];
}

/** What a browser asks in words of its own, with its answers. */
const OWN: Partial<Record<PageQuestion['type'], { message: string; buttons: readonly [string, string] }>> = {
  beforeunload: {
    message: 'Leave this page? What you changed there may be lost.',
    buttons: ['Stay', 'Leave'],
  },
  resend: {
    message: 'Send the form again? What it did, such as an order, may be done twice.',
    buttons: ['Cancel', 'Send again'],
  },
  login: {
    message: 'This page asks for a name and a password.',
    buttons: ['Cancel', 'Sign in'],
  },
};

export interface PageDialog {
  answer: Promise<PageAnswer | undefined>;
  /** It goes with the tab's place in the interface. */
  readonly drawn: boolean;
  dismiss(): void;
}

/** A page's own dialog. It covers that page and nothing else, and can be closed from outside. */
export function drawPageDialog(view: string, { type, site, message, text }: PageQuestion): PageDialog {
  const over = document.querySelector<HTMLElement>(`[data-view="${CSS.escape(view)}"]`);
  if (!over) return { answer: Promise.resolve(undefined), drawn: false, dismiss: () => undefined };
  let settle = (_answer?: PageAnswer): void => undefined;
  const settled = new Promise<PageAnswer | undefined>((resolve) => (settle = resolve));

  const own = OWN[type];
  const [no, yes] = own?.buttons ?? ['Cancel', 'OK'];
  const fields = fieldsOf(type, text);
  const accept = () => settle({ accept: true, texts: fields.map(({ value }) => value) });
  const refuse = () => settle({ accept: type === 'alert', texts: [] });
  const ok = drawButton(yes, 'primary', accept);
  const buttons = [type !== 'alert' && drawButton(no, '', refuse), ok];
  const box = draw(
    'div',
    { class: 'dialog', role: 'alertdialog', 'aria-describedby': 'message' },
    draw('small', {}, site),
    draw('p', { id: 'message' }, own?.message ?? message),
    ...fields,
    draw('div', { class: 'actions' }, ...buttons),
  );
  const remove = drawAside(over, draw('div', { class: 'drawn-dialog page-dialog' }, box), (event) => {
    if (event.key !== 'Escape' && !(event.key === 'Enter' && fields.some((field) => field.matches(':focus')))) return;
    event.preventDefault();
    if (event.key === 'Enter') accept();
    else refuse();
  });
  const goIn = () => (fields[0] ?? ok).focus();
  // Whoever writes elsewhere goes on writing.
  if (document.activeElement === over) goIn();
  // Whoever comes to the page later would write below the dialog.
  const entered = ({ target, relatedTarget }: FocusEvent) => {
    if (target === over && !(relatedTarget instanceof Node && over.contains(relatedTarget))) goIn();
  };
  over.addEventListener('focusin', entered);
  // What is typed takes the place of the proposal.
  fields[0]?.select();
  const close = () => {
    over.removeEventListener('focusin', entered);
    // Whoever was in the dialog goes on in the page.
    if (over !== document.activeElement && over.contains(document.activeElement)) {
      over.shadowRoot?.querySelector('textarea')?.focus({ preventScroll: true });
    }
    remove();
  };
  return {
    answer: settled.finally(close),
    get drawn() {
      return box.isConnected;
    },
    dismiss: () => settle(),
  };
}

function fieldsOf(type: PageQuestion['type'], text: string): HTMLInputElement[] {
  const field = (attributes: Record<string, string>) =>
    draw('input', { class: 'field', spellcheck: 'false', ...attributes });
  if (type === 'prompt') return [field({ 'aria-labelledby': 'message', value: text })];
  if (type !== 'login') return [];
  return [
    field({ 'aria-label': 'Name', placeholder: 'Name' }),
    field({ 'aria-label': 'Password', placeholder: 'Password', type: 'password' }),
  ];
}
