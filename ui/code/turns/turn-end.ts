/*
 * Folds the messages of a turn into one record of how it stands, then lets the flags of the
 * session adjust it. turnEnd takes the messages in the given order: later ones replace the time
 * and the error, while the model stays the first one found. withSessionState works on that result
 * and returns a copy where it changes the error.
 */
import { NOTICE_PART } from '@varnok/desktop/shared/message-texts';
import type { SessionView } from '@varnok/desktop/shared/session-records';
import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { classifyChatError } from '@varnok/shell/errors/classify';
import { varnokModel } from '../records/messages';
import type { KeyedMessage } from './agent-work';
import type { TurnEnd } from './turn';

const OUTCOMES = ['succeeded', 'failed', 'interrupted'] as const;

/** How a turn stands: its time, model, changed files, outcome and failure. */
export function turnEnd(work: readonly KeyedMessage[]): TurnEnd {
  const end: TurnEnd = {};
  const edited = new Set<string>();
  for (const { raw } of work) {
    const time = isPlainObject(raw.time) ? raw.time : {};
    // The notice is spread last, so its text wins over a cause from the classification.
    const error = isPlainObject(raw.error) ? { ...classifyChatError(raw.error), ...causeIn(raw.content) } : undefined;
    if (raw.type === 'assistant') {
      if (typeof time.completed === 'number') end.finished = time.completed;
      for (const path of changedFiles(raw.snapshot)) edited.add(path);
      end.model ??= varnokModel(raw.model);
      // Assigned even when undefined: a later assistant message without an error clears an earlier
      // failure.
      end.error = error;
      end.failedMessage = error && optionalString(raw.id);
      continue;
    }
    const outcome = OUTCOMES.find((name) => name === raw.outcome);
    if (!outcome) continue;
    end.outcome = outcome;
    if (typeof time.created === 'number') end.finished = time.created;
    // Any other outcome clears the error. After a failure, a specific error is kept; a missing or
    // unknown one is filled from this message, whose fields win.
    if (outcome !== 'failed') end.error = undefined;
    else if (!end.error || end.error.kind === 'unknown') end.error = { kind: 'unknown', ...end.error, ...error };
  }
  if (edited.size > 0) end.edited = [...edited];
  return end;
}

/** The Code host writes it into the message that failed. */
function causeIn(content: unknown): { cause?: string } {
  const notice = Array.isArray(content) && content.find((part) => isPlainObject(part) && part.id === NOTICE_PART);
  return notice && typeof notice.text === 'string' ? { cause: notice.text } : {};
}

function changedFiles(snapshot: unknown): string[] {
  const files = isPlainObject(snapshot) ? snapshot.files : undefined;
  return Array.isArray(files) ? files.filter((file) => typeof file === 'string') : [];
}

type SessionFlags = Pick<SessionView, 'retrying' | 'compacting' | 'compactionFailed' | 'executionFailed'>;

/** The newest turn also shows what became of the session as a whole. */
export function withSessionState(end: TurnEnd, flags: SessionFlags): TurnEnd {
  // The order is the precedence: an interrupted turn stays as it is, running retries or compaction
  // hide the error, and a failed compaction replaces it.
  if (end.outcome === 'interrupted') return end;
  if (flags.retrying || flags.compacting) return { ...end, error: undefined };
  if (flags.compactionFailed) return { ...end, error: { kind: 'compact' } };
  // A more specific error is kept, and a turn that succeeded is left alone.
  if (flags.executionFailed && end.outcome !== 'succeeded') return { ...end, error: end.error ?? { kind: 'unknown' } };
  return end;
}
