import type { WeeklyUsage } from '@varnok/desktop/shared/service-records';
import { type CSSProperties, type ReactNode, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { Icon } from '../kit/icon';
import { PanelResizer } from '../kit/panel-resizer';
import { useApplicationLayout } from '../layout/layout-context';
import { useNewest } from '../lib/newest';
import { HistoryList, historyTexts } from './history-list';
import type { HistoryActions } from './history-row';
import { ProductSwitcher } from './product-switcher';
import type { HistoryEntry } from './recency';
import { SidebarFooter } from './sidebar-footer';
import './chat-sidebar.css';

export interface ChatSidebarProps {
  product?: 'Chat' | 'Create';
  name: string;
  image: string | null;
  /** Newest first. */
  list: readonly HistoryEntry[];
  /** The open conversation or session. */
  id: string | null;
  /** Something is under way: nothing else can be opened or changed. */
  busy: boolean;
  /** There are older ones. */
  more?: boolean;
  loadMore?: () => void;
  /** Nothing begins a new one. */
  open: (id: string | null) => void;
  manage?: HistoryActions;
  usage?: WeeklyUsage | null;
  settings: () => void;
  switchProduct: (route: string) => void;
  /** A file lies over everything. */
  inert?: boolean;
  /** Names the sidebar's element. */
  visibility?: { id: string };
}

const WIDTH = 264;
const MIN_WIDTH = 200;
/** Leaves room for the conversation. */
const maxWidth = () => Math.max(MIN_WIDTH, Math.min(360, innerWidth - 420));
/** The style shows the sidebar from here on, and up to here the button of its drawer. */
const WIDE = '(width > 720px)';

/**
 * The history of Chat or Create. Stands first in its product's root; what follows keeps
 * `--bar-start` free at the left of its top bar.
 */
export function ChatSidebar(props: ChatSidebarProps) {
  const { product = 'Chat', name, image, list, id, busy, more = false, usage, inert = false } = props;
  const texts = historyTexts[product];
  const { renderDesktopControls } = useApplicationLayout();
  const [width, setWidth] = useState(WIDTH);
  const [hidden, setHidden] = useState(false);
  const [drawerOpen, setDrawerOpen] = useState(false);

  // The same functions for good: thousands of rows hold them.
  const newest = useNewest(props);
  const leave = useCallback(
    (act: (now: ChatSidebarProps) => void) => {
      setDrawerOpen(false);
      act(newest());
    },
    [newest],
  );
  const open = useCallback((entry: string | null) => leave((now) => now.open(entry)), [leave]);
  const settings = useCallback(() => leave((now) => now.settings()), [leave]);
  const loadMore = useCallback(() => newest().loadMore?.(), [newest]);
  const isManaged = props.manage !== undefined;
  const manage = useMemo<HistoryActions | undefined>(
    () =>
      isManaged
        ? {
            rename: (entry, title) => newest().manage?.rename(entry, title),
            remove: (entry) => newest().manage?.remove(entry),
          }
        : undefined,
    [isManaged, newest],
  );

  const sidebar = useRef<HTMLElement>(null);
  const putAway = () => {
    setHidden(true);
    // An edge that was moved by keys takes the focus along.
    if (!sidebar.current?.contains(document.activeElement)) return;
    sidebar.current.previousElementSibling?.querySelector<HTMLElement>('[aria-label="Hide sidebar"]')?.focus();
  };

  const shownWidth = { '--chat-sidebar-width': `${width}px` } as CSSProperties;
  const content = (
    <>
      <HistoryList {...{ texts, list, id, busy, more, open, loadMore, manage }} />
      <SidebarFooter {...{ name, image, usage, settings }} />
    </>
  );
  return (
    <>
      {renderDesktopControls?.({
        product,
        hidden,
        toggle: () => setHidden(!hidden),
        switchProduct: props.switchProduct,
        disabled: inert,
      })}
      <aside
        ref={sidebar}
        id={props.visibility?.id}
        className="chat-sidebar"
        aria-label={texts.column}
        inert={inert || hidden}
        data-hidden={hidden ? '' : undefined}
        style={shownWidth}
      >
        <div className="sidebar-clip">
          <div className="sidebar-column" style={shownWidth}>
            {content}
          </div>
        </div>
        <PanelResizer
          className="chat-sidebar-resizer"
          value={width}
          min={MIN_WIDTH}
          max={maxWidth}
          fallback={WIDTH}
          direction={1}
          set={setWidth}
          putAway={putAway}
          label={`Resize ${texts.history}`}
        />
      </aside>
      <button
        type="button"
        className="icon-button drawer-button"
        aria-label={`Open ${texts.history}`}
        data-tooltip={`Open ${texts.history}`}
        inert={inert}
        onClick={() => setDrawerOpen(true)}
      >
        <Icon name="menu" />
      </button>
      <Drawer label={texts.column} isOpen={drawerOpen} close={() => setDrawerOpen(false)}>
        <header>
          <ProductSwitcher product={product} navigate={(route) => leave((now) => now.switchProduct(route))} />
          <button
            type="button"
            className="icon-button"
            aria-label={`Close ${texts.history}`}
            data-tooltip={`Close ${texts.history}`}
            onClick={() => setDrawerOpen(false)}
          >
            <Icon name="x" />
          </button>
        </header>
        {content}
      </Drawer>
    </>
  );
}

interface DrawerProps {
  label: string;
  isOpen: boolean;
  close: () => void;
  children: ReactNode;
}

/** Holds the sidebar where the window has no room for it. */
function Drawer({ label, isOpen, close, children }: DrawerProps) {
  const dialog = useRef<HTMLDialogElement>(null);
  useEffect(() => {
    if (!isOpen) return dialog.current?.close();
    dialog.current?.showModal();
    const wide = matchMedia(WIDE);
    const widened = () => {
      if (wide.matches) dialog.current?.close();
    };
    wide.addEventListener('change', widened);
    return () => wide.removeEventListener('change', widened);
  }, [isOpen]);
  return (
    <dialog
      ref={dialog}
      className="drawer"
      aria-label={label}
      onClose={({ target, currentTarget }) => {
        if (target === currentTarget) close();
      }}
      // Whatever is not the dialog's content is its backdrop.
      onPointerDown={({ target, currentTarget }) => {
        if (target === currentTarget) close();
      }}
    >
      {isOpen && <div className="sidebar-column">{children}</div>}
    </dialog>
  );
}
