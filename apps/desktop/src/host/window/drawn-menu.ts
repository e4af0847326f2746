import { draw, drawDialog } from './drawn-dialog';

/** One entry of a popup menu; its place in the list is the answer. */
export type DrawnItem = { label: string; enabled: boolean } | 'separator';

/** Between the menu and the edge of the window. */
const MARGIN = 8;

/** A menu at a point of the window; answers the place of the chosen entry, or nothing. */
export function drawMenu(items: readonly DrawnItem[], x: number, y: number): Promise<number | undefined> {
  return new Promise((resolve) => {
    const choose = (index: number | undefined) => {
      dialog.close();
      resolve(index);
    };
    const dialog = drawDialog('drawn-menu', () => choose(undefined), keys, 'menu');
    const rows = items.map((item, index) => {
      if (item === 'separator') return draw('hr', {});
      const row = draw('button', { type: 'button', class: 'row', role: 'menuitem' }, item.label);
      row.disabled = !item.enabled;
      row.addEventListener('click', (event) => event.isTrusted && choose(index));
      return row;
    });
    const usable = rows.filter((row) => row instanceof HTMLButtonElement && !row.disabled) as HTMLButtonElement[];
    function keys(event: KeyboardEvent): void {
      const at = usable.findIndex((row) => row.matches(':focus'));
      const next = {
        ArrowDown: (at + 1) % usable.length,
        ArrowUp: (Math.max(at, 0) - 1 + usable.length) % usable.length,
        Home: 0,
        End: usable.length - 1,
      }[event.key];
      if (event.key === 'Tab') choose(undefined);
      if (next === undefined && event.key !== 'Tab') return;
      event.preventDefault();
      usable[next ?? -1]?.focus();
    }
    const { element } = dialog;
    element.setAttribute('role', 'menu');
    element.append(...rows);
    // The press is for the menu alone; what lies under it does not get it.
    element.addEventListener('mousedown', (event) => event.target === element && choose(undefined));
    element.addEventListener('contextmenu', (event) => event.preventDefault());
    const { width, height } = element.getBoundingClientRect();
    element.style.left = `${Math.max(MARGIN, Math.min(x, innerWidth - width - MARGIN))}px`;
    element.style.top = `${Math.max(MARGIN, y + height + MARGIN > innerHeight ? y - height : y)}px`;
    // Arrow keys begin at the first entry, but none is marked before.
    element.tabIndex = -1;
    element.focus();
  });
}
