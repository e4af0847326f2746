/*
 * Sends one form six times, each time with something wrong, and checks the message, the focus and
 * the invalid mark. A step mends just enough to let the next problem come up, so the steps depend
 * on their order.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { show } from '../testing/show';
import { showFieldProblems } from './field-problems';

test('a form that can’t be sent says why at its first wrong field, until that is mended', async () => {
  const stop = showFieldProblems();
  await show(
    <form>
      <input aria-label="Name" required pattern="[a-z]+" data-format="Lower-case letters" />
      <input aria-label="Email" type="email" required />
      <input aria-label="Password" minLength={8} required />
      <button type="submit">Send</button>
    </form>,
  );
  // Field, expected problem, text typed afterwards. '7' fills Name but breaks its pattern, so the
  // next send stops there again; 'short' has 5 of the 8 characters needed.
  const steps = [
    ['Name', 'Fill in this field.', '7'],
    ['Name', 'Lower-case letters', 'ada'],
    ['Email', 'Fill in this field.', 'ada'],
    ['Email', 'Enter an email address.', 'ada@example.com'],
    ['Password', 'Fill in this field.', 'short'],
    ['Password', 'Use at least 8 characters.', 'long enough'],
  ] as const;
  for (const [name, problem, text] of steps) {
    await page.getByRole('button', { name: 'Send' }).click();
    await expect.element(page.getByRole('alert')).toHaveTextContent(problem);
    const field = page.getByRole('textbox', { name });
    await expect.element(field).toHaveFocus();
    await expect.element(field).toHaveAttribute('aria-invalid', 'true');
    await userEvent.fill(field, text);
    // Typing clears the note and the mark even when the new text is still wrong, as with '7'; only
    // the next send judges it.
    expect(document.querySelector('[role=alert], [aria-invalid]')).toBeNull();
  }
  stop();
});
