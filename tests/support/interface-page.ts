import { setTimeout as wait } from 'node:timers/promises';
import type { CDPSession, Page } from 'playwright';
import { PATIENCE_MS } from './application';

/*
 * The application draws its own questions over the page, out of reach of the page's
 * scripts and of selectors. They are found as an assistive technology finds them.
 */

/** Waits for a question of the application and answers its words. */
export function questionText(page: Page): Promise<string> {
  return withSession(page, async (session) => {
    const question = (await readNodes(session)).find((node) => node.role === 'alertdialog');
    if (!question) return undefined;
    const { object } = await session.send('DOM.resolveNode', { backendNodeId: question.element });
    const { result } = await session.send('Runtime.callFunctionOn', {
      objectId: object.objectId,
      functionDeclaration: 'function () { return this.innerText; }',
      returnByValue: true,
    });
    return String(result.value);
  });
}

/** Waits until something of this role and name is there. */
export function appears(page: Page, role: string, name: string): Promise<void> {
  return withSession(page, async (session) => {
    const nodes = await readNodes(session);
    return nodes.some((node) => node.role === role && node.name === name) ? null : undefined;
  }).then(() => {});
}

/** Presses a button by its label, also inside the application's own dialogs. */
export function press(page: Page, label: string): Promise<void> {
  return withSession(page, async (session) => {
    const button = (await readNodes(session)).find((node) => node.role === 'button' && node.name === label);
    if (!button) return undefined;
    const { model } = await session.send('DOM.getBoxModel', { backendNodeId: button.element });
    const [left = 0, top = 0, , , right = 0, bottom = 0] = model.border;
    await page.mouse.click((left + right) / 2, (top + bottom) / 2);
    return null;
  }).then(() => {});
}

interface Node {
  role: string;
  name: string;
  element: number;
}

async function readNodes(session: CDPSession): Promise<Node[]> {
  const { nodes } = await session.send('Accessibility.getFullAXTree');
  return nodes.map(({ role, name, backendDOMNodeId }) => ({
    role: String(role?.value),
    name: String(name?.value),
    element: backendDOMNodeId ?? 0,
  }));
}

/** Tries until there is an answer; what is looked for may not be drawn yet, or be redrawn meanwhile. */
async function withSession<T>(page: Page, look: (session: CDPSession) => Promise<T | undefined>): Promise<T> {
  const session = await page.context().newCDPSession(page);
  const limit = Date.now() + PATIENCE_MS;
  let reason: unknown = 'nothing is there';
  try {
    while (Date.now() < limit) {
      const found = await look(session).catch((error: unknown) => {
        reason = error;
        return undefined;
      });
      if (found !== undefined) return found;
      await wait(50);
    }
  } finally {
    await session.detach().catch(() => {});
  }
  throw new Error(`Not found in the page: ${String(reason)}`);
}
