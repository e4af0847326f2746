import type { Page } from 'playwright';

export interface MenuFigures {
  /** Frames from the right click on a text field, through the shell, to its menu on screen; the slowest of all. */
  editMenu: number;
  /** Frames from the press of the product's button to its menu on screen. */
  productMenu: number;
  /** Frames a tooltip needs once the pointer has rested for its 320 ms. */
  tooltip: number;
}

/** Opens menus and tooltips of a signed-in window again and again, each counted in frames by the page itself. */
export async function measureMenus(page: Page, times = 20): Promise<MenuFigures> {
  const count = (event: string, what: string, delay = 0) =>
    page.evaluate(
      ([name, selector, wait]) => {
        const frames = new Promise<number>((resolve) => {
          window.addEventListener(
            name,
            () => {
              let since = 0;
              const look = () => {
                // Present at the start of a frame: the frame before has drawn it.
                if (document.querySelector(selector)) return resolve(since);
                since += 1;
                requestAnimationFrame(look);
              };
              setTimeout(() => requestAnimationFrame(look), wait);
            },
            { capture: true, once: true },
          );
        });
        Object.assign(window, { framesUntil: frames });
      },
      [event, what, delay] as const,
    );
  const counted = () => page.evaluate(() => Reflect.get(window, 'framesUntil') as Promise<number>);
  const slowest = async (round: () => Promise<void>) => {
    const seen: number[] = [];
    for (let at = 0; at < times; at += 1) {
      await round();
      seen.push(await counted());
      await page.keyboard.press('Escape');
      await page.mouse.move(600, 400);
      await page.waitForTimeout(150);
    }
    return Math.max(...seen);
  };

  const product = page.locator('.side-controls [aria-haspopup=menu]');
  const sidebar = page.getByLabel(/^(Hide|Show) sidebar$/);
  const productMenu = await slowest(async () => {
    await count('click', '.side-controls [role=menu]');
    await product.click();
  });
  const tooltip = await slowest(async () => {
    await count('pointerover', '#varnok-tooltip:popover-open', 320);
    await sidebar.hover();
  });
  await page.getByRole('button', { name: / account$/ }).click();
  await page.getByRole('button', { name: 'Settings' }).click();
  const search = page.getByLabel('Search settings');
  const editMenu = await slowest(async () => {
    await count('contextmenu', '[role=menu][aria-label=Edit]');
    await search.click({ button: 'right' });
  });
  return { editMenu, productMenu, tooltip };
}
