/*
 * Measures the chat sidebar with a history of a chosen length: first the work when one row moves
 * to the top, then the work for each step of dragging the sidebar's edge. Rows count their own
 * drawing through a getter on the title, and `show` reaches into the mounted screen to change its
 * list.
 */
import '@varnok/shell/tokens.css';
import '@varnok/shell/base.css';
import '@varnok/shell/kit/kit.css';
import { LayoutContext } from '@varnok/shell/layout/layout-context';
import { ChatSidebar } from '@varnok/shell/sidebar/chat-sidebar';
import type { HistoryEntry } from '@varnok/shell/sidebar/recency';
import { useState } from 'react';
import { createRoot } from 'react-dom/client';
import { frames, workOf } from './moments';

/** Rows drawn since they were last counted. */
let drawn = 0;

/**
 * `age` is in hours before now, so 0 is the newest. Don't spread or copy an entry: that would read
 * the title, raise the count and leave a plain value in the copy.
 */
function entry(id: string, age: number): HistoryEntry {
  const title = `What to ask the accountant about ${id}`;
  const made = { id, title, updated_at: new Date(Date.now() - age * 3_600_000).toISOString() };
  // Only the drawing of a row reads its title.
  return Object.defineProperty(made, 'title', {
    get: () => {
      drawn += 1;
      return title;
    },
  });
}

const ignore = () => undefined;
const layout = { visible: true, leaving: false, navigate: ignore, switchProduct: ignore, created: ignore };
const manage = { rename: ignore, remove: ignore };
let show: (list: readonly HistoryEntry[]) => void = ignore;

function Screen({ first }: { first: readonly HistoryEntry[] }) {
  const [list, setList] = useState(first);
  // Hands the state setter out of the component; until the first render `show` does nothing.
  show = setList;
  return (
    <LayoutContext value={layout}>
      <div style={{ display: 'flex', height: '100vh' }}>
        <ChatSidebar
          {...{ list, manage, name: 'Ines Falk', image: null, id: 'r0', busy: false }}
          open={ignore}
          settings={ignore}
          switchProduct={ignore}
        />
        <main style={{ flex: 1 }}>What the models say. </main>
      </div>
    </LayoutContext>
  );
}

async function measure(rows: number, steps: number) {
  const list = Array.from({ length: rows }, (_, at) => entry(`r${at}`, at));
  createRoot(document.body.appendChild(document.createElement('div'))).render(<Screen first={list} />);
  await frames(60);

  // The answer in an older conversation brings it to the top.
  const moved = list.at(-1)?.id ?? '';
  // Cleared right before the change, so that the first drawing of the list is not counted.
  drawn = 0;
  // Only the moved row is a new object; the others keep their identity, so a row that compares its
  // entry can tell that nothing changed.
  const answered = await workOf(() => show([entry(moved, 0), ...list.slice(0, -1)]));
  const redrawn = drawn;

  const edge = document.querySelector('[role="separator"]');
  if (!edge) throw new Error('The sidebar has no edge');
  // The browser knows no active pointer with id 1, as these events are made by script, and the
  // real method would throw.
  edge.setPointerCapture = ignore;
  const send = (type: string, clientX: number) =>
    edge.dispatchEvent(new PointerEvent(type, { bubbles: true, clientX, pointerId: 1 }));
  send('pointerdown', 264);
  const widths: number[] = [];
  // The pointer runs from 210 to 357 in steps of 3, then jumps back to 210 on the 51st move.
  for (let at = 0; at < steps; at += 1) widths.push(await workOf(() => send('pointermove', 210 + (at % 50) * 3)));
  send('pointerup', 264);
  return { answered, redrawn, widths };
}

Object.assign(window, { measure });
