import type { ChatSendRequest } from '@varnok/desktop/shared/service-records';
import { Boundary } from '@varnok/shell/kit/boundary';
import { Icon } from '@varnok/shell/kit/icon';
import { DelayedStatus } from '@varnok/shell/kit/loading';
import { useApplicationLayout } from '@varnok/shell/layout/layout-context';
import { noteScroll, scrollToEnd } from '@varnok/shell/thread/following';
import { HoldPlace } from '@varnok/shell/thread/hold-place';
import { useLeftPlace, useLeftTurn } from '@varnok/shell/thread/left-place';
import { type TurnPlace, useShownTurns } from '@varnok/shell/thread/shown-turns';
import { memo, useEffect, useLayoutEffect, useRef } from 'react';
import { useChat, useChatState } from '../conversation/chat';
import { type ChatState, isEmpty } from '../conversation/chat-state';
import { Answer } from './answer';
import { nextTurns, type Turn } from './turns';
import { UserMessage } from './user-message';
import '@varnok/shell/thread/thread.css';
import './thread.css';

/** The messages, or what stands in their place. */
export function ChatThread() {
  const place = useChatState((state) => (state.loading ? 'loading' : isEmpty(state) ? 'empty' : 'thread'));
  if (place === 'empty') return <Greeting />;
  if (place === 'thread') return <Messages />;
  return (
    <section className="thread" aria-label="Messages">
      <DelayedStatus className="turns chat-loading">Loading chat…</DelayedStatus>
    </section>
  );
}

function Greeting() {
  const { conversations } = useChat();
  const ended = useChatState((state) => state.ended);
  const temporary = useChatState(({ snapshot }) => snapshot?.conversation.temporary ?? false);
  return (
    <section className="greeting" aria-label="Messages">
      <Icon name={ended || temporary ? 'ghost' : 'varnok'} />
      {ended ? (
        <>
          <h2>This temporary chat has ended.</h2>
          <button type="button" className="button primary" onClick={() => void conversations.openConversation(null)}>
            New chat
          </button>
        </>
      ) : (
        <h2>{temporary ? 'Temporary chat' : 'What would you like to explore?'}</h2>
      )}
    </section>
  );
}

const NO_MESSAGES: [] = [];

function Messages() {
  const { following, bookmark } = useChat();
  const { visible } = useApplicationLayout();
  const reading = { conversation: useChatState(({ id }) => id ?? ''), bookmark };
  const messages = useChatState(({ snapshot }) => snapshot?.messages ?? NO_MESSAGES);
  const sending = useChatState(unseenSend);
  const scroller = useRef<HTMLElement>(null);
  const list = useRef<HTMLDivElement>(null);
  const turns = useRef<readonly Turn[]>([]);
  turns.current = nextTurns(turns.current, messages);
  const ids = turns.current.map(({ asked }) => asked.id);
  const leftTurn = useLeftTurn(reading);
  useLeftPlace(reading, scroller, list, following, visible);
  const { placeOf, look } = useShownTurns(sending ? [...ids, sending.key] : ids, scroller, list, leftTurn);

  useEffect(() => {
    const area = scroller.current;
    if (!area || !list.current) return;
    const scrolled = () => {
      noteScroll(following, area);
      look();
    };
    area.addEventListener('scroll', scrolled, { passive: true });
    // Pictures and colours come later than the text, and the composer grows.
    const sizes = new ResizeObserver(() => {
      if (following.current) scrollToEnd(following, area);
      look();
    });
    sizes.observe(area);
    sizes.observe(list.current);
    return () => {
      area.removeEventListener('scroll', scrolled);
      sizes.disconnect();
    };
  }, [following, look]);

  // Out of sight an element forgets how far it was scrolled.
  useLayoutEffect(() => {
    const area = scroller.current;
    if (!visible || !area) return;
    if (following.current) scrollToEnd(following, area);
    else area.scrollTop = following.top;
  }, [visible, following]);

  return (
    <HoldPlace scroller={scroller} following={following} settled={NOTHING}>
      <section ref={scroller} className="thread" aria-label="Messages" tabIndex={-1}>
        <div ref={list} className="turns">
          {turns.current.map((turn) => (
            <TurnSlot key={turn.asked.id} turn={turn} {...placeOf(turn.asked.id)} />
          ))}
          {sending && <PendingSend key={sending.key} request={sending} />}
        </div>
      </section>
    </HoldPlace>
  );
}

const NOTHING = () => {};

/** The message on its way, as long as the conversation doesn't have it. */
function unseenSend({ composer: { pending }, snapshot }: ChatState) {
  return pending && snapshot?.messages.some(({ send_key }) => send_key === pending.key) ? null : pending;
}

/** A turn, or its empty place while it is far from what is seen. */
const TurnSlot = memo(function TurnSlot({ turn, height }: { turn: Turn } & TurnPlace) {
  const { asked, answer, versions, introduces } = turn;
  const shown = height === undefined;
  return (
    <section data-turn={asked.id} className={shown ? 'turn' : 'turn waiting'} style={{ height }}>
      {shown && (
        <Boundary name="This turn">
          <UserMessage message={asked} />
          {answer && <Answer message={answer} versions={versions} introduces={introduces} />}
        </Boundary>
      )}
    </section>
  );
});

function PendingSend({ request: { text, retry } }: { request: ChatSendRequest }) {
  const busy = useChatState((state) => state.busy);
  return (
    <section className="turn">
      <article className="request" data-role="user">
        <p>{text || (retry === undefined ? 'Message with attachments' : 'Retrying response')}</p>
      </article>
      <p className="delivery" role="status">
        {busy ? 'Sending…' : 'Delivery not confirmed. Reconnect or retry this same send.'}
      </p>
    </section>
  );
}
