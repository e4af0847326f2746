import { shortcut } from '@varnok/desktop/shared/shortcuts';
import { isRecord } from '@varnok/desktop/shared/values';
import { FitAddon } from '@xterm/addon-fit';
import { type ITheme, Terminal } from '@xterm/xterm';
import { useEffect, useLayoutEffect, useRef } from 'react';
import { code, desktop } from '../bridge';
import { base64ToBytes } from '../lib/base64';
import { prefersReducedMotion } from '../lib/use-reduced-motion';
import { contextMenuHandler } from '../menu/menu-store';
import { TerminalFeed } from './terminal-feed';
import '@xterm/xterm/css/xterm.css';
import './terminal-view.css';

interface TerminalViewProps {
  /** As the Code host named the terminal when it was opened. Closing it is the caller's business. */
  id: string;
  /** The tab of the terminal is the one shown. */
  visible: boolean;
  /** Shows or hides the panel the terminal stands in. */
  toggle: () => void;
  /** Asked when it comes up: whether the next keys are for it. */
  takesKeyboard?: () => boolean;
  /** Asked when the view goes: whether the same terminal will be shown again. */
  isKept?: () => boolean;
}

interface Screen {
  terminal: Terminal;
  fit: FitAddon;
  toggle: () => void;
  recolour: () => void;
  dispose: () => void;
}

/** Screens go on taking output while nothing shows them: no program would write it again. */
const kept = new Map<string, Screen>();

const always = () => true;

/** Screen and keyboard of a terminal that runs in the Code host. */
export function TerminalView({ id, visible, toggle, takesKeyboard = always, isKept }: TerminalViewProps) {
  const place = useRef<HTMLDivElement>(null);
  const shown = useRef<Screen>(null);
  const newest = useRef({ toggle, isKept });
  useLayoutEffect(() => {
    newest.current = { toggle, isKept };
  });

  useEffect(() => {
    const box = place.current;
    if (!box) return;
    const known = kept.get(id);
    const screen = known ?? createScreen(id, box);
    kept.delete(id);
    if (known?.terminal.element) {
      box.append(known.terminal.element);
      known.recolour();
    }
    screen.toggle = () => newest.current.toggle();
    const sizes = new ResizeObserver(() => {
      if (box.offsetParent) screen.fit.fit();
    });
    sizes.observe(box);
    shown.current = screen;
    return () => {
      sizes.disconnect();
      shown.current = null;
      if (newest.current.isKept?.()) {
        screen.terminal.element?.remove();
        kept.set(id, screen);
      } else screen.dispose();
    };
  }, [id]);

  useEffect(() => {
    if (!visible) return;
    shown.current?.fit.fit();
    if (takesKeyboard()) shown.current?.terminal.focus();
  }, [visible, id, takesKeyboard]);

  const menu = contextMenuHandler<HTMLDivElement>(() => {
    const terminal = shown.current?.terminal;
    // Elsewhere than on a Mac, Ctrl alone belongs to the programs: with C it ends them.
    const chord = desktop.platform === 'darwin' ? 'Ctrl+' : 'Ctrl+Shift+';
    return (
      terminal && {
        label: 'Terminal',
        items: [
          { label: 'Copy', shortcut: `${chord}C`, disabled: !terminal.hasSelection(), run: () => copy(terminal) },
          { label: 'Paste', shortcut: `${chord}V`, run: () => paste(terminal) },
        ],
      }
    );
  });
  return <div ref={place} className="term-screen" hidden={!visible} onContextMenu={menu} />;
}

function createScreen(id: string, box: HTMLElement): Screen {
  const isMac = desktop.platform === 'darwin';
  const terminal = new Terminal({
    fontFamily: '"Cascadia Mono", "SF Mono", Consolas, monospace',
    fontSize: 12.5,
    lineHeight: 1.2,
    // Programs choose colours for a dark ground or a light one, seldom for both.
    minimumContrastRatio: 4.5,
    cursorBlink: !prefersReducedMotion(),
    theme: readTheme(),
  });
  const fit = new FitAddon();
  terminal.loadAddon(fit);
  terminal.open(box);
  terminal.attachCustomKeyEventHandler((event) => {
    const action = shortcut(event, isMac);
    if (action === 'toggleTerminal' && event.type === 'keydown') {
      event.preventDefault();
      screen.toggle();
      return false;
    }
    const own = isMac ? undefined : clipboardKey(event);
    if (own) {
      event.preventDefault();
      if (event.type === 'keydown') own(terminal);
      return false;
    }
    // The workspace closes the tab.
    return action !== 'closeTab';
  });
  // What is sent to a terminal that has ended is lost; its tab says that it has.
  terminal.onData((data) => void code.call('terminal.write', { id, data }).catch(() => {}));
  terminal.onResize((size) => void code.call('terminal.resize', { id, ...size }).catch(() => {}));
  const feed = new TerminalFeed((bytes, read) => terminal.write(bytes, read));
  const stop = code.onEvent((name, event) => {
    // Its tab begins anew when the host has ended.
    if (name === 'stopped' && kept.delete(id)) screen.dispose();
    if (name !== 'terminal.data' || !isRecord(event) || event.id !== id) return;
    if (typeof event.data === 'string' && event.data) feed.push(base64ToBytes(event.data));
  });
  // At dusk the system may turn dark while the terminal is open.
  const scheme = matchMedia('(prefers-color-scheme: dark)');
  const recolour = () => {
    terminal.options.theme = readTheme();
  };
  scheme.addEventListener('change', recolour);
  const screen: Screen = {
    terminal,
    fit,
    toggle: () => undefined,
    recolour,
    dispose() {
      scheme.removeEventListener('change', recolour);
      stop();
      terminal.dispose();
    },
  };
  return screen;
}

function copy(terminal: Terminal) {
  if (terminal.hasSelection()) void navigator.clipboard.writeText(terminal.getSelection()).catch(() => undefined);
}

function paste(terminal: Terminal) {
  terminal.focus();
  void desktop.textMenu.run('paste');
}

function clipboardKey({ key, ctrlKey, shiftKey, altKey, metaKey }: KeyboardEvent) {
  if (!ctrlKey || !shiftKey || altKey || metaKey) return undefined;
  return { c: copy, v: paste }[key.toLowerCase()];
}

/** The emulator needs plain colours, the tokens follow the theme of their place. */
function readTheme(): ITheme {
  const place = document.querySelector('.code') ?? document.documentElement;
  const probe = place.appendChild(document.createElement('i'));
  const read = (token: string) => {
    probe.style.color = `var(${token})`;
    return getComputedStyle(probe).color;
  };
  const ink = read('--ink');
  const theme = { background: read('--well'), foreground: ink, cursor: ink, selectionBackground: read('--sel') };
  probe.remove();
  return theme;
}
