import type { BrowserPage } from '../chromium/browser-page';

/** A page that hangs does not keep its tab open, but on a busy machine every page takes its time. */
const ANSWER_MS = 3000;

/** Has the page close. False when it asks first, which `asks` tells, and its user stays. */
export async function leavePage({ session, closed }: BrowserPage, asks: () => void): Promise<boolean> {
  let stops: (() => void)[] = [];
  const left = await new Promise<boolean>((resolve) => {
    let isAsking = false;
    const timer = setTimeout(() => resolve(true), ANSWER_MS);
    stops = [
      () => clearTimeout(timer),
      closed.on(() => resolve(true)),
      session.on('Page.javascriptDialogOpening', ({ type }) => {
        if (type !== 'beforeunload') return;
        isAsking = true;
        clearTimeout(timer);
        asks();
      }),
      session.on('Page.javascriptDialogClosed', ({ result }) => isAsking && resolve(result)),
    ];
    session.send('Page.close').catch(() => undefined);
  });
  for (const stop of stops) stop();
  return left;
}
