/*
 * Shows long sessions in the thread list and measures the work of opening them, streaming an
 * answer into them and letting them grow. `Session` hands its state setter out through the
 * module's `show`, so `measure` and `grow` can push events into the mounted list from outside
 * React. Each update is merged into the previous event with `applyViewPart`, then shown, and
 * `workOf` times both. `drawn` is shared with `countDrawing` and tells which turns were drawn
 * again.
 */
import { ThreadList } from '@varnok/code/thread/thread-list';
import { buildTurns } from '@varnok/code/turns/build-turns';
import { applyViewPart, type CodeViewEvent } from '@varnok/desktop/shared/session-records';
import '@varnok/shell/tokens.css';
import '@varnok/shell/base.css';
import '@varnok/shell/kit/kit.css';
import { useMemo, useState } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { answer, longSession, viewEvent } from '../long-session';
import { countDrawing, drawn } from './drawn-turns';
import { frames, workOf } from './moments';

/**
 * Does nothing until a `Session` has rendered; after that it belongs to the one that rendered
 * last, so `render` and some frames must come before any call.
 */
let show: (event: CodeViewEvent) => void = () => undefined;

const bookmark = { place: undefined };

function Session({ first }: { first: CodeViewEvent }) {
  const [event, setEvent] = useState(first);
  show = setEvent;
  const { view, working, directory } = event;
  const turns = useMemo(() => countDrawing(buildTurns(view, directory)), [view, directory]);
  const branch = useMemo(() => ({ directory, session: 's', children: [], avatars: new Map() }), [directory]);
  const ignore = () => undefined;
  return (
    <div className="pane" style={{ display: 'flex', flexDirection: 'column', height: '100vh', position: 'relative' }}>
      <ThreadList
        conversation="s"
        bookmark={bookmark}
        turns={turns}
        working={working}
        view={view}
        models={[]}
        openReview={ignore}
        actions={{ rewind: ignore, fork: ignore }}
        branch={branch}
      />
    </div>
  );
}

async function measure(turns: number, steps: number, updates: number) {
  let event = viewEvent(longSession(turns, steps));
  const newest = () => document.getElementById(`code-turn-msg_${turns - 1}`)?.querySelector('.answer');

  // The application already runs when a session is opened.
  const root = createRoot(document.body.appendChild(document.createElement('main')));
  // Small sessions warm up the code first. The differing keys make React mount each one anew
  // instead of updating the last.
  for (const size of [3, 5, 4]) {
    root.render(<Session key={size} first={viewEvent(longSession(size, size * 6))} />);
    await frames(30);
  }
  root.render(<Session key="long" first={event} />);
  let openFrames = 0;
  while (!newest()) {
    await frames(1);
    openFrames += 1;
  }
  await frames(60);

  // A new request, then its answer word by word, each as the host sends it.
  const asked = { type: 'user' as const, id: 'msg_new', text: 'And now?', time: { created: 1 } };
  event = applyViewPart(event, viewEvent([asked], {}, true));
  show(event);
  await frames(5);
  // Cleared once the new request has been drawn, so that what follows counts only drawing caused
  // by the streamed answer.
  drawn.clear();
  const words = Array.from({ length: 8 }, (_, at) => answer(at))
    .join('\n')
    .split(/(?<=\s)/);
  const work: number[] = [];
  for (let at = 1; at <= updates; at += 1) {
    const text = words.slice(0, at * 2).join('');
    const message = {
      type: 'assistant' as const,
      id: 'a_new',
      content: [{ type: 'text' as const, id: 't', text: '' }],
      time: {},
    };
    // Written as JSON outside the timed part but parsed inside it, since receiving a message
    // includes the parsing.
    const line = JSON.stringify(viewEvent([message], { liveText: { 'a_new:t': text } }, true));
    work.push(
      await workOf(() => {
        event = applyViewPart(event, JSON.parse(line));
        show(event);
      }),
    );
  }
  work.sort((a, b) => a - b);
  const redrawn = [...drawn.keys()].filter((id) => id !== 'msg_new').length;
  // With 100 updates the median is the entry at index 50 and p95 the one at index 95 of the sorted
  // times; with no updates both are 0.
  const at = (share: number) => work[Math.floor(updates * share)] ?? 0;
  return { openFrames, median: at(0.5), p95: at(0.95), redrawn };
}

let grown: Root | undefined;

/** Lets a session of so many turns grow by some more; answers the milliseconds of work that each of them took. */
async function grow(first: number, more: number): Promise<number[]> {
  grown?.unmount();
  const turns = first + more;
  // Turned round, the list can be cut from its front: the first `first * size` messages, turned
  // back, form the opening view, and each later slice of `size` is one turn. This needs every turn
  // to have equally many messages.
  const all = longSession(turns, turns * 6).reverse();
  const size = all.length / turns;
  let event = viewEvent(all.slice(0, first * size).reverse());
  const root = createRoot(document.body.appendChild(document.createElement('main')));
  root.render(<Session key="growing" first={event} />);
  await frames(30);
  const work: number[] = [];
  for (let turn = first; turn < turns; turn += 1) {
    let spent = 0;
    for (const message of all.slice(turn * size, (turn + 1) * size)) {
      const line = JSON.stringify(viewEvent([message], {}, message.type !== 'idle'));
      spent += await workOf(() => {
        event = applyViewPart(event, JSON.parse(line));
        show(event);
      });
    }
    work.push(spent);
    // People read, and models think.
    if (turn % 5 === 0) await new Promise((resolve) => setTimeout(resolve, 700));
  }
  grown = root;
  return work;
}

Object.assign(window, { measure, grow });
