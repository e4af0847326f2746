import type { SubagentSummary } from '@varnok/desktop/shared/session-records';
import { desktop } from '@varnok/shell/bridge';
import { FileIcon } from '@varnok/shell/files/file-icon';
import { baseName } from '@varnok/shell/files/file-paths';
import { Icon } from '@varnok/shell/kit/icon';
import { CanvasMark } from '@varnok/shell/kit/token-marks';
import { contextMenuHandler, type MenuContent, type MenuItem } from '@varnok/shell/menu/menu-store';
import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef } from 'react';
import type { SubagentAnimal } from '../records/subagents';
import { sourceTitle } from '../summary/summary-data';
import { SubagentAvatar } from '../thread/steps/subagent-avatar';
import { type SidePanelState, type SidePanelTab, sidePanelTabKinds, tabTitle } from '../workspace/panel-tabs';

interface TabStripProps {
  state: SidePanelState;
  shown: boolean;
  /** Id that begins the names of tabs and pages. */
  id: string;
  agents: readonly SubagentSummary[];
  avatars: ReadonlyMap<string, SubagentAnimal>;
  select: (id: string) => void;
  close: (id: string) => void;
  closeOthers: (id: string) => void;
}

export function TabStrip({ state, shown, id, agents, avatars, select, close, closeOthers }: TabStripProps) {
  const { tabs, active } = state;
  const strip = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = strip.current;
    if (!shown || !element) return;
    const tab = element.querySelector('[aria-selected="true"]');
    const sizes = new ResizeObserver(() => revealTab(tab));
    revealTab(tab);
    sizes.observe(element);
    // A page's tab grows once its title is known.
    if (tab) sizes.observe(tab);
    return () => sizes.disconnect();
  }, [shown, active, tabs.length]);

  const keys = (event: KeyboardEvent, at: number) => {
    const last = tabs.length - 1;
    const next = { ArrowLeft: at > 0 ? at - 1 : last, ArrowRight: at < last ? at + 1 : 0, Home: 0, End: last }[
      event.key
    ];
    if (event.key === 'Delete' && tabs[at]) {
      // A key held a moment too long would end terminals, too.
      if (!event.repeat) close(tabs[at].id);
    } else if (next !== undefined && tabs[next]) {
      select(tabs[next].id);
      const tab = strip.current?.children[next];
      if (tab instanceof HTMLElement) tab.focus({ preventScroll: true });
    } else return;
    event.preventDefault();
  };

  return (
    <div
      ref={strip}
      className="tabs"
      role="tablist"
      aria-label="Side panel tabs"
      // It goes sideways only, and most mice turn one way.
      onWheel={({ currentTarget, deltaX, deltaY }) => deltaX === 0 && currentTarget.scrollBy({ left: deltaY })}
    >
      {tabs.map((tab, at) => {
        const title = tabTitle(tab, tabs, agents);
        const isActive = tab.id === active;
        const menu = (): MenuContent => ({
          label: title,
          items: tabMenu(tab, { close, closeOthers, isAlone: tabs.length < 2 }),
        });
        return (
          <div
            key={tab.id}
            id={`${id}-${tab.id}`}
            className="tab"
            role="tab"
            tabIndex={isActive ? 0 : -1}
            aria-selected={isActive}
            aria-controls={`${id}-page-${tab.id}`}
            data-tooltip={tabTooltip(tab, title)}
            data-tooltip-overflow=""
            onClick={() => select(tab.id)}
            // Whoever closes a tab goes on where the keyboard is, and so does who clicks the one in front.
            onMouseDown={(event) => {
              const isClosing = event.button === 1 || (event.target as Element).closest('.close');
              if (isClosing || isActive) event.preventDefault();
            }}
            // Some systems paste the last selection behind it, by then into whatever has the focus next.
            onMouseUp={(event) => event.button === 1 && event.preventDefault()}
            onAuxClick={({ button }) => button === 1 && close(tab.id)}
            onContextMenu={contextMenuHandler(menu)}
            onKeyDown={(event) => event.target === event.currentTarget && keys(event, at)}
          >
            <TabIcon tab={tab} avatars={avatars} />
            <span className="cut" data-tooltip-label="">
              {title}
            </span>
            <button
              type="button"
              className="close"
              tabIndex={isActive ? 0 : -1}
              aria-label={`Close ${title}`}
              onClick={(event) => {
                event.stopPropagation();
                close(tab.id);
              }}
            >
              <Icon name="x" size={14} />
            </button>
          </div>
        );
      })}
    </div>
  );
}

/** Scrolls the strip itself, and only as far as needed. */
function revealTab(tab: Element | null) {
  const strip = tab?.parentElement;
  if (!(tab instanceof HTMLElement) || !strip) return;
  const left = tab.offsetLeft - strip.offsetLeft;
  if (left < strip.scrollLeft) strip.scrollLeft = left;
  else strip.scrollLeft = Math.max(strip.scrollLeft, left + tab.offsetWidth - strip.clientWidth);
}

function TabIcon({ tab, avatars }: { tab: SidePanelTab; avatars: ReadonlyMap<string, SubagentAnimal> }): ReactNode {
  if (tab.kind === 'agent') return <SubagentAvatar animal={avatars.get(tab.child)} />;
  if (tab.kind === 'file') return <FileIcon name={baseName(tab.path)} />;
  if (tab.kind === 'canvas') return <CanvasMark />;
  if (tab.kind === 'browser' && tab.state?.loading) return <span className="spinner" aria-hidden="true" />;
  return <Icon name={sidePanelTabKinds[tab.kind].icon} size={14} />;
}

function tabTooltip(tab: SidePanelTab, title: string): string {
  if (tab.kind === 'browser') return tab.state?.url || tab.url;
  if (tab.kind === 'source') return sourceTitle(tab.source);
  return tab.kind === 'file' ? tab.path : title;
}

interface TabActions {
  close: (id: string) => void;
  closeOthers: (id: string) => void;
  isAlone: boolean;
}

function tabMenu(tab: SidePanelTab, { close, closeOthers, isAlone }: TabActions): (MenuItem | 'separator')[] {
  const { files } = desktop;
  const quietly = (action: () => Promise<unknown>) => () => void action().catch(() => undefined);
  const copy = (text: string) => quietly(() => navigator.clipboard.writeText(text));
  return [
    { label: 'Close', run: () => close(tab.id) },
    { label: 'Close other tabs', disabled: isAlone, run: () => closeOthers(tab.id) },
    'separator',
    ...(tab.kind === 'file'
      ? [
          { label: 'Open with default app', run: quietly(() => files.openDefault(tab.path)) },
          { label: 'Show in folder', run: quietly(() => files.reveal(tab.path)) },
          { label: 'Copy path', run: copy(tab.path) },
        ]
      : []),
    ...(tab.kind === 'browser' ? [{ label: 'Copy link', run: copy(tab.state?.url || tab.url) }] : []),
  ];
}
