import { isFocusFree } from '@varnok/shell/lib/is-focus-free';

type Field = HTMLInputElement | HTMLTextAreaElement;

/** Where somebody was writing when Create was left. Fields name themselves in `data-field`. */
let left: { name: string; start: number; end: number } | undefined;

/** Notes, for when Create is left, in which field one writes. */
export function followFields(workspace: HTMLElement): () => void {
  let field: Field | undefined;
  /** By Tab one comes past other fields on the way to whatever leads out of Create. */
  let isPassing = false;
  const note = ({ target }: Event) => {
    if (!isPassing) field = isField(target) ? target : undefined;
  };
  const press = (event: KeyboardEvent) => {
    if (event.key !== 'Shift') isPassing = event.key === 'Tab';
    note(event);
  };
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  workspace.addEventListener('keydown', press, options);
  workspace.addEventListener('pointerdown', () => (isPassing = false), options);
  workspace.addEventListener('focusin', note, options);
  return () => {
    listening.abort();
    left = undefined;
    // It may only stand for its bubble, of which a ring was closed.
    if (!field || field.dataset.resting !== undefined) return;
    // Another session may have been opened since; one that was renamed has its name in a new field.
    if (!workspace.querySelector(`[data-field="${nameOf(field)}"]`)) return;
    left = { name: nameOf(field), start: field.selectionStart ?? 0, end: field.selectionEnd ?? 0 };
  };
}

const nameOf = ({ dataset }: HTMLElement) => dataset.field ?? '';
const isField = (target: EventTarget | null): target is Field => target instanceof HTMLElement && nameOf(target) !== '';

/** For a field that has just come: whoever wrote there when Create was left goes on, unless they are elsewhere by now. */
export function goOnWriting(field: Field | null): void {
  if (!field || !left || nameOf(field) !== left.name) return;
  const { start, end } = left;
  left = undefined;
  if (!isFocusFree()) return;
  field.setSelectionRange(start, end);
  field.focus({ preventScroll: true });
}
