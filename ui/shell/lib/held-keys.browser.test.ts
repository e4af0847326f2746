import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { keepHeldEnter } from './held-keys';

test('Enter that is held acts on nothing that gets the keyboard meanwhile', async () => {
  keepHeldEnter();
  document.body.innerHTML = '<button>Open</button><textarea></textarea>';
  const [button, field] = document.querySelectorAll<HTMLElement>('button, textarea');
  const pressed = vi.fn(() => field?.focus());
  button?.addEventListener('click', pressed);
  button?.focus();
  await userEvent.keyboard('{Enter>3/}');
  expect(pressed).toHaveBeenCalledOnce();
  expect(field).toHaveProperty('value', '');
  await userEvent.keyboard('{Enter>3/}');
  expect(field).toHaveProperty('value', '\n\n\n');
});
