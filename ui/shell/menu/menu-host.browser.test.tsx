import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { show } from '../testing/show';
import { bridge, raise } from '../testing/stub-bridge';
import { EditMenuListener } from './edit-menu';
import { MenuHost } from './menu-host';
import { closeMenu, contextMenuHandler, keepNativeMenu, openMenu, toggleAnchoredMenu, useMenuOpen } from './menu-store';

const ran = vi.fn();
const row = (label: string, more = {}) => ({ label, run: () => ran(label), ...more });
const menu = page.getByRole('menu');
const spoken = () => document.querySelector('[aria-live]')?.textContent;
const active = () => document.querySelector('[role=menuitem][data-active]')?.textContent ?? null;

function Page() {
  const pressed = useMenuOpen('more');
  return (
    <>
      <button
        type="button"
        data-menu-owner="more"
        aria-pressed={pressed}
        onClick={(event) => toggleAnchoredMenu(event.currentTarget, 'more', { items: [row('Rename')] })}
      >
        More
      </button>
      <div
        className="varnok-theme"
        onContextMenu={contextMenuHandler((event) => (keepNativeMenu(event) ? null : { items: [row('Open')] }))}
      >
        <p>Folder</p>
        <input aria-label="Name" defaultValue="draft" />
      </div>
      <MenuHost />
      <EditMenuListener desktop={bridge} />
    </>
  );
}

beforeEach(async () => {
  ran.mockClear();
  await show(<Page />);
});
afterEach(closeMenu);

test('keys walk the enabled rows and run one, while the text field keeps the focus', async () => {
  const field = page.getByLabelText('Name');
  await field.click();
  openMenu({
    place: { x: 50, y: 50 },
    items: [
      'separator',
      row('Cut', { disabled: true }),
      row('Copy'),
      'separator',
      'separator',
      row('Paste'),
      'separator',
    ],
  });
  await expect.element(menu).toBeVisible();
  expect(document.querySelectorAll('[role=menu] hr')).toHaveLength(1);
  await page.getByRole('menuitem', { name: 'Cut' }).click({ force: true });
  await expect.element(field).toHaveFocus();
  expect(document.documentElement.dataset.menuRect).toMatch(/^50,50,\d+,\d+$/);
  const seen = [];
  const heard = [];
  for (const key of ['ArrowUp', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'Home', 'End']) {
    await userEvent.keyboard(`{${key}}`);
    seen.push(active());
    heard.push(spoken());
  }
  expect(seen).toEqual(['Paste', 'Copy', 'Paste', 'Copy', 'Copy', 'Paste']);
  expect(heard).toEqual(seen);
  await userEvent.keyboard('{Enter}');
  expect(ran).toHaveBeenCalledWith('Paste');
  expect(menu.query()).toBeNull();
  expect(document.documentElement.dataset.menuRect).toBeUndefined();
  await expect.element(field).toHaveFocus();
  await expect.element(field).toHaveValue('draft');
});

test('Enter with no row marked closes the menu, and means nothing to the field behind it', async () => {
  const pressed = vi.fn();
  const field = page.getByLabelText('Name');
  await field.click();
  field.element().addEventListener('keydown', pressed);
  // Away from the pointer, which would mark a row.
  openMenu({ place: { x: 300, y: 200 }, items: [row('Copy')] });
  await expect.element(menu).toBeVisible();
  await userEvent.keyboard('{Enter}');
  expect(menu.query()).toBeNull();
  expect(pressed).not.toHaveBeenCalled();
  expect(ran).not.toHaveBeenCalled();
});

test('a destructive row asks first, and the keys can answer', async () => {
  const confirm = { title: 'Delete this session?', detail: 'It cannot be undone.', action: 'Delete now', danger: true };
  const ask = async () => {
    openMenu({ place: { x: 50, y: 50 }, items: [row('Delete', { confirm })] });
    await userEvent.keyboard('{ArrowDown}{Enter}');
    await expect.element(page.getByRole('alertdialog', { name: confirm.title })).toBeVisible();
  };
  await ask();
  expect(spoken()).toBe('Delete this session? It cannot be undone. Cancel');
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('menuitem', { name: 'Delete' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  expect(menu.query()).toBeNull();

  await ask();
  await userEvent.keyboard('{Enter}');
  expect(ran).not.toHaveBeenCalled();
  await userEvent.keyboard('{Escape}');

  await ask();
  await userEvent.keyboard('{ArrowRight}');
  expect(spoken()).toBe('Delete this session? It cannot be undone. Delete now');
  await userEvent.keyboard('{Enter}');
  expect(ran).toHaveBeenCalledWith('Delete');
});

test('a button opens and closes its own menu; a press elsewhere closes it too', async () => {
  const more = page.getByRole('button', { name: 'More' });
  await more.click();
  await expect.element(more).toHaveAttribute('aria-pressed', 'true');
  await more.click();
  expect(menu.query()).toBeNull();
  await more.click();
  await expect.element(menu).toBeVisible();
  await page.getByText('Folder').click();
  expect(menu.query()).toBeNull();
});

test('a context menu opens inside its themed area; text fields keep the edit menu', async () => {
  await page.getByText('Folder').click({ button: 'right' });
  await expect.element(page.getByRole('menuitem', { name: 'Open' })).toBeVisible();
  expect(document.querySelector('.varnok-theme > [role=menu]')).not.toBeNull();
  closeMenu();
  await page.getByLabelText('Name').click({ button: 'right' });
  expect(menu.query()).toBeNull();
});

test('the edit menu offers spelling and sends each action back to the shell', async () => {
  const run = vi.fn(async () => undefined);
  bridge.textMenu.run = run;
  const can = { cut: false, copy: false, paste: true, selectAll: true };
  const request = { x: 40, y: 40, editable: true, selection: '', link: '', image: '', misspelled: 'teh', can };
  raise(bridge.textMenu.onOpen, { ...request, suggestions: [] });
  await expect.element(menu).toBeVisible();
  const rows = [...document.querySelectorAll<HTMLButtonElement>('[role=menuitem]')];
  expect(rows.map((item) => (item.disabled ? `(${item.textContent})` : item.textContent))).toEqual([
    '(No suggestions)',
    'Add to dictionary',
    '(CutCtrl+X)',
    '(CopyCtrl+C)',
    'PasteCtrl+V',
    'Select allCtrl+A',
  ]);
  await page.getByRole('menuitem', { name: 'Add to dictionary' }).click();
  expect(run).toHaveBeenCalledWith('learn', 'teh');
});
