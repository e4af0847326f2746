import type { Session } from '../chromium/devtools-pipe';

/** Chromium gives the clipboard to focused pages only, and the user may be elsewhere already. */
export async function withFocus<T>(page: Session, act: () => Promise<T>): Promise<T> {
  await page.send('Emulation.setFocusEmulationEnabled', { enabled: true });
  try {
    return await act();
  } finally {
    await page.send('Emulation.setFocusEmulationEnabled', { enabled: false });
  }
}
