import { type CodeWorkspace, openCodeWorkspace } from '../tests/support/code-workspace';
import { startService, type TestService } from '../tests/support/service';
import { type MenuFigures, measureMenus } from './menus';
import { longDraft, measurePlainField, measureTyping } from './typing';

/** The whole application, for every measurement that needs it. */
let opened: Promise<{ service: TestService; workspace: CodeWorkspace }> | undefined;

function open(): Promise<{ service: TestService; workspace: CodeWorkspace }> {
  opened ??= (async () => {
    const service = await startService();
    const steps = [{ text: 'One more sentence that arrives word by word. '.repeat(4000), pace: 5 }];
    return { service, workspace: await openCodeWorkspace(service, [{ again: true, steps }]) };
  })();
  return opened;
}

/** To be called after the last measurement. */
export async function closeApplication(): Promise<void> {
  const running = await opened;
  opened = undefined;
  await running?.workspace.close();
  await running?.service.close();
}

export async function measureMenusOfChat(): Promise<MenuFigures> {
  const { page } = (await open()).workspace;
  await page.evaluate(() => history.pushState(null, '', '/chat'));
  await page.locator('.side-controls').waitFor();
  return await measureMenus(page);
}

/** Work for one key press, by that for one in an empty text field of the same page at the same time. */
interface ComposerFigures {
  /** In a draft of 20,000 characters with 50 tokens. */
  longDraft: number;
  /** While an answer streams above. */
  streaming: number;
}

export async function measureComposer(): Promise<ComposerFigures> {
  const { page, composer, say } = (await open()).workspace;
  await page.evaluate(() => history.pushState(null, '', '/code'));
  await composer.click();
  await page.keyboard.type('a');
  // The draft is stored under the name of its conversation.
  await page.evaluate((draft) => {
    const key = Object.keys(localStorage).find((name) => name.startsWith('varnok-code-draft:'));
    if (!key) throw new Error('No draft was stored');
    localStorage.setItem(key, JSON.stringify(draft));
  }, longDraft());
  await page.reload();
  await composer.click();
  await page.keyboard.press('Control+End');
  const inLongDraft = (await measureTyping(page)) / (await measurePlainField(page));

  await composer.click();
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Delete');
  await say('Tell me everything');
  await page.getByText('One more sentence').first().waitFor();
  await composer.click();
  const streaming = (await measureTyping(page)) / (await measurePlainField(page));
  return { longDraft: inLongDraft, streaming };
}
