import { settled, show } from '@varnok/shell/testing/show';
import { bridge } from '@varnok/shell/testing/stub-bridge';
import { useState } from 'react';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { ToolStep } from '../../steps/tool-step';
import { BranchContext } from './branch-context';
import { Steps } from './step-rows';
import { SubagentActivity } from './subagent-activity';
import { SubagentBranch } from './subagent-branch';

const now = Date.now();
const step = { id: 'a', tool: 'subagent', child: 'c1', verb: 'Delegated', subject: 'Look', running: true } as ToolStep;
const read = { id: 'b', tool: 'read', shape: 'read', path: 'a.ts', verb: 'Read', subject: 'a.ts' } as ToolStep;
const summary = { id: 'c1', title: 'Find other forms', time: { created: now, busy: now, updated: now } };
const request = {
  type: 'user',
  id: 'm',
  text: 'You are a subagent spawned by another session.\nLook for more',
  time: {},
};
const make = { type: 'tool', id: 't', name: 'bash', state: { status: 'running', input: { command: 'make' } } };
const permission = { id: 'p1', action: 'bash', resources: ['make'], source: { type: 'tool', messageID: 'a', id: 't' } };
const messages = [{ type: 'assistant', id: 'a', content: [make], time: {} }, request];
const child = { status: 'ready', session: summary, messages, permissions: [permission] };

const call = vi.fn(async (method: string): Promise<unknown> => (method === 'session.childView' ? child : undefined));
beforeEach(async () => {
  call.mockClear();
  bridge.code.call = call;
  const branch = { directory: '/work', session: 's', children: [summary], avatars: new Map([['c1', 'owl' as const]]) };
  await show(
    <BranchContext value={branch}>
      <Steps steps={[read, step, { ...read, id: 'c' }]} Subagent={SubagentBranch} />
    </BranchContext>,
  );
});

test('a subagent opens into its own work, where its questions are answered', async () => {
  await expect.element(page.getByText('Find other formsRunning')).toBeVisible();
  expect(call).not.toHaveBeenCalled();
  await page.getByText('Find other forms').click();
  await expect.element(page.getByText('Look for more', { exact: true })).toBeVisible();
  await expect.element(page.getByRole('status').getByText('Waiting for approval')).toBeVisible();
  await expect.element(page.getByText('make')).toBeVisible();

  // Sooner, a click was meant for something else.
  await new Promise((resolve) => setTimeout(resolve, 400));
  await page.getByRole('button', { name: 'Allow once' }).click();
  const answer = { directory: '/work', session: 's', child: 'c1', id: 'p1', decision: 'once' };
  expect(call).toHaveBeenCalledWith('session.reply', answer);
  await page.getByRole('button', { name: 'Stop subagent' }).click();
  await expect.element(page.getByRole('button', { name: 'Stopping…' })).toBeDisabled();

  page.getByRole('region', { name: 'Permission request' }).element().focus();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByText('Look for more', { exact: true })).not.toBeVisible();
  expect(document.activeElement?.textContent).toContain('Find other forms');
});

test('a subagent that was stopped can be stopped again at its next task', async () => {
  let begin: (busy: number) => void = () => undefined;
  function Activity() {
    const [busy, setBusy] = useState(now);
    begin = setBusy;
    const time = { ...summary.time, busy };
    return <SubagentActivity directory="/work" session="s" child="c1" summary={{ ...summary, time }} />;
  }
  await show(<Activity />);
  await page.getByRole('button', { name: 'Stop subagent' }).click();
  await expect.element(page.getByRole('button', { name: 'Stopping subagent' })).toBeDisabled();
  await settled(() => begin(now + 1000));
  await expect.element(page.getByRole('button', { name: 'Stop subagent' })).toBeEnabled();
});

test('a failed look keeps the last transcript and can be repeated', async () => {
  await page.getByText('Find other forms').click();
  await expect.element(page.getByText('Look for more', { exact: true })).toBeVisible();
  call.mockRejectedValueOnce(new Error('The host is gone.'));
  await expect.element(page.getByText('The host is gone.')).toBeVisible();
  await expect.element(page.getByText('Look for more', { exact: true })).toBeVisible();
  await page.getByRole('button', { name: 'Retry' }).click();
  await expect.element(page.getByText('The host is gone.')).not.toBeInTheDocument();
});
