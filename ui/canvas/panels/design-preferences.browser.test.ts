import type { CanvasPreferenceChange, CanvasPreferences } from '@varnok/canvas-core/interface';
import { shape } from '@varnok/canvas-core/testing/documents';
import { bridge, raise } from '@varnok/shell/testing/stub-bridge';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { stage } from '../testing/pointer';
import { showCanvas } from '../testing/show-canvas';

const field = page.getByRole('textbox', { name: 'Design preference' });
const save = page.getByRole('button', { name: 'Save preference' });
const scope = (name: string) => page.getByRole('button', { name, exact: true });

/** Keeps what is added and refuses what the test says. */
function preferences(saved: CanvasPreferences = { personal: [], project: [] }) {
  const shell = { saved, refusal: '', asked: [] as CanvasPreferenceChange[] };
  bridge.canvas.preferences = async () => {
    if (shell.refusal) throw new Error(shell.refusal);
    return shell.saved;
  };
  bridge.canvas.changePreference = async (_folder, change) => {
    shell.asked.push(change);
    if (shell.refusal) throw new Error(shell.refusal);
    const { scope: list, text = '', reference } = change;
    shell.saved = { ...shell.saved, [list]: [...shell.saved[list], { id: text, text, reference }] };
    return shell.saved;
  };
  return shell;
}

async function open() {
  await page.getByRole('button', { name: 'Design preferences', exact: true }).click();
}

test('a preference of the project is saved with the layer that shows it', async () => {
  const shell = preferences();
  await showCanvas([shape('total')]);
  await page.getByRole('treeitem', { name: 'total' }).click();
  await open();
  await field.fill('Always calm');
  await scope('This project').click();
  await expect.element(field).toHaveValue('');
  await field.fill('Sums are large');
  await page.getByRole('checkbox', { name: 'Link selected layer' }).click();
  shell.refusal = 'The reference changed. Inspect it again before saving.';
  await save.click();
  await expect.element(page.getByRole('alert')).toHaveTextContent(shell.refusal);
  await expect.element(field).toHaveValue('Sums are large');
  shell.refusal = '';
  await save.click();
  await expect.element(page.getByText('Linked selection')).toBeVisible();
  expect(shell.asked.at(-1)).toEqual({
    action: 'add',
    scope: 'project',
    text: 'Sums are large',
    reference: 'varnok://canvas/cvs_1/total?page_id=page_1&sent_revision=1',
  });
  await expect.element(page.getByRole('checkbox')).not.toBeChecked();
  await scope('Personal').click();
  await expect.element(field).toHaveValue('Always calm');
});

test('an entry is edited apart from what is being written, and news of others shows', async () => {
  const entry = { id: 'p1', text: 'Two decimals' };
  const shell = preferences({ personal: [entry], project: [], warning: 'Some entries are missing' });
  await showCanvas([shape('total')]);
  await open();
  await expect.element(page.getByText('Some entries are missing')).toBeVisible();
  await field.fill('Draft');
  await page.getByRole('button', { name: 'Edit' }).click();
  await expect.element(field).toHaveValue('Two decimals');
  await expect.element(scope('This project')).toBeDisabled();
  await page.getByRole('button', { name: 'Cancel' }).click();
  await expect.element(field).toHaveValue('Draft');
  shell.saved = { personal: [entry, { id: 'p2', text: 'No red' }], project: [] };
  raise(bridge.canvas.onPreferencesChanged, null);
  await expect.element(page.getByText('No red')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(field).not.toBeInTheDocument();
  expect(document.activeElement).toBe(stage());
  const button = page.getByRole('button', { name: 'Design preferences', exact: true });
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  await expect.element(button).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(field).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(button).toHaveFocus();
});

test('lists that could not be loaded are asked for again', async () => {
  const shell = preferences({ personal: [{ id: 'p1', text: 'Two decimals' }], project: [] });
  shell.refusal = 'The disk is gone';
  await showCanvas([shape('total')]);
  await open();
  await expect.element(page.getByRole('alert')).toHaveTextContent('The disk is gone');
  await expect.element(field).toBeDisabled();
  shell.refusal = '';
  await page.getByRole('button', { name: 'Try again' }).click();
  await expect.element(page.getByText('Two decimals')).toBeVisible();
  await expect.element(field).toBeEnabled();
});
