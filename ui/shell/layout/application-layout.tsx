import type { AccountUser } from '@varnok/desktop/shared/service-records';
import {
  type ReactNode,
  Suspense,
  startTransition,
  useCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { flushSync } from 'react-dom';
import { Boundary } from '../kit/boundary';
import { DelayedStatus } from '../kit/loading';
import { ChatScreen } from '../products';
import { useTheme } from '../theme';
import { clientRouter, currentRoute } from './client-router';
import { type ApplicationLayoutContext, LayoutContext } from './layout-context';
import { DiscardDialog, type NavigationGuard } from './navigation-guard';
import { rememberChatRoute, rememberRoute, returnRoute, storeLastRoute } from './return-routes';
import { pathOf, type SettingsSectionId } from './routes';
import type { SideControlsProps } from './side-controls';
import './application-layout.css';

/** What a settings page can do in the window around it. */
export interface SettingsContext {
  section: SettingsSectionId;
  /** A page reports whether it has unsaved changes. */
  dirty: (dirty: boolean) => void;
  navigate: (route: string) => void;
  /** To the Chat or Create route the user came from. */
  back: () => void;
}

interface ApplicationLayoutProps {
  user: Pick<AccountUser, 'id' | 'name' | 'image'>;
  guard: NavigationGuard;
  sectionOf: (path: string) => SettingsSectionId | null;
  renderSettings: (context: SettingsContext) => ReactNode;
  renderDesktopControls?: (props: SideControlsProps) => ReactNode;
  /** What the route shows besides Chat and settings. */
  children?: ReactNode;
}

/** The frame of Chat, Create and the settings. Chat, once shown, lives on behind them. */
export function ApplicationLayout(props: ApplicationLayoutProps) {
  const { user, guard, sectionOf, renderSettings, renderDesktopControls, children } = props;
  const { route } = guard;
  const path = pathOf(route);
  const visible = path === '/chat';
  const section = sectionOf(path);
  const [theme] = useTheme();
  const [mounted, setMounted] = useState(visible);
  if (visible && !mounted) setMounted(true);
  const [lastProduct, setLastProduct] = useState('/chat');
  if ((visible || path === '/create') && lastProduct !== path) setLastProduct(path);

  /** Where a navigation leads that the page has not followed yet. */
  const [target, setTarget] = useState<string | null>(null);

  const { confirm } = guard;
  const moves = useMemo(() => {
    const navigate = async (to: string) => {
      if (to === currentRoute() || !(await confirm())) return;
      rememberRoute(currentRoute());
      // Chat hears that it is being left before it is hidden.
      flushSync(() => setTarget(to));
      startTransition(() => {
        clientRouter.push(to);
        setTarget(null);
      });
    };
    return {
      navigate: (to: string) => void navigate(to),
      switchProduct: (to: string) => void navigate(returnRoute(to)),
    };
  }, [confirm]);

  const stays = useRef(visible);
  useLayoutEffect(() => {
    stays.current = visible && target === null;
  }, [visible, target]);
  const created = useCallback((conversation: string) => {
    const chat = `/chat?c=${conversation}`;
    rememberChatRoute(chat);
    if (!stays.current || location.pathname !== '/chat') return;
    clientRouter.replace(chat);
    // A temporary chat that was saved had this address before.
    storeLastRoute(chat);
  }, []);

  const leaving = target !== null && !target.startsWith('/chat');
  const shared = useMemo<ApplicationLayoutContext>(
    () => ({ ...moves, created, visible, leaving, renderDesktopControls }),
    [moves, created, visible, leaving, renderDesktopControls],
  );

  return (
    <LayoutContext value={shared}>
      <div
        className="application varnok-theme"
        data-theme={theme}
        data-desktop-chrome={renderDesktopControls ? '' : undefined}
      >
        <ChatContainer visible={visible}>
          {mounted && (
            <Boundary name="Chat">
              <Suspense fallback={<DelayedStatus className="application-status">Loading chat…</DelayedStatus>}>
                <ChatScreen user={user.id} name={user.name} image={user.image} />
              </Suspense>
            </Boundary>
          )}
        </ChatContainer>
        {section &&
          renderSettings({
            section,
            dirty: guard.setDirty,
            navigate: moves.navigate,
            back: () => moves.switchProduct(lastProduct),
          })}
        {children}
        <DiscardDialog guard={guard} />
      </div>
    </LayoutContext>
  );
}

function ChatContainer({ visible, children }: { visible: boolean; children: ReactNode }) {
  const container = useRef<HTMLDivElement>(null);
  const before = useRef(visible);
  useLayoutEffect(() => {
    const chat = container.current;
    if (!chat || before.current === visible) return;
    before.current = visible;
    if (visible) {
      const account = chat.querySelector<HTMLElement>('.chat-sidebar .account-button');
      const history = chat.querySelector<HTMLElement>('[aria-label="Open chat history"]');
      (account?.checkVisibility() ? account : history)?.focus({ preventScroll: true });
    } else {
      // Both would stay above whatever is shown instead.
      for (const dialog of chat.querySelectorAll('dialog')) dialog.close();
      for (const popover of chat.querySelectorAll<HTMLElement>(':popover-open')) popover.hidePopover();
    }
  }, [visible]);
  return (
    <div ref={container} className="application-chat" hidden={!visible} inert={!visible}>
      {children}
    </div>
  );
}
