/*
 * Draws one sent message with a skill token on a real page, moves the document's selection about,
 * and checks what a copy yields and when the token carries its mark. The synthetic copy event
 * reaches copyWithBlocks through React, and the same clipboard object is then read back.
 */
import '@varnok/shell/testing/set-up';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { readComposerClipboard } from '../../message/clipboard';
import { segmentsToValue, type TokenBlock } from '../../message/composer-value';
import { copyWithBlocks, trackTokenSelection } from './rendered-tokens';
import { BlockTokenView } from './token-view';

const skill: TokenBlock = { kind: 'skill', skill: { id: 't', name: 'testing' } };

test('a sent message is copied with its tokens, and a selected token looks selected', async () => {
  const place = document.createElement('div');
  document.body.append(place);
  const stop = trackTokenSelection(document);
  createRoot(place).render(
    <p onCopy={copyWithBlocks}>
      Run <BlockTokenView block={skill} />
      <br />
      now
    </p>,
  );
  await expect.element(page.getByText('testing')).toBeVisible();
  const text = page.getByText('Run').element();
  const token = page.getByText('testing').element();

  // Handlers run before dispatchEvent returns, so the clipboard can be read at once. The event
  // must bubble, because React listens at the root container.
  const copied = () => {
    const clipboardData = new DataTransfer();
    text.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }));
    return readComposerClipboard(clipboardData);
  };
  const selection = document.getSelection();
  selection?.selectAllChildren(text);
  const whole = [{ kind: 'text', text: 'Run ' } as const, { kind: 'block', block: skill } as const];
  expect(copied()).toEqual(segmentsToValue([...whole, { kind: 'text', text: '\nnow' }]));
  await expect.poll(() => token.hasAttribute('data-selected')).toBe(true);

  // Ends after "tes" of "testing": a token covered in part loses its mark.
  selection?.setBaseAndExtent(text, 0, token.lastChild ?? token, 3);
  await expect.poll(() => token.hasAttribute('data-selected')).toBe(false);
  // Covers only "Ru", without a token, so copyWithBlocks leaves the clipboard untouched.
  selection?.setBaseAndExtent(text.firstChild ?? text, 0, text.firstChild ?? text, 2);
  expect(copied()).toBeUndefined();
  stop();
  place.remove();
});
