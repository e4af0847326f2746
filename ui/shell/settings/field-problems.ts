import './field-problems.css';

type Field = HTMLInputElement | HTMLTextAreaElement;

/** Says in the product's look what keeps a form from being sent, in place of the browser's own bubble. */
export function showFieldProblems(): () => void {
  let close = () => {};
  const show = (event: Event) => {
    const field = event.target;
    if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return;
    event.preventDefault();
    // Each wrong field has its event; the first one is mended first.
    if (field !== field.form?.querySelector(':is(input, textarea):invalid')) return;
    close();
    close = pointOut(field);
  };
  window.addEventListener('invalid', show, true);
  return () => {
    close();
    window.removeEventListener('invalid', show, true);
  };
}

/** Until the user mends the field or leaves it. */
function pointOut(field: Field): () => void {
  const note = document.createElement('div');
  note.className = 'tooltip field-problem';
  note.role = 'alert';
  note.popover = 'manual';
  // What stands outside a modal dialog isn't read out.
  (field.closest('dialog') ?? document.body).append(note);
  field.focus();
  field.setAttribute('aria-invalid', 'true');
  note.showPopover();
  note.textContent = problemOf(field);

  const end = new AbortController();
  const { signal } = end;
  const close = () => {
    end.abort();
    note.remove();
    field.removeAttribute('aria-invalid');
  };
  field.addEventListener('input', close, { signal });
  field.addEventListener('blur', close, { signal });
  return close;
}

function problemOf({ validity, type, minLength, dataset, validationMessage }: Field): string {
  if (validity.valueMissing) return 'Fill in this field.';
  if (validity.typeMismatch && type === 'email') return 'Enter an email address.';
  if (validity.tooShort) return `Use at least ${minLength} characters.`;
  return (validity.patternMismatch && dataset.format) || validationMessage;
}
