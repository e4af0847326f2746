import type { ModelEntry, ModelProfile } from '@varnok/desktop/shared/code-records';
import { Icon } from '@varnok/shell/kit/icon';
import { SearchField } from '@varnok/shell/kit/search-field';
import { onFirstUse } from '@varnok/shell/lib/on-first-use';
import { stepFocus } from '@varnok/shell/lib/step-focus';
import { EffortRail } from '@varnok/shell/models/effort-rail';
import { priorityProfileTexts } from '@varnok/shell/models/efforts';
import { ModelFamilyIcon } from '@varnok/shell/models/families';
import { searchModels } from '@varnok/shell/models/model-groups';
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from 'react';
import { modelGroups, type Tuning, unusableReason } from '../workspace/model-list';

interface ModelListProps {
  current: string;
  models: readonly ModelEntry[];
  hasImages: boolean;
  choose: (model: ModelEntry | 'auto') => void;
  showInfo: (id: string) => void;
}

export function ModelList({ current, models, hasImages, choose, showInfo }: ModelListProps) {
  const [search, setSearch] = useState('');
  const [filter, setFilter] = useState<string>();
  const list = useRef<HTMLDivElement>(null);

  const groups = useMemo(() => modelGroups(models), [models]);
  const query = search.trim().toLowerCase();
  const family = groups.some((group) => group.family === filter) ? filter : undefined;
  const found = searchModels(groups, query, family);
  const hasAuto = family === undefined && 'auto'.includes(query);
  const columns = Math.max(2, Math.min(6, Math.ceil((groups.length + 1) / 2)));

  // oxlint-disable-next-line react/exhaustive-deps -- another search begins at the top
  useEffect(() => {
    list.current?.scrollTo({ top: 0 });
  }, [query, family]);

  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    if (event.nativeEvent.isComposing) return;
    const rows = [...event.currentTarget.querySelectorAll<HTMLElement>('.model-row > .row:enabled')];
    if (stepFocus(rows, event.key)) event.preventDefault();
  };

  return (
    <div className="model-list" onKeyDown={onKeyDown}>
      <SearchField
        className="head"
        label="Search models"
        clearLabel="Clear model search"
        value={search}
        change={setSearch}
      />
      {groups.length > 0 && (
        <div
          className="model-families"
          role="group"
          aria-label="Model families"
          style={{ gridTemplateColumns: `repeat(${columns}, 1fr)` }}
        >
          <button type="button" className="chip" aria-pressed={!family} onClick={() => setFilter(undefined)}>
            All
          </button>
          {groups.map((group) => (
            <button
              key={group.family}
              type="button"
              className="chip"
              aria-label={group.family}
              data-tooltip={group.family}
              aria-pressed={group.family === family}
              onClick={() => setFilter(group.family)}
            >
              {group.family === 'Other models' ? '…' : <ModelFamilyIcon model={group.models[0]?.id ?? ''} />}
            </button>
          ))}
        </div>
      )}
      <div className="model-rows" role="group" aria-label="Models" ref={list}>
        {hasAuto && (
          <ModelRow
            id="auto"
            name="Auto"
            isCurrent={current === 'auto'}
            choose={() => choose('auto')}
            info={showInfo}
          />
        )}
        {found.map((group) => (
          <section key={group.family}>
            {!family && <h3 className="heading">{group.family}</h3>}
            {group.models.map((model) => (
              <ModelRow
                key={model.id}
                id={model.id}
                name={model.name}
                isCurrent={model.id === current}
                reason={unusableReason(model, hasImages)}
                choose={() => choose(model)}
                info={showInfo}
              />
            ))}
          </section>
        ))}
        {!hasAuto && found.length === 0 && (
          <p className="offers-note" role="status">
            No models found.
          </p>
        )}
      </div>
    </div>
  );
}

