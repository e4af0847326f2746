import { useState } from 'react';
import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { bytesToBase64 } from '../lib/base64';
import { menuStore } from '../menu/menu-store';
import { settled, show } from '../testing/show';
import { bridge, raise } from '../testing/stub-bridge';
import { TerminalView } from './terminal-view';

let calls: [method: string, params: Record<string, unknown> | undefined][];
beforeEach(() => {
  calls = [];
  bridge.code.call = async (method, params) => {
    calls.push([method, params]);
  };
});

const sent = (method: string) => calls.filter(([name]) => name === method).map(([, params]) => params);
const output = (id: string, text: string) =>
  raise(bridge.code.onEvent, 'terminal.data', { id, data: bytesToBase64(new TextEncoder().encode(text)) });
const screenText = (box: Element | null) => box?.querySelector('.xterm-rows')?.textContent;

function Panel() {
  const [visible, setVisible] = useState(true);
  return (
    <>
      <button type="button" onClick={() => setVisible(!visible)}>
        Terminal
      </button>
      <div style={{ width: 500, height: 200 }}>
        <TerminalView id="one" visible={visible} toggle={() => setVisible(!visible)} />
      </div>
      <div style={{ width: 500, height: 200 }}>
        <TerminalView id="two" visible={false} toggle={() => {}} />
      </div>
    </>
  );
}

test('a terminal shows its own output and sends what is typed, except the keys of the workspace', async () => {
  const place = await show(<Panel />);
  const [one, two] = place.querySelectorAll('.term-screen');
  output('one', 'Grüße 漢');
  output('two', 'elsewhere');
  await expect.poll(() => screenText(one ?? null)).toContain('Grüße');
  expect(screenText(one ?? null)).not.toContain('elsewhere');

  await userEvent.keyboard('ls{Enter}{Control>}w{/Control}');
  expect(sent('terminal.write')).toEqual(['l', 's', '\r'].map((data) => ({ id: 'one', data })));
  await userEvent.keyboard('{Control>}j{/Control}');
  await expect.poll(() => one?.checkVisibility()).toBe(false);
  expect(sent('terminal.write')).toHaveLength(3);
  expect(two?.checkVisibility()).toBe(false);
});

test('its keys and its menu copy and paste without ending a program', async () => {
  const [copy, paste] = [vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue(), vi.fn(async () => undefined)];
  bridge.textMenu.run = paste;
  const place = await show(<Panel />);
  const screen = place.querySelector('.term-screen');
  output('one', 'word');
  await expect.poll(() => screenText(screen)).toContain('word');
  await userEvent.dblClick(place.querySelector('.xterm-screen') ?? place, { position: { x: 12, y: 8 } });
  await userEvent.keyboard('{Control>}{Shift>}CV{/Shift}{/Control}');
  expect(copy).toHaveBeenCalledExactlyOnceWith('word');
  expect(paste).toHaveBeenCalledExactlyOnceWith('paste');
  await userEvent.click(screen ?? place, { button: 'right' });
  expect(menuStore.getState()?.items).toMatchObject([
    { label: 'Copy', shortcut: 'Ctrl+Shift+C', disabled: false },
    { label: 'Paste', shortcut: 'Ctrl+Shift+V' },
  ]);
  expect(sent('terminal.write')).toEqual([]);
});

test('its size follows the box while it is shown, and what came meanwhile is there', async () => {
  const place = await show(<Panel />);
  const box = place.querySelector<HTMLElement>('.term-screen');
  const button = place.querySelector('button');
  await expect.poll(() => sent('terminal.resize').length).toBe(1);
  const [first] = sent('terminal.resize');

  await settled(() => button?.click());
  if (box?.parentElement) box.parentElement.style.width = '800px';
  output('one', 'while hidden');
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(sent('terminal.resize')).toHaveLength(1);

  await settled(() => button?.click());
  await expect.poll(() => sent('terminal.resize')).toHaveLength(2);
  expect(Number(sent('terminal.resize')[1]?.cols)).toBeGreaterThan(Number(first?.cols));
  await expect.poll(() => screenText(box)).toContain('while hidden');
  expect(box?.contains(document.activeElement)).toBe(true);
});
