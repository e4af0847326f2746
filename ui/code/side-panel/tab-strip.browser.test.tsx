import { settled, show } from '@varnok/shell/testing/show';
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { SidePanelTab } from '../workspace/panel-tabs';
import { TabStrip } from './tab-strip';

test('closing a tab by the middle button pastes nothing into the field that has the focus next', async () => {
  const tab: SidePanelTab = { id: 'one', kind: 'file', path: 'one' };
  const nothing = () => undefined;
  const place = await show(
    <>
      <input defaultValue="Hello" />
      <TabStrip
        state={{ open: true, tabs: [tab], active: 'one' }}
        shown
        id="panel"
        agents={[]}
        avatars={new Map()}
        select={nothing}
        close={() => place.querySelector('input')?.focus()}
        closeOthers={nothing}
      />
    </>,
  );
  const field = place.querySelector('input') as HTMLInputElement;
  await userEvent.tripleClick(field);
  await userEvent.keyboard('{End}');
  await userEvent.click(place.querySelector('[role="tab"]') as HTMLElement, { button: 'middle' });
  expect(document.activeElement).toBe(field);
  expect(field.value).toBe('Hello');
});

test('whoever closes a tab by the mouse goes on writing elsewhere', async () => {
  const tabs: SidePanelTab[] = [{ id: 'one', kind: 'file', path: 'one' }];
  const close = vi.fn();
  const others = { select: () => undefined, closeOthers: () => undefined, agents: [], avatars: new Map() };
  const place = await show(
    <>
      <input />
      <TabStrip state={{ open: true, tabs, active: 'one' }} shown id="panel" close={close} {...others} />
    </>,
  );
  const field = place.querySelector('input') as HTMLInputElement;
  field.focus();
  await userEvent.click(place.querySelector('[role="tab"]') as HTMLElement, { button: 'middle' });
  await userEvent.click(page.getByRole('button', { name: 'Close one' }));
  expect(close).toHaveBeenCalledTimes(2);
  expect(document.activeElement).toBe(field);
});

test('the tab in front stays in sight when its title comes', async () => {
  let name: (title: string) => void = () => undefined;
  function Strip() {
    const [title, setTitle] = useState('');
    name = setTitle;
    const files = ['one', 'two', 'three', 'four'].map((path): SidePanelTab => ({ id: path, kind: 'file', path }));
    const state = { url: 'http://a/', title, loading: false } as Extract<SidePanelTab, { kind: 'browser' }>['state'];
    const tabs: SidePanelTab[] = [...files, { id: 'page', kind: 'browser', url: 'http://a/', state }];
    const nothing = () => undefined;
    return (
      <div style={{ display: 'flex', width: 240 }}>
        <TabStrip
          state={{ open: true, tabs, active: 'page' }}
          shown
          id="panel"
          agents={[]}
          avatars={new Map()}
          select={nothing}
          close={nothing}
          closeOthers={nothing}
        />
      </div>
    );
  }
  const place = await show(<Strip />);
  const tab = place.querySelector('[aria-selected="true"]');
  const before = tab?.clientWidth ?? 0;
  await settled(() => name('A page with a long title'));
  expect(tab?.clientWidth).toBeGreaterThan(before + 20);
  await expect
    .poll(() => tab?.getBoundingClientRect().right)
    .toBeLessThanOrEqual(place.getBoundingClientRect().left + 241);
});
