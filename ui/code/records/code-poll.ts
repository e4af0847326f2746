import { code, failure } from '@varnok/shell/bridge';
import { shareEqual } from '@varnok/shell/lib/share-equal';
import { useEffect, useState } from 'react';

type PollMethod = 'session.diff' | 'session.goal' | 'session.children' | 'session.childView';

interface PollOptions {
  from?: string;
  to?: string;
  child?: string;
  /** Asks again after each answer. */
  refresh?: boolean;
  /** A new text asks again at once and keeps the last answer meanwhile. */
  revision?: string;
  enabled?: boolean;
}

/** The last good answer; `error` tells that a newer request failed. */
export interface PollAnswer {
  key: string;
  value: unknown;
  error?: string;
}

/** From one answer to the next question. */
const PAUSE = 1600;

/** The newest answers by key: what is shown again begins with what it showed last, and doesn't jump. */
const known = new Map<string, PollAnswer>();
const MOST_KNOWN = 30;

function remember(answer: PollAnswer) {
  known.delete(answer.key);
  known.set(answer.key, answer);
  const [oldest] = known.keys();
  if (known.size > MOST_KNOWN && oldest !== undefined) known.delete(oldest);
}

/** Asks the Code host for a session's side data, once or as long as the component shows. */
export function useCodePoll(
  method: PollMethod,
  folder: string | undefined,
  session: string | undefined,
  { from, to, child, refresh = false, revision = '', enabled = true }: PollOptions = {},
): PollAnswer | undefined {
  const key = JSON.stringify([method, folder, session, from, to, child]);
  const [answer, setAnswer] = useState<PollAnswer>();

  // oxlint-disable-next-line react/exhaustive-deps -- a new revision alone asks anew
  useEffect(() => {
    if (!enabled || !folder || !session) return;
    let live = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const ask = async () => {
      // Each method takes of these what it knows.
      const params = { directory: folder, session, from: from ?? '', to, child: child ?? '' };
      const reply = await code.call(method, params).then(
        (value: unknown) => ({ value }),
        (error: unknown) => ({ error: failure(error) }),
      );
      if (!live) return;
      const next = nextAnswer(known.get(key), key, reply);
      remember(next);
      setAnswer(next);
      if (refresh) timer = setTimeout(() => void ask(), PAUSE);
    };
    void ask();
    return () => {
      live = false;
      clearTimeout(timer);
    };
  }, [key, method, folder, session, from, to, child, refresh, revision, enabled]);

  // Another component may have asked the same since.
  return known.get(key) ?? (answer?.key === key ? answer : undefined);
}

/** Unchanged answers stay the same objects; a failure keeps the last good one. */
function nextAnswer(last: PollAnswer | undefined, key: string, reply: { value: unknown } | { error: string }) {
  if ('error' in reply) return last?.error === reply.error ? last : { key, value: last?.value, error: reply.error };
  const value = shareEqual(last?.value, reply.value);
  return last && !last.error && Object.is(value, last.value) ? last : { key, value };
}
