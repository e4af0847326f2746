/*
 * Runs the whole PluginsPage in a browser, with the host replaced by a table of answers for each
 * test. Most answers are closures over variables of the test, so a test changes what the host says
 * by assigning to them between two steps. The tests then look at what the user would see, at where
 * the keyboard focus is, and at the calls that reached the host.
 */
import type { AppRecord } from '@varnok/desktop/shared/code-records';
import { settled, show } from '@varnok/shell/testing/show';
import { bridge } from '@varnok/shell/testing/stub-bridge';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { PluginsPage } from './plugins-page';

/**
 * The names run from App 0 to App 39. 'App 3' is therefore also the start of 'App 30' and others,
 * which is why the lookups by that name ask for an exact match.
 */
const apps: AppRecord[] = [
  { id: 'tides', name: 'Tides', description: 'High and low water', status: 'available' },
  ...Array.from({ length: 40 }, (_, at): AppRecord => ({ id: `app${at}`, name: `App ${at}`, status: 'available' })),
];

const props = {
  folder: '/projects/orderdesk',
  projectSkills: true,
  startAppSession: async () => undefined,
  startSkillSession: async () => undefined,
  reconnects: false,
  onReconnectStarted: () => undefined,
};

/** Shows the page over a host that answers so. */
async function open(answers: Record<string, (params: never) => unknown>, more = {}) {
  // A method without an answer, or one that answers undefined, yields an empty list. Because the
  // function is async, an answer that throws reaches the page as a rejected promise.
  const call = vi.fn(async (method: string, params: never) => answers[method]?.(params) ?? []);
  bridge.code.call = call as never;
  // A new opening each time keeps the page from restoring what an earlier test left behind. The
  // extra props come last, so they can replace the defaults.
  await show(<PluginsPage {...props} opening={crypto.randomUUID()} {...more} />);
  return call;
}

test('an app is connected once its sign-in ends, and a refusal can be tried again', async () => {
  // Both the sign-in status and the catalogue read this variable, so they agree once it says
  // 'connected'.
  let status = 'connecting';
  const call = await open({
    'apps.catalog': () => apps.map((app) => (app.id === 'tides' && status === 'connected' ? { ...app, status } : app)),
    'apps.capabilities': () => ({ count: 2, canRead: true, canWrite: false, examples: [] }),
    'apps.connect': () => ({ id: 'one', url: 'https://tides.example/sign-in', expires: Date.now() + 60_000 }),
    'apps.status': () => status,
  });
  await page.getByRole('button', { name: 'Install' }).click();
  await expect.element(page.getByText('Waiting for Tides…')).toBeVisible();
  expect(call).toHaveBeenCalledWith('apps.open', {
    directory: '/projects/orderdesk',
    url: 'https://tides.example/sign-in',
  });
  // The focus is put on Cancel before the status changes, as that button goes away with the
  // waiting state.
  await settled(() => {
    page.getByRole('button', { name: 'Cancel' }).element().focus();
    status = 'cancelled';
  });
  // The page can learn of the new status only by asking the host again, hence the longer wait.
  await expect.element(page.getByText('Tides wasn’t connected'), { timeout: 5000 }).toBeVisible();
  // The button that had the keyboard is gone.
  await expect.element(page.getByRole('button', { name: 'Try again' })).toHaveFocus();
  // Set before the click, so that the second sign-in finds itself connected when it asks.
  await settled(() => {
    status = 'connected';
  });
  await page.getByRole('button', { name: 'Try again' }).click();
  await expect.element(page.getByRole('button', { name: 'Use in a new session' }), { timeout: 5000 }).toBeVisible();
});

test('back among the apps the keyboard is on the one that was opened', async () => {
  await open({ 'apps.catalog': () => apps });
  const app = page.getByRole('button', { name: 'App 3', exact: true });
  await app.click();
  await page.getByRole('button', { name: 'Apps', exact: true }).click();
  await expect.element(app).toHaveFocus();
});

test('a catalogue that is away for a moment stays on screen, and nothing in it can be used', async () => {
  let isAway = false;
  await open({
    'apps.catalog'() {
      if (isAway) throw new Error('Apps aren’t available right now. Try again later.');
      return apps;
    },
    'apps.disconnect': () => undefined,
    'apps.connect'() {
      // The catalogue fails only from here on. The first reading has succeeded by then, so there
      // is a list that can stay on screen.
      isAway = true;
      return { id: 'one', url: 'https://tides.example/', expires: 0 };
    },
    'apps.status': () => 'cancelled',
  });
  await page.getByRole('button', { name: 'Install' }).click();
  await expect.element(page.getByText('Apps aren’t available right now.').first(), { timeout: 5000 }).toBeVisible();
  await page.getByRole('button', { name: 'Apps', exact: true }).click();
  await expect.element(page.getByRole('button', { name: 'App 3', exact: true })).toBeDisabled();
});

test('who comes back finds the apps at once, before they are read again', async () => {
  await open({ 'apps.catalog': () => apps });
  // This reading never ends, so whatever the second page shows was known before it. The first page
  // is still in the document, which makes two buttons below, one from each.
  await open({ 'apps.catalog': () => new Promise(() => {}) });
  expect(page.getByRole('button', { name: 'App 3', exact: true }).elements()).toHaveLength(2);
});

