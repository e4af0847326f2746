import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { useStore } from 'zustand';
import { placeMenu } from './menu-placement';
import { closeMenu, type MenuItem, menuStore, type OpenMenu } from './menu-store';
import './menu.css';

/** Draws the one open menu. Mounted once, at the root of the page. */
export function MenuHost() {
  const menu = useStore(menuStore);
  const [marked, setMarked] = useState('');
  return (
    <>
      <Spoken text={marked} />
      {menu && createPortal(<Menu key={menu.id} menu={menu} setMarked={setMarked} />, menu.host)}
      {/* A modal dialog silences everything outside it. */}
      {menu?.host.matches('dialog') && createPortal(<Spoken text={marked} />, menu.host)}
    </>
  );
}

/** The focus is elsewhere, so the mark is told in words. Those who listen have to know the place beforehand. */
const Spoken = ({ text }: { text: string }) => (
  <span className="unseen" aria-live="polite" aria-atomic="true">
    {text}
  </span>
);

/**
 * The menu never takes the focus: a text field keeps its caret and selection,
 * and the keys are read from the window.
 */
function Menu({ menu, setMarked }: { menu: OpenMenu; setMarked: (text: string) => void }) {
  const element = useRef<HTMLDivElement>(null);
  const [active, setActive] = useState<number | null>(null);
  const [confirming, setConfirming] = useState<MenuItem | null>(null);
  /** In the confirm step: is the deed marked, or "Cancel"? */
  const [deedActive, setDeedActive] = useState(false);

  const question = confirming?.confirm;
  const row = active === null ? undefined : menu.items[active];
  const rowText = row && row !== 'separator' ? row.label : '';
  const marked = question ? `${question.title} ${question.detail} ${deedActive ? question.action : 'Cancel'}` : rowText;
  useEffect(() => {
    setMarked(marked);
    return () => setMarked('');
  }, [marked, setMarked]);

  useLayoutEffect(() => {
    const box = element.current;
    if (!box) return;
    const size = { width: box.offsetWidth, height: box.offsetHeight };
    const { left, top, above } = placeMenu(menu.place, size, { width: innerWidth, height: innerHeight });
    box.style.left = `${left}px`;
    box.style.top = `${top}px`;
    box.toggleAttribute('data-above', above);
    const root = document.documentElement;
    root.dataset.menuRect = [left, top, size.width, size.height].map(Math.round).join();
    return () => {
      delete root.dataset.menuRect;
    };
  }, [menu, confirming]);

  useEffect(() => {
    const outside = (event: Event) => {
      const target = event.target instanceof Node ? event.target : null;
      if (target && element.current?.contains(target)) return;
      if (event.type === 'pointerdown' && menu.owner && target instanceof Element) {
        // The owner's button closes the menu itself, on its click.
        if (target.closest(`[data-menu-owner="${CSS.escape(menu.owner)}"]`)) return;
      }
      closeMenu();
    };
    // Not "scroll": an answer that comes in scrolls its thread all the time. A user begins with one of these.
    const gestures = ['pointerdown', 'wheel', 'touchmove'];
    for (const name of gestures) window.addEventListener(name, outside, { capture: true, passive: true });
    window.addEventListener('resize', closeMenu);
    window.addEventListener('blur', closeMenu);
    return () => {
      for (const name of gestures) window.removeEventListener(name, outside, { capture: true });
      window.removeEventListener('resize', closeMenu);
      window.removeEventListener('blur', closeMenu);
    };
  }, [menu]);

  const run = (item: MenuItem) => {
    closeMenu();
    item.run();
  };
  const choose = (item: OpenMenu['items'][number] | undefined) => {
    if (!item || item === 'separator' || item.disabled) return;
    if (!item.confirm) return run(item);
    setDeedActive(false);
    setConfirming(item);
  };

  const answerKeys = (key: string, item: MenuItem) => {
    if (key === 'Escape') setConfirming(null);
    else if (/^(Tab|Arrow.*)$/.test(key)) setDeedActive(!deedActive);
    else if (key !== 'Enter' && key !== ' ') return false;
    else if (deedActive) run(item);
    else setConfirming(null);
    return true;
  };
  const rowKeys = (key: string) => {
    if (key === 'Tab') closeMenu();
    const next = rowAfterKey(key, menu.items, active);
    if (key === 'Escape') closeMenu();
    else if (next !== undefined) setActive(next);
    else if ((key === 'Enter' || key === ' ') && active !== null) choose(menu.items[active]);
    // With no row marked it would send the message behind the menu. A blank is still typed there.
    else if (key === 'Enter') closeMenu();
    else return false;
    return true;
  };
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      const taken = confirming ? answerKeys(event.key, confirming) : rowKeys(event.key);
      if (!taken) return;
      event.preventDefault();
      event.stopPropagation();
    };
    window.addEventListener('keydown', press, true);
    return () => window.removeEventListener('keydown', press, true);
  });

  return (
    <div
      ref={element}
      className={question ? 'menu open-menu confirm' : 'menu open-menu'}
      role={question ? 'alertdialog' : 'menu'}
      aria-label={question?.title ?? menu.label}
      data-with-header={menu.header ? '' : undefined}
      onMouseDown={(event) => event.preventDefault()}
      onContextMenu={(event) => event.preventDefault()}
    >
      {confirming && question ? (
        <>
          <p>
            <strong>{question.title}</strong>
            {question.detail}
          </p>
          <div className="actions">
            <button
              type="button"
              className="button low quiet"
              tabIndex={-1}
              data-active={deedActive ? undefined : ''}
              onClick={() => setConfirming(null)}
            >
              Cancel
            </button>
            <button
              type="button"
              className={question.danger ? 'button low danger' : 'button low'}
              tabIndex={-1}
              data-active={deedActive ? '' : undefined}
              onClick={() => run(confirming)}
            >
              {question.action}
            </button>
          </div>
        </>
      ) : (
        <>
          {menu.header && <header>{menu.header}</header>}
          {menu.items.map((item, at) =>
            item === 'separator' ? (
              <hr key={at} />
            ) : (
              <button
                type="button"
                key={at}
                className={item.danger ? 'row danger' : 'row'}
                role="menuitem"
                tabIndex={-1}
                disabled={item.disabled}
                data-active={at === active ? '' : undefined}
                onPointerEnter={() => setActive(at)}
                onPointerLeave={() => setActive(null)}
                onClick={() => choose(item)}
              >
                {item.icon}
                <span className="cut">{item.label}</span>
                {item.shortcut && <span className="end">{chordText(item.shortcut)}</span>}
              </button>
            ),
          )}
        </>
      )}
    </div>
  );
}

/** The row a key moves to; nothing when the key is none of the menu's. */
function rowAfterKey(key: string, items: OpenMenu['items'], active: number | null): number | null | undefined {
  const rows = items.flatMap((item, at) => (item === 'separator' || item.disabled ? [] : [at]));
  const now = active === null ? -1 : rows.indexOf(active);
  const targets = new Map([
    ['ArrowDown', rows[now + 1] ?? rows[0]],
    ['ArrowUp', rows[now - 1] ?? rows.at(-1)],
    ['Home', rows[0]],
    ['End', rows.at(-1)],
  ]);
  return targets.has(key) ? (targets.get(key) ?? null) : undefined;
}

const chordText = (chord: string) => (navigator.platform.startsWith('Mac') ? chord.replace('Ctrl+', '⌘') : chord);
