// Component tests run in a page that has the bridge and looks like the product.
import { vi } from 'vitest';
import './stub-bridge';
import '../tokens.css';
import '../base.css';
import '../kit/kit.css';

/** As patient as "expect.poll"; by itself it gives up after a second. */
const { waitFor } = vi;
vi.waitFor = (callback, options = { timeout: 20_000 }) => waitFor(callback, options);

// The clipboard belongs to all tests that run now: what another one copies isn't heard.
navigator.clipboard.addEventListener('clipboardchange', (event) => {
  if (event.isTrusted) event.stopImmediatePropagation();
});