test('what failed for one app is not said of another', async () => {
  // With every app connected, both Tides and App 3 can be managed, and the failing start replaces
  // the one in props.
  await open(
    { 'apps.catalog': () => apps.map((app) => ({ ...app, status: 'connected' })) },
    { startAppSession: async () => Promise.reject(new Error('The session could not be started.')) },
  );
  await page.getByRole('button', { name: 'Manage Tides' }).click();
  await page.getByRole('button', { name: 'Use in a new session' }).click();
  await expect.element(page.getByText('The session could not be started.')).toBeVisible();
  await page.getByRole('button', { name: 'Apps', exact: true }).click();
  await page.getByRole('button', { name: 'Manage App 3', exact: true }).click();
  // Waiting for the heading first makes sure that the absence checked next is that of App 3's own
  // view; query() itself doesn't wait.
  await expect.element(page.getByRole('heading', { name: 'App 3' })).toBeVisible();
  expect(page.getByText('The session could not be started.').query()).toBeNull();
});

test('changed instructions of a skill wait until they are saved or cancelled', async () => {
  const skill = { id: 'tides', name: 'Tides', path: '/s/tides', source: 'You', scope: 'personal', managed: true };
  // The host goes on answering the old text even after the edit. The new text seen below can
  // therefore only come from what the page keeps.
  const call = await open({ 'skills.list': () => [skill], 'skills.read': () => 'Look at the sea.' });
  const skillButton = page.getByRole('button', { name: 'Tides No description' });
  const field = page.getByRole('textbox', { name: 'SKILL.md' });
  await page.getByRole('tab', { name: 'Skills' }).click();
  await skillButton.click();
  await page.getByRole('button', { name: 'Edit' }).click();
  await field.fill('Look at the moon.');
  // Leaves the skill with the change neither saved nor cancelled.
  await page.getByRole('button', { name: 'Skills' }).click();
  await skillButton.click();
  await expect.element(field).toHaveValue('Look at the moon.');
  await page.getByRole('button', { name: 'Save' }).click();
  await expect.element(page.getByText('Look at the moon.')).toBeVisible();
  // The edit carries the text that was read along with the new one.
  expect(call).toHaveBeenCalledWith(
    'skills.edit',
    expect.objectContaining({ previous: 'Look at the sea.', next: 'Look at the moon.' }),
  );
  await page.getByRole('button', { name: 'Skills' }).click();
  await skillButton.click();
  // An Edit button instead of the text field shows that no draft is left after saving.
  await expect.element(page.getByRole('button', { name: 'Edit' })).toBeVisible();
});

test('a skill with warnings is installed only after a second word, for whom one chose', async () => {
  const hit = { source: 'acme/skills', skill: 'charts', name: 'Charts that read well', summary: 'Picks the chart' };
  // The list answer returns this same array, so a skill pushed by the install answer is in the
  // next reading. Its source differs from that of the hit in upper and lower case.
  const installed: object[] = [];
  const call = await open({
    'skills.list': () => installed,
    'skills.featured': () => [hit],
    'skills.details': () => ({
      ...hit,
      commit: 'abc',
      document: '# Charts',
      files: ['SKILL.md', 'a'],
      verdict: 'warn',
    }),
    'skills.install': () =>
      installed.push({
        id: 'charts',
        name: 'charts',
        path: '/p',
        source: 'Acme/Skills',
        scope: 'project',
        managed: true,
      }),
  });
  await page.getByRole('tab', { name: 'Skills' }).click();
  await page.getByRole('button', { name: 'Charts that read well' }).click();
  await page.getByRole('button', { name: 'Install' }).click();
  await page.getByRole('button', { name: 'For orderdesk' }).click();
  await expect.element(page.getByText('Some security reviews raised warnings.')).toBeVisible();
  // Checked once the warning is visible: choosing whom the skill is for has sent nothing yet.
  expect(call).not.toHaveBeenCalledWith('skills.install', expect.anything());
  await page.getByRole('button', { name: 'Install anyway' }).click();
  await expect.element(page.getByText('Installed for orderdesk')).toBeVisible();
  // The commit is the one from the details, and confirmed records the second word.
  expect(call).toHaveBeenCalledWith('skills.install', {
    directory: '/projects/orderdesk',
    source: 'acme/skills',
    skill: 'charts',
    commit: 'abc',
    scope: 'project',
    confirmed: true,
  });

  // Back on the tab the focus is where it left.
  await page.getByRole('button', { name: 'Skills' }).click();
  await expect.element(page.getByRole('switch', { name: 'Enable charts' })).toBeChecked();
});

test('a search outlasts a look elsewhere, until the page is opened anew', async () => {
  bridge.code.call = async () => [];
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const search = page.getByRole('searchbox');
  // Each round names the opening and the text expected before typing. The first 'one' starts empty
  // and is left with 'tides', the second 'one' finds 'tides' again, and 'two' starts empty.
  for (const [opening, found] of [
    ['one', ''],
    ['one', 'tides'],
    ['two', ''],
  ] as const) {
    await settled(() => root.render(<PluginsPage {...props} opening={opening} />));
    await expect.element(search).toHaveValue(found);
    await search.fill('tides');
    // Rendering null unmounts the page and drops its React state, so the text found in the next
    // round must have been kept outside the component.
    await settled(() => root.render(null));
  }
  await settled(() => root.unmount());
});
