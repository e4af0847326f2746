import { errorCode } from '@varnok/common/error-code';
import { ModelError } from '@varnok/common/model-errors';
import type { Failure } from '@varnok/desktop/shared/session-records';
import { messageOf } from '@varnok/desktop/shared/values';
import type { Session } from '../sessions/session';

/** Why a turn ended without its answer. */
export interface TurnFailure {
  /** For people: what happened and what to do. */
  sentence: string;
  /** What the session keeps; the page picks its words and whether to offer Resume by it. */
  failure: Failure;
  /** It was not the model's reply that failed. */
  outside: boolean;
}

export function readFailure(error: unknown): TurnFailure {
  if (error instanceof ModelError) return { sentence: error.message, failure: error.failure, outside: false };
  const code = errorCode(error);
  const sentence =
    code === 'ENOSPC'
      ? 'The disk is full, so the task had to stop. Free some space, then resume it.'
      : code === 'EACCES' || code === 'EPERM' || code === 'EROFS'
        ? 'Varnok can’t write into its own folder, so the task had to stop. Check the folder’s permissions.'
        : `The task had to stop: ${messageOf(error)}`;
  return { sentence, failure: { code: 'varnok_unknown', message: sentence }, outside: true };
}

/** The conversation was longer than the model can read. */
export const isOverflow = (error: unknown) =>
  error instanceof ModelError && error.failure.type === 'provider.context-overflow';

/** Waits before a failed request to the model is made again. */
const RETRY_MS = [500, 2000, 5000];
/** A goal is left alone for hours, and a server may well be away for some minutes of them. */
const GOAL_MS = [...RETRY_MS, 10_000, 20_000, 40_000, 60_000, 60_000, 60_000];
/** A limit on requests often counts by the minute. */
const BUSY_MS = [1000, 4000, 10_000, 20_000, 40_000];
const MAX_RETRY_MS = 120_000;

/** How long to wait before the next attempt; undefined when there should be none. */
export function retryPause(error: unknown, attempt: number, { records }: Session): number | undefined {
  if (!(error instanceof ModelError) || !error.passing) return undefined;
  const usual = error.failure.type === 'provider.rate-limit' ? BUSY_MS : RETRY_MS;
  const pause = (records.goal?.status === 'active' ? GOAL_MS : usual)[attempt];
  return pause && Math.min(error.retryAfterMs ?? pause, MAX_RETRY_MS);
}

/** The host ended in the middle of a task, which can go on from there. */
export const CUT_OFF: Failure = {
  type: 'provider.transport',
  code: 'varnok_interrupted',
  message: 'The response was interrupted. Try again.',
};
