import type { VarnokDesktop } from '@varnok/desktop/shared/bridge';
import type { ContextMenuRequest } from '@varnok/desktop/shared/desktop-records';
import { useEffect } from 'react';
import { type MenuItem, openMenu } from './menu-store';

/** Where the page was last right-clicked; the shell's request follows it. */
const gesture: { target: Element | null; x: number; y: number } = { target: null, x: 0, y: 0 };

/** Cut, copy and paste, spelling, links and pictures: the menu the shell asks for. Draws nothing. */
export function EditMenuListener({ desktop }: { desktop: VarnokDesktop }) {
  useEffect(() => {
    const note = ({ target, clientX, clientY }: MouseEvent) => {
      Object.assign(gesture, { target: target instanceof Element ? target : null, x: clientX, y: clientY });
    };
    window.addEventListener('contextmenu', note, true);
    const stop = desktop.textMenu.onOpen((request) =>
      openMenu({
        label: 'Edit',
        from: gesture.target,
        place: { x: gesture.x || request.x, y: gesture.y || request.y },
        items: editMenuItems(desktop, request),
      }),
    );
    return () => {
      window.removeEventListener('contextmenu', note, true);
      stop();
    };
  }, [desktop]);
  return null;
}

function editMenuItems(desktop: VarnokDesktop, request: ContextMenuRequest): (MenuItem | 'separator')[] {
  const { misspelled, suggestions, link, image, editable, selection, can } = request;
  const run = (action: string, value?: unknown) => () => desktop.textMenu.run(action, value);
  const items: (MenuItem | 'separator')[] = [];
  if (misspelled) {
    for (const word of suggestions) items.push({ label: word, run: run('replace', word) });
    if (suggestions.length === 0) items.push({ label: 'No suggestions', disabled: true, run: () => undefined });
    items.push({ label: 'Add to dictionary', run: run('learn', misspelled) }, 'separator');
  }
  if (link) {
    const anchor = gesture.target?.closest<HTMLElement>('a[href]');
    items.push(
      // The page's own handling of the link applies.
      { label: 'Open link', run: anchor ? () => anchor.click() : run('openLink', link) },
      { label: 'Copy link', run: () => navigator.clipboard.writeText(link).catch(() => undefined) },
      'separator',
    );
  }
  if (image) {
    items.push({ label: 'Copy image', run: run('copyImage', { x: request.x, y: request.y }) }, 'separator');
  }
  if (editable) {
    items.push(
      { label: 'Cut', shortcut: 'Ctrl+X', disabled: !can.cut, run: run('cut') },
      { label: 'Copy', shortcut: 'Ctrl+C', disabled: !can.copy, run: run('copy') },
      { label: 'Paste', shortcut: 'Ctrl+V', disabled: !can.paste, run: run('paste') },
      'separator',
      { label: 'Select all', shortcut: 'Ctrl+A', disabled: !can.selectAll, run: run('selectAll') },
    );
  } else if (selection.trim()) {
    items.push({ label: 'Copy', shortcut: 'Ctrl+C', run: run('copy') });
  }
  return items;
}
