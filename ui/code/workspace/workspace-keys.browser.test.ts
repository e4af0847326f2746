import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { handleWorkspaceKeys } from './workspace-keys';

const keys = { closeChat: vi.fn(), toggleSidebar: vi.fn(), navigate: vi.fn() };
const press = (event: KeyboardEvent) => handleWorkspaceKeys(event, keys);
window.addEventListener('keydown', press);
afterEach(() => {
  document.body.innerHTML = '';
  vi.clearAllMocks();
});

test('whoever writes on a canvas goes on there by the keys that lead elsewhere', async () => {
  document.body.innerHTML = '<section tabindex="0"></section>';
  const [stage] = document.body.children;
  const text = document.createElement('p');
  text.contentEditable = 'plaintext-only';
  stage?.attachShadow({ mode: 'open' }).append(text);
  text.focus();
  await userEvent.keyboard('{Alt>}{ArrowLeft}{/Alt}{Control>}b{/Control}');
  expect(keys.navigate).not.toHaveBeenCalled();
  expect(keys.toggleSidebar).not.toHaveBeenCalled();
  if (stage instanceof HTMLElement) stage.focus();
  await userEvent.keyboard('{Alt>}{ArrowLeft}{/Alt}{Control>}b{/Control}');
  expect(keys.navigate).toHaveBeenCalledWith(-1);
  expect(keys.toggleSidebar).toHaveBeenCalledOnce();
});
