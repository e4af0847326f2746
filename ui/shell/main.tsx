import { isRecord } from '@varnok/desktop/shared/values';
import { createRoot } from 'react-dom/client';
import './tokens.css';
import './base.css';
import './kit/kit.css';
import { appshotQueue } from './appshots/appshot-queue';
import { desktop } from './bridge';
import { firstRoute } from './first-route';
import { clientRouter, currentRoute, installRouter } from './layout/client-router';
import { keepHeldEnter } from './lib/held-keys';
import { persistent, storedKeys } from './lib/storage';
import { onWindowEvent } from './lib/window-events';
import { EditMenuListener } from './menu/edit-menu';
import { MenuHost } from './menu/menu-host';
import { TooltipHost } from './menu/tooltip-host';
import { loadProduct } from './products';
import { SignInGate } from './sign-in-gate';
import { onThemeChange, skipFadesBetweenThemes, storedTheme } from './theme';
import { followTitleBar, titleBarArea } from './title-bar';

// The router wraps the page's history before anything chooses a route.
installRouter();
const { dataset } = document.documentElement;
if (location.pathname === '/') clientRouter.replace(firstRoute(dataset.start, persistent.read(storedKeys.route)));
void loadProduct(location.pathname);
// Any request starts the Code host, which takes longer than its page. It also begins what waits, so somebody has to see it.
if (location.pathname === '/code' && dataset.signedIn !== undefined)
  desktop.code.call('conversations.views').catch(() => {});

const sendTheme = () => void desktop.setTheme(storedTheme());
if (!dataset.varnokTheme) sendTheme();
onThemeChange(sendTheme);
skipFadesBetweenThemes();

desktop.onNavigate((route) => {
  if (route !== currentRoute()) clientRouter.push(route);
});
desktop.appshots.onCapture((capture) => appshotQueue.push(capture));
desktop.code.onEvent((name, data) => {
  if (name !== 'focus' || !isRecord(data)) return;
  const { directory: folder, id: session } = data;
  if (typeof folder === 'string' && typeof session === 'string') {
    persistent.writeJson(storedKeys.codeActive, { folder, session });
  }
});
onWindowEvent('varnok-response-settled', (detail) => {
  if (!/^[a-z\d-]+$/i.test(detail?.conversation ?? '')) return;
  void desktop.notify({
    title: detail.title || 'Varnok Chat',
    body: detail.failed ? 'Your response stopped with an error.' : 'Your response is ready.',
    route: `/chat?c=${detail.conversation}`,
  });
});
followTitleBar();
keepHeldEnter();

const root = document.getElementById('root');
if (root) {
  createRoot(root).render(
    <>
      <SignInGate />
      <TooltipHost titlebarArea={titleBarArea} />
      <MenuHost />
      <EditMenuListener desktop={desktop} />
    </>,
  );
}
// From here on the shell delivers the route the application was opened with.
void desktop.ready();
