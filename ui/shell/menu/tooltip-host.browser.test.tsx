/*
 * Browser tests of the tooltip host, run with real pointer and key input. Most render the same set
 * of buttons, rest the pointer or move the focus, and poll for the one tooltip element, since it
 * shows and hides on timers and animation frames. The pointer tests depend on the host's delays of
 * 320 milliseconds to show and 100 to hide, so a test that expects nothing to change waits 400
 * before it looks.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { show } from '../testing/show';
import { TooltipHost } from './tooltip-host';

/**
 * The selector matches only an open popover, so this is null while the element is hidden, though
 * it stays in the page.
 */
const tip = () => document.querySelector<HTMLElement>('#varnok-tooltip:popover-open');
const none = () => null;
/** Longer than it takes a tooltip to show. */
const rest = () => new Promise((resolve) => setTimeout(resolve, 400));

/**
 * Each button stands for one case: a full tooltip with a chord and a description, a blank text, a
 * label that may be cut, and an anchor within a dialog.
 */
function render() {
  return show(
    <div style={{ padding: 80 }}>
      <TooltipHost titlebarArea={none} />
      <button
        type="button"
        data-tooltip="Undo"
        data-tooltip-shortcut="Mod+Z"
        data-tooltip-description=""
        aria-describedby="x"
      >
        Undo
      </button>
      <button type="button" data-tooltip=" ">
        Blank
      </button>
      <button type="button" data-tooltip="long-name.txt" data-tooltip-overflow="">
        <span data-tooltip-label="" style={{ display: 'block', width: 200, overflow: 'hidden' }}>
          long-name.txt
        </span>
      </button>
      <dialog>
        <button type="button" data-tooltip="Close the dialog">
          Close
        </button>
      </dialog>
    </div>,
  );
}

const button = (name: string) => page.getByRole('button', { name });

test('rests of the pointer show a tooltip, and leaving hides it again', async () => {
  await render();
  await button('Undo').hover();
  // Looked at without polling, while the show delay still runs.
  expect(tip()).toBeNull();
  await expect.poll(tip).not.toBeNull();
  // The text and the chord are two elements, hence no space between them. "Mod+Z" becomes "Ctrl +
  // Z" where the platform isn't a Mac.
  expect(tip()?.textContent).toBe('UndoCtrl + Z');
  expect(button('Undo').element().getAttribute('aria-describedby')).toBe('x varnok-tooltip');
  // The text of this button is only a space, so it hides the tooltip of Undo and shows none of its
  // own.
  await button('Blank').hover();
  await expect.poll(tip).toBeNull();
  expect(button('Undo').element().getAttribute('aria-describedby')).toBe('x');
});

test('tooltips stand above, in a bar that asks for it below', async () => {
  await show(
    <div style={{ padding: 80 }}>
      <TooltipHost titlebarArea={none} />
      <div data-tooltip-placement="bottom">
        <button type="button" data-tooltip="Larger">
          Zoom
        </button>
      </div>
      <button type="button" data-tooltip="Back">
        Undo
      </button>
    </div>,
  );
  const isBelow = async (name: string) => {
    await button(name).hover();
    await expect.poll(() => tip()?.textContent).toBeTruthy();
    const [shown, anchor] = [tip(), button(name).element()].map((element) => element?.getBoundingClientRect().top ?? 0);
    return (shown ?? 0) > (anchor ?? 0);
  };
  expect(await isBelow('Zoom')).toBe(true);
  // Starts the second measurement without a tooltip, so that the poll for text can only be met by
  // the new one.
  await userEvent.keyboard('{Escape}');
  await expect.poll(tip).toBeNull();
  expect(await isBelow('Undo')).toBe(false);
});

test('the pointer may rest on a tooltip, unless it is on its way to what lies below', async () => {
  const place = await render();
  // Goes from the button onto its tooltip, then waits beyond the hide delay to see whether it
  // stayed.
  const reach = async () => {
    await button('Undo').hover();
    await expect.poll(tip).not.toBeNull();
    await userEvent.hover(tip() ?? place, { force: true });
    await rest();
    return tip();
  };
  expect(await reach()).not.toBeNull();
  // A control under the tooltip makes the same move mean that the pointer wants what is covered.
  const covered = place.appendChild(document.createElement('button'));
  covered.style.cssText = 'position: absolute; inset: 0 0 auto; height: 80px';
  await button('Blank').hover();
  expect(await reach()).toBeNull();
});

test('keyboard focus shows it at once, Escape hides it, and an opened menu of the button too', async () => {
  await render();
  await userEvent.keyboard('{Tab}');
  await expect.poll(() => tip()?.textContent).toContain('Undo');
  await userEvent.keyboard('{Escape}');
  expect(tip()).toBeNull();
  await userEvent.keyboard('{Tab}{Shift>}{Tab}{/Shift}');
  await expect.poll(tip).not.toBeNull();
  // Changing the attribute fires no event the host listens for; it is noticed because the host
  // checks the anchor again in every frame.
  button('Undo').element().ariaExpanded = 'true';
  await expect.poll(tip).toBeNull();
});

test('a page that moves under a resting pointer leaves the tooltip of the keyboard alone', async () => {
  const place = await render();
  await button('Undo').hover();
  // Shifts the page by the width of the button while the pointer stays where it is.
  place.style.marginLeft = `${-button('Undo').element().clientWidth}px`;
  await userEvent.keyboard('{Tab}');
  await rest();
  expect(tip()?.textContent).toContain('Undo');
});

test('a pressed button shows its tooltip again only when the pointer comes back to it', async () => {
  await render();
  await button('Undo').click();
  // A move within the pressed button. The host still counts it as hovered, so no new delay starts.
  await button('Undo').hover({ position: { x: 4, y: 4 } });
  await rest();
  expect(tip()).toBeNull();
  await button('Blank').hover();
  await button('Undo').hover();
  await expect.poll(tip).not.toBeNull();
});

test('a cut label tells its whole text; a label that fits does not', async () => {
  await render();
  const label = page.getByText('long-name.txt');
  await userEvent.keyboard('{Tab}{Tab}{Tab}');
  await expect.element(button('long-name.txt')).toHaveFocus();
  expect(tip()).toBeNull();
  (label.element() as HTMLElement).style.width = '20px';
  // The width is compared when a tooltip is about to show, so the focus has to leave and come
  // back.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}{Tab}');
  await expect.poll(() => tip()?.textContent).toBe('long-name.txt');
});

test('the tooltip of a menu’s button makes room for the menu and comes back after it', async () => {
  await show(
    <>
      <TooltipHost titlebarArea={none} />
      <button type="button" data-tooltip="Ada" popoverTarget="account">
        Account
      </button>
      <div id="account" popover="auto">
        <button type="button">Settings</button>
      </div>
    </>,
  );
  await userEvent.keyboard('{Tab}');
  await expect.poll(tip).not.toBeNull();
  await userEvent.keyboard('{Enter}');
  await expect.poll(tip).toBeNull();
  await userEvent.keyboard('{Tab}');
  await expect.element(button('Settings')).toHaveFocus();
  // Closing the menu returns the focus to Account, which brings the tooltip back.
  await userEvent.keyboard('{Escape}');
  await expect.poll(() => tip()?.textContent).toBe('Ada');
});

test('a tooltip inside a modal dialog lies above the dialog', async () => {
  const place = await render();
  const dialog = place.querySelector('dialog');
  dialog?.showModal();
  await button('Close').hover();
  await expect.poll(() => dialog?.contains(tip())).toBe(true);
  dialog?.close();
});
