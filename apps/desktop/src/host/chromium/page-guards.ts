import type { Login } from '../application-host';
import type { DevToolsPipe, Session } from './devtools-pipe';
import type { Chromium } from './launch';

export interface Permits {
  /** Asked for each document of the main frame; redirects come here again. */
  document: (url: string) => boolean;
  /** Asked for each file that the page reads, whatever for. */
  file?: (url: string) => boolean;
  /** Asked when a site wants to know who opens a document of the main frame; without an answer it shows its refusal. */
  login?: (site: string) => Promise<Login | undefined>;
}

/** Holds requests of the page until their permit has decided. A refused document leaves the old one in place. */
export async function guardRequests(page: Session, mainFrame: string, permits: Permits): Promise<void> {
  const { document, file, login } = permits;
  page.on('Fetch.requestPaused', ({ requestId, request: { url }, frameId, resourceType }) => {
    const isMain = resourceType === 'Document' && frameId === mainFrame;
    const allowed = isMain ? document(url) : !url.startsWith('file:') || file?.(url) !== false;
    const answer = allowed
      ? page.send('Fetch.continueRequest', { requestId })
      : page.send('Fetch.failRequest', { requestId, errorReason: isMain ? 'Aborted' : 'AccessDenied' });
    // The frame may be gone by then.
    answer.catch(() => undefined);
  });
  // Nobody would see the browser's own question for a password.
  page.on('Fetch.authRequired', async ({ requestId, frameId, resourceType, authChallenge: { origin, source } }) => {
    const isMain = resourceType === 'Document' && frameId === mainFrame && source !== 'Proxy';
    const given = isMain ? await login?.(origin) : undefined;
    const authChallengeResponse = given
      ? { response: 'ProvideCredentials' as const, ...given }
      : { response: 'CancelAuth' as const };
    page.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }).catch(() => undefined);
  });
  // Whatever a tab loads may need a password, also a script or a font; only held requests can be answered.
  const patterns = [file ? { urlPattern: '*' } : { resourceType: 'Document' as const }];
  await page.send('Fetch.enable', { patterns, handleAuthRequests: true });
}

export interface FirstPage {
  session: Session;
  targetId: string;
}

/**
 * The page that Chromium starts with. Every later one is a window that somebody tries to
 * open: it is closed before it loads.
 */
export function onlyOnePage(devTools: DevToolsPipe): Promise<FirstPage> {
  return new Promise((resolve, reject) => {
    let first: string | undefined;
    devTools.browser.on('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
      const { targetId, url } = targetInfo;
      const session = devTools.session(sessionId);
      const known = first === undefined || url.startsWith('devtools://');
      if (first === undefined) {
        first = targetId;
        resolve({ session, targetId });
      }
      // Sent together: one that waits to be closed would freeze the page that opened it.
      const closed = known ? undefined : devTools.browser.send('Target.closeTarget', { targetId });
      const resumed = waitingForDebugger ? session.send('Runtime.runIfWaitingForDebugger') : undefined;
      Promise.all([closed, resumed]).catch(() => undefined);
    });
    const filter = [{ type: 'page' }];
    devTools.browser
      .send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter })
      .catch(reject);
  });
}

/**
 * Prepares each frame that gets a process of its own, before its scripts run; the others
 * belong to the session of the page.
 */
export async function prepareFrames(
  devTools: DevToolsPipe,
  page: Session,
  prepare: (frame: Session) => Promise<unknown>,
): Promise<void> {
  const follow = async (parent: Session) => {
    parent.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const child = devTools.session(sessionId);
      const prepared = targetInfo.type === 'iframe' ? [prepare(child), follow(child)] : [];
      // Workers wait here too, and would never start.
      Promise.all([...prepared, child.send('Runtime.runIfWaitingForDebugger')]).catch(() => undefined);
    });
    await parent.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
  };
  await follow(page);
}

/** Runs a script in all frames of the page before theirs, and tells what windows they ask for. */
export async function guardFrames(
  devTools: DevToolsPipe,
  page: Session,
  source: string,
  windowAsked: (request: { url: string; userGesture: boolean }) => void,
): Promise<void> {
  const prepare = async (frame: Session) => {
    frame.on('Page.windowOpen', windowAsked);
    await Promise.all([
      frame.send('Page.enable'),
      frame.send('Page.addScriptToEvaluateOnNewDocument', { source, runImmediately: true }),
    ]);
  };
  const inFrames = `if (window !== top) {${source}}`;
  await Promise.all([
    prepareFrames(devTools, page, prepare),
    page.send('Page.addScriptToEvaluateOnNewDocument', { source: inFrames }),
  ]);
}

const NAMES = {
  media: ['audioCapture', 'videoCapture'],
  'clipboard-write': ['clipboardSanitizedWrite'],
} as const;
export type Permission = keyof typeof NAMES;

/** Grants these to the origin; whatever else anyone asks for is denied without a question. */
export async function grantOnly(
  { devTools }: Pick<Chromium, 'devTools'>,
  origin: string,
  permissions: readonly Permission[],
): Promise<void> {
  const names = permissions.flatMap((permission) => NAMES[permission]);
  await Promise.all([
    devTools.browser.send('Browser.grantPermissions', { permissions: [] }),
    devTools.browser.send('Browser.grantPermissions', { origin, permissions: names }),
  ]);
}
