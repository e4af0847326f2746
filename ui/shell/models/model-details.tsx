/*
 * Shows the ratings of a model, which are fetched when the details appear, beside the facts its
 * entry already holds. The hook turns the request into `ratings`, `failed` and `retry`; until an
 * answer comes the scores are dashes and the group is marked busy.
 */
import type { ModelEntry } from '@varnok/desktop/shared/code-records';
import type { ModelRatings, RatingKey } from '@varnok/desktop/shared/service-records';
import { isRecord } from '@varnok/desktop/shared/values';
import { useEffect, useState } from 'react';
import { Icon, type IconName } from '../kit/icon';
import { requestJson } from '../lib/request-json';

const RATINGS: readonly (readonly [key: RatingKey, label: string, icon: IconName])[] = [
  ['coding', 'Coding', 'code'],
  ['reasoning', 'Reasoning', 'lightbulb'],
  ['speed', 'Speed', 'zap'],
  ['usage', 'Cost', 'circle-dollar-sign'],
];

type Ratings = ModelRatings['ratings'];

/** How a model was rated; nothing until that is known. */
function useModelRatings(id: string) {
  const [ratings, setRatings] = useState<Ratings | null>(null);
  const [failed, setFailed] = useState(false);
  const [attempt, setAttempt] = useState(0);
  useEffect(() => {
    // One controller for each request: the cleanup aborts it when the component goes, the id
    // changes or a retry begins.
    const asking = new AbortController();
    const { signal } = asking;
    const read = async () => {
      // Encoding keeps an id with a slash in one path segment: "a/b" becomes "a%2Fb".
      const answer = await requestJson(`/api/chat/models/${encodeURIComponent(id)}/ratings`, { signal, failure: '' });
      // An answer of the wrong shape takes the same path as a failed request.
      if (!isRecord(answer) || !isRecord(answer.ratings)) throw new Error('No ratings.');
      if (!signal.aborted) setRatings(answer.ratings);
    };
    // An aborted request rejects too, but that is no failure to report.
    read().catch(() => signal.aborted || setFailed(true));
    return () => asking.abort();
    // oxlint-disable-next-line react/exhaustive-deps -- a retry asks again
  }, [id, attempt]);
  // Raising `attempt` is what runs the effect again, as the id stays the same. Clearing `failed`
  // hides the message and marks the group busy meanwhile.
  const retry = () => {
    setFailed(false);
    setAttempt(attempt + 1);
  };
  return { ratings, failed, retry };
}

/**
 * Undefined, zero and negative counts give nothing, which is shown as a dash; 200000 reads
 * "200,000" in every locale.
 */
const tokens = (count: number | undefined) => (count && count > 0 ? count.toLocaleString('en-US') : undefined);

/** What a model is good at, and what it can take. */
export function ModelDetails({ model }: { model: ModelEntry }) {
  const { ratings, failed, retry } = useModelRatings(model.id);
  const context = tokens(model.context);
  return (
    <>
      <div className="model-ratings" role="group" aria-label="Model ratings" aria-busy={!ratings && !failed}>
        {RATINGS.map(([key, label, icon]) => {
          // A single rating may be missing from an answer that loaded. Only undefined becomes a
          // dash, so a score of 0 still reads 0/10.
          const score = ratings?.[key]?.score;
          return (
            <span key={key}>
              <b>
                <Icon name={icon} size={14} /> {score ?? '—'}
                {score !== undefined && <small>/10</small>}
              </b>
              {label}
            </span>
          );
        })}
      </div>
      {failed && (
        <p className="model-ratings-failed" role="status">
          Ratings unavailable.
          <button type="button" className="button low" onClick={retry}>
            Retry
          </button>
        </p>
      )}
      <dl>
        <div>
          <dt>Context window</dt>
          <dd>
            {context ? (
              <>
                <strong>{context}</strong> tokens
              </>
            ) : (
              '—'
            )}
          </dd>
        </div>
        <Capability name="Vision" icon="eye" has={model.vision} />
        <Capability name="Tools" icon="wrench" has={model.tools} />
      </dl>
    </>
  );
}

/**
 * An entry that doesn't say whether it has a capability counts as not having it.
 */
function Capability({ name, icon, has = false }: { name: string; icon: IconName; has: boolean | undefined }) {
  return (
    <div>
      <dt>
        <Icon name={icon} size={14} />
        {name}
      </dt>
      <dd>
        <Icon name={has ? 'check' : 'minus'} size={14} />
        <span className="unseen">{has ? 'Supported' : 'Not supported'}</span>
      </dd>
    </div>
  );
}
