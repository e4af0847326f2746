import type { ControlOption, PageControl } from '../views/page-controls';

/**
 * Opens a list or picker like the page's own, which no picture of the page shows, at the
 * same place. Only what it opens is seen; `choose` gets what the user takes there.
 */
export function openLikeControl(
  layer: HTMLElement,
  control: PageControl,
  choose: (value: string | number) => void,
): void {
  const element = control.options ? likeList(control.options, control.selected) : likePicker(control);
  const { x, y, width, height } = control;
  Object.assign(element.style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` });
  layer.replaceChildren(element);
  element.addEventListener('input', () =>
    choose(element instanceof HTMLSelectElement ? element.selectedIndex : element.value),
  );
  element.addEventListener('blur', () => element.remove());
  element.focus({ preventScroll: true });
  try {
    element.showPicker();
  } catch {
    // Nobody has pressed anything: it was an agent, and those choose by other means.
    element.remove();
  }
}

function likeList(options: readonly ControlOption[], selected: number): HTMLSelectElement {
  const list = document.createElement('select');
  let group: HTMLOptGroupElement | undefined;
  for (const { label, disabled, group: name } of options) {
    const option = new Option(label);
    option.disabled = disabled;
    if (name !== (group?.label ?? '')) {
      group = name ? document.createElement('optgroup') : undefined;
      if (group) {
        group.label = name;
        list.append(group);
      }
    }
    (group ?? list).append(option);
  }
  list.selectedIndex = selected;
  return list;
}

function likePicker(control: Extract<PageControl, { options?: undefined }>): HTMLInputElement {
  const input = document.createElement('input');
  input.type = control.type;
  for (const name of ['min', 'max', 'step'] as const) if (control[name]) input[name] = control[name];
  input.value = control.value;
  return input;
}
