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
}

/** Screen and keyboard of a terminal that runs in the Code host. */
export function TerminalView({ id, visible, toggle }: TerminalViewProps) {
  const screen = useRef<HTMLDivElement>(null);
  const shown = useRef<{ terminal: Terminal; fit: FitAddon }>(null);
  const newestToggle = useRef(toggle);
  useLayoutEffect(() => {
    newestToggle.current = toggle;
  });

  useEffect(() => {
    const box = screen.current;
    if (!box) return;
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
        newestToggle.current();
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
      if (name !== 'terminal.data' || !isRecord(event) || event.id !== id) return;
      if (typeof event.data === 'string' && event.data) feed.push(base64ToBytes(event.data));
    });
    const sizes = new ResizeObserver(() => {
      if (box.offsetParent) fit.fit();
    });
    sizes.observe(box);
    // At dusk the system may turn dark while the terminal is open.
    const scheme = matchMedia('(prefers-color-scheme: dark)');
    const recolour = () => {
      terminal.options.theme = readTheme();
    };
    scheme.addEventListener('change', recolour);
    shown.current = { terminal, fit };
    return () => {
      scheme.removeEventListener('change', recolour);
      sizes.disconnect();
      stop();
      terminal.dispose();
      shown.current = null;
    };
  }, [id]);

  useEffect(() => {
    if (!visible) return;
    shown.current?.fit.fit();
    shown.current?.terminal.focus();
  }, [visible, id]);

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
  return <div ref={screen} className="term-screen" hidden={!visible} onContextMenu={menu} />;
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
