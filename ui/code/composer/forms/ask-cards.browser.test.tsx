import '@varnok/shell/testing/set-up';
import { bridge } from '@varnok/shell/testing/stub-bridge';
import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { ConnectionProposalCard } from './connection-card';
import { QuestionForm } from './question-form';

const call = vi.fn(bridge.code.call);
/** Until a card may be answered: what comes sooner was meant for something else. */
const settled = async () => {
  await new Promise(requestAnimationFrame);
  await new Promise((resolve) => setTimeout(resolve, 450));
};
let root: Root;

beforeEach(() => {
  call.mockReset();
  bridge.code.call = call;
  const place = document.createElement('div');
  document.body.append(place);
  root = createRoot(place);
});
afterEach(() => {
  root.unmount();
  document.body.replaceChildren();
});

test('a question is answered by keys alone, and a failure leaves the answers', async () => {
  const fields = [
    { key: 'name', type: 'text', title: 'Name', required: true },
    { key: 'kind', type: 'text', options: ['Small', 'Large'].map((label) => ({ label, value: label.toLowerCase() })) },
    { key: 'why', type: 'text', when: [{ key: 'kind', value: 'large', op: 'eq' }] },
  ];
  call.mockRejectedValueOnce(new Error("Error invoking remote method 'code:call': Error: Not now."));
  root.render(<QuestionForm folder="/work" session="ses" form={{ id: 'f1', title: 'New table', fields }} />);
  await expect.element(page.getByRole('textbox', { name: 'Name' })).toHaveFocus();
  await settled();
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('Answer “Name”.');
  await userEvent.keyboard('orders');
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
  await userEvent.keyboard('{Tab} {ArrowDown}{Tab}growth{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('Not now.');
  await userEvent.keyboard('{Enter}');
  const answer = { name: 'orders', kind: 'large', why: 'growth' };
  await expect.poll(() => call.mock.calls.length).toBe(2);
  expect(call).toHaveBeenLastCalledWith('session.replyForm', {
    directory: '/work',
    id: 'f1',
    session: 'ses',
    answer,
    child: undefined,
  });
  await expect.element(page.getByRole('button', { name: 'Skip' })).toBeDisabled();
});

test('Enter leads from answer to answer and sends behind the last, with Ctrl at once', async () => {
  const fields = [
    { key: 'who', type: 'text' },
    { key: 'days', type: 'number', default: 3 },
    { key: 'when', type: 'choice', options: ['Spring', 'Autumn'].map((label) => ({ label, value: label })) },
    { key: 'wish', type: 'text' },
  ];
  root.render(<QuestionForm folder="/work" session="ses" form={{ id: 'f1', title: 'Trip', fields }} />);
  await expect.element(page.getByRole('textbox', { name: 'who' })).toHaveFocus();
  await settled();
  call.mockRejectedValueOnce(new Error('Not now.'));
  await userEvent.keyboard('Mia{Control>}{Enter}{/Control}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('Not now.');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('radio', { name: 'Spring' })).toHaveFocus();
  await userEvent.keyboard(' {Enter}');
  await expect.element(page.getByRole('textbox', { name: 'wish' })).toHaveFocus();
  expect(call).toHaveBeenCalledOnce();
  await userEvent.keyboard('{Enter}');
  expect(call.mock.lastCall?.[1]).toMatchObject({ answer: { who: 'Mia', days: 3, when: 'Spring' } });
});

test('what was entered and not sent is there when the agent asks anew, and gone once it is answered', async () => {
  const form = (id: string, title: string) => ({ id, title, fields: [{ key: title, type: 'text', title }] });
  const ask = (asked: ReturnType<typeof form>, child?: string) =>
    root.render(<QuestionForm key={asked.id} folder="/work" session="ses" form={asked} child={child} />);
  const field = (title: string) => page.getByRole('textbox', { name: title });
  ask(form('f1', 'Name'));
  await userEvent.fill(field('Name'), 'orders');
  // After a restart.
  sessionStorage.clear();
  ask(form('f2', 'Size'), 'sub');
  await expect.element(field('Size')).toHaveValue('');
  ask(form('f3', 'Name of the table'));
  await expect.element(field('Name of the table')).toHaveValue('orders');
  await settled();
  await userEvent.click(page.getByRole('button', { name: 'Answer' }));
  await userEvent.fill(field('Name of the table'), 'too late');
  ask(form('f4', 'Colour'));
  await expect.element(field('Colour')).toHaveValue('');
});

test('a question takes the keyboard from the composer alone', async () => {
  const options = ['Yes', 'No'].map((label) => ({ label, value: label }));
  const form = { id: 'f1', title: 'Sure?', fields: [{ key: 'sure', type: 'choice', options }] };
  const message = document.createElement('input');
  document.body.append(message);
  message.focus();
  root.render(<QuestionForm folder="/work" session="ses" child="sub" form={form} />);
  await expect.element(page.getByRole('radio', { name: 'Yes' })).toBeInTheDocument();
  expect(document.activeElement).toBe(message);

  message.remove();
  root.render(<QuestionForm key="own" folder="/work" session="ses" form={form} />);
  await expect.element(page.getByRole('radio', { name: 'Yes' })).toHaveFocus();
});

test('a proposed connection says what it does before it is added', async () => {
  const connection = { name: 'Docs', type: 'local', target: 'npx docs', variables: [{ name: 'KEY', set: false }] };
  flushSync(() =>
    root.render(
      <ConnectionProposalCard folder="/work" session="ses" id="varnok-connection:1" connection={connection} />,
    ),
  );
  const add = page.getByRole('button', { name: 'Add connection' });
  add.element().dispatchEvent(new MouseEvent('click', { bubbles: true }));
  const card = page.getByRole('alertdialog', { name: 'Add connection Docs' });
  await expect.element(card).toHaveTextContent(/Command.*npx docs.*Environment variable.*KEY is not set/);
  await expect
    .element(card)
    .toHaveTextContent(/Runs a program on this computer\. It is added turned off: set the missing variables,/);
  expect(call).not.toHaveBeenCalled();
  await settled();
  await userEvent.click(add);
  expect(call).toHaveBeenCalledWith('session.replyForm', {
    directory: '/work',
    session: 'ses',
    id: 'varnok-connection:1',
    answer: { decision: 'add' },
  });
});
