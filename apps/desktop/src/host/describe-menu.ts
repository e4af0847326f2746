import type { ContextMenu } from './application-host';

/** What a context menu at this place is about. */
export function describeMenu(event: MouseEvent): ContextMenu {
  const path = event.composedPath().filter((node) => node instanceof Element);
  const [target] = path;
  const field = path.find((node) => node instanceof HTMLInputElement || node instanceof HTMLTextAreaElement);
  const editable = field
    ? !field.readOnly && !field.disabled
    : target instanceof HTMLElement && target.isContentEditable;
  const selection = field
    ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
    : String(window.getSelection() ?? '');
  const hidden = field instanceof HTMLInputElement && field.type === 'password';
  const marked = selection !== '' && !hidden;
  return {
    x: event.clientX,
    y: event.clientY,
    editable,
    selection: hidden ? '' : selection,
    link: path.find((node) => node instanceof HTMLAnchorElement)?.href ?? '',
    image: target instanceof HTMLImageElement ? target.currentSrc : '',
    // Chromium tells nobody what its spelling checker thinks.
    misspelled: '',
    suggestions: [],
    can: { cut: editable && marked, copy: marked, paste: editable, selectAll: true },
  };
}