interface ModelRowProps {
  id: string;
  name: string;
  isCurrent: boolean;
  /** Why it can't be chosen. */
  reason?: string;
  choose: () => void;
  info: (id: string) => void;
}

function ModelRow({ id, name, isCurrent, reason, choose, info }: ModelRowProps) {
  return (
    <div className="model-row" data-tooltip={reason}>
      <button
        type="button"
        className="row"
        aria-pressed={isCurrent}
        disabled={reason !== undefined}
        data-tooltip={reason ? undefined : name}
        data-tooltip-overflow=""
        onClick={choose}
      >
        <ModelFamilyIcon model={id} />
        <span className="cut" data-tooltip-label="">
          {name}
        </span>
        {isCurrent && <Icon name="check" />}
      </button>
      <button type="button" className="icon-button" aria-label={`Information about ${name}`} onClick={() => info(id)}>
        <Icon name="info" size={14} />
      </button>
    </div>
  );
}

interface TuneViewProps {
  id: string;
  label: string;
  tuning: Tuning;
  /** What Reset goes back to. */
  standard: string | undefined;
  tune: (value: string) => void;
  /** Back to the list. */
  change: () => void;
  showInfo: () => void;
}

export function TuneView({ id, label, tuning, standard, tune, change, showInfo }: TuneViewProps) {
  const { values, value } = tuning;
  return (
    <>
      <header className="model-head">
        <button type="button" className="row" aria-label={`Change model, ${label}`} onClick={change}>
          <ModelFamilyIcon model={id} />
          <span className="cut">{label}</span>
          <Icon name="chevron-right" size={14} />
        </button>
        <button
          type="button"
          className="icon-button"
          aria-label="Model information"
          data-tooltip="Model information"
          onClick={showInfo}
        >
          <Icon name="info" />
        </button>
        <button
          type="button"
          className="icon-button"
          aria-label="Reset"
          data-tooltip="Reset"
          disabled={standard === undefined || value === standard}
          onClick={() => standard && tune(standard)}
        >
          <Icon name="rotate-ccw" />
        </button>
      </header>
      <EffortRail
        key={[id, ...values].join()}
        values={values}
        value={value}
        choose={tune}
        name={id === 'auto' ? 'Priority' : 'Effort'}
      />
    </>
  );
}

const compactNumber = onFirstUse(
  () => new Intl.NumberFormat('en-US', { notation: 'compact', maximumFractionDigits: 2 }),
);
const wholeNumber = onFirstUse(() => new Intl.NumberFormat('en-US'));

interface ModelInfoProps {
  model: ModelEntry | undefined;
  /** Of the model, or "auto". */
  id: string;
  profile: ModelProfile;
  back: () => void;
}

export function ModelInfoView({ model, id, profile, back }: ModelInfoProps) {
  return (
    <>
      <header className="model-head">
        <button type="button" className="icon-button" aria-label="Back" data-back="" onClick={back}>
          <Icon name="chevron-left" />
        </button>
        <ModelFamilyIcon model={id} />
        <strong className="cut">{id === 'auto' ? 'Auto' : (model?.name ?? id)}</strong>
      </header>
      <div className="model-info">
        {id === 'auto' && <p>{priorityProfileTexts[profile]}</p>}
        {model && (
          <dl>
            <TokenCount name="Context" count={model.context} />
            <TokenCount name="Max output" count={model.maxOutput} />
          </dl>
        )}
        {model?.vision && (
          <p>
            <Icon name="image" size={14} /> Images
          </p>
        )}
        {model?.tools && (
          <p>
            <Icon name="wrench" size={14} /> Tools
          </p>
        )}
      </div>
    </>
  );
}

function TokenCount({ name, count }: { name: string; count: number | undefined }) {
  if (!count) return null;
  return (
    <div>
      <dt>{name}</dt>
      <dd className="number" data-tooltip={`${wholeNumber().format(count)} tokens`}>
        {compactNumber().format(count)}
      </dd>
    </div>
  );
}
