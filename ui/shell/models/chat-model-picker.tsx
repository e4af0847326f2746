/*
 * Lets the user choose the model for Chat, or Auto with a priority, and tune the effort of a
 * chosen model. The parent owns the settings; each render derives the model, its levels and the
 * effective effort from them, and changes go back as functions of the previous settings. The list
 * on the left only reports an id, and what stands on the right depends on whether that id is Auto
 * or a known model. The picker itself keeps just whether it is open and which level was last used
 * for each model, and both are lost when it unmounts.
 */
import { type ModelEntry, PRIORITY_PROFILES } from '@varnok/desktop/shared/code-records';
import type { ChatSelection } from '@varnok/desktop/shared/service-records';
import { type KeyboardEvent, useEffect, useId, useRef, useState } from 'react';
import { Icon } from '../kit/icon';
import { SearchField } from '../kit/search-field';
import { stepFocus } from '../lib/step-focus';
import { useOutsidePress } from '../lib/use-outside-press';
import { EffortRail } from './effort-rail';
import { EFFORT_LEVELS, effortLabel, priorityProfileTexts } from './efforts';
import { ModelFamilyIcon } from './families';
import { ModelDetails } from './model-details';
import { groupByFamily, searchModels } from './model-groups';
import { modelName } from './model-name';
import './chat-model-picker.css';

interface ModelPickerProps {
  /**
   * The effort in here may be one that the current model doesn't offer; it is then treated as the
   * default.
   */
  settings: ChatSelection;
  /**
   * Takes a function, so that a change of one field keeps whatever else has changed in the
   * meantime.
   */
  setSettings: (change: (before: ChatSelection) => ChatSelection) => void;
  models: readonly ModelEntry[];
  /** The draft holds pictures. */
  hasImages: boolean;
  disabled: boolean;
  /** There may be new models. */
  onOpen?: () => void;
}

/** Levels in their usual order, then those that only this model has. */
export function effortsOf({ efforts = [] }: Pick<ModelEntry, 'efforts'>): string[] {
  const known = EFFORT_LEVELS.filter((level) => efforts.includes(level));
  // A set keeps the first place of each value, so the known levels stay in front and duplicates
  // go: high, default, odd, low becomes low, high, odd. "default" is no step of the scale; it has
  // its own switch.
  return [...new Set([...known, ...efforts])].filter((level) => level !== 'default');
}

/** Which model answers in Chat: its left side chooses, its right side explains and tunes. */
export function ModelPicker(props: ModelPickerProps) {
  const { settings, setSettings, models, hasImages, disabled, onOpen } = props;
  // Ties the trigger to its popover and each priority to its description, without clashes between
  // two pickers.
  const id = useId();
  const [isOpen, setOpen] = useState(false);
  const picker = useRef<HTMLDivElement>(null);
  const trigger = useRef<HTMLButtonElement>(null);
  /** The level last chosen for each model, for when its default is left again. */
  const [levels, setLevels] = useState<ReadonlyMap<string, string>>(new Map());
  // The ref includes the trigger, so a press on that is not an outside press and its own click
  // handler does the closing.
  useOutsidePress(picker, isOpen, () => setOpen(false));

  const isAuto = settings.model === 'auto';
  // Undefined for Auto, and also for an id that is not in the list. In the second case the right
  // side stays empty.
  const model = models.find((entry) => entry.id === settings.model);
  const efforts = model ? effortsOf(model) : [];
  // Only the view falls back to the default; the stored effort stays until something is chosen.
  const effort = efforts.includes(settings.effort) ? settings.effort : 'default';

  const choose = (next: string) => {
    // Choosing the current model again must not reset its effort. Another model may lack the
    // present level, so a real change goes back to the default.
    if (next !== settings.model) setSettings((before) => ({ ...before, model: next, effort: 'default' }));
  };
  const setEffort = (next: string) => {
    // Switching to the default remembers the level being left: from "high", the map gets "high"
    // and the settings get "default". If the default already counts, there is nothing to remember
    // and an earlier entry stays.
    const explicit = next === 'default' ? effort : next;
    if (explicit !== 'default') setLevels(new Map(levels).set(settings.model, explicit));
    setSettings((before) => ({ ...before, effort: next }));
  };
  const keys = (event: KeyboardEvent) => {
    // An Escape that a control inside has already used doesn't close the picker.
    if (!isOpen || event.defaultPrevented || event.key !== 'Escape') return;
    event.preventDefault();
    // Keeps the same key from also reaching handlers of the elements around the picker.
    event.stopPropagation();
    setOpen(false);
    // The focused element may vanish with the popover, so the focus goes back to the trigger.
    trigger.current?.focus();
  };

  const name = isAuto ? 'Auto' : modelName(settings.model, models);
  // Auto has no effort of its own; the chip shows its priority instead.
  const level = effortLabel(isAuto ? settings.profile : effort);
  return (
    <div ref={picker} className="chat-model-picker" onKeyDown={keys}>
      <button
        ref={trigger}
        type="button"
        className="chip"
        aria-label="Choose model"
        aria-description={`${name} ${level}`}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        aria-controls={isOpen ? id : undefined}
        data-tooltip={name}
        data-tooltip-overflow=""
        disabled={disabled}
        onClick={() => {
          setOpen(!isOpen);
          // Here `isOpen` is still the value before the click, so this runs on opening and not on
          // closing.
          if (!isOpen) onOpen?.();
        }}
      >
        <ModelFamilyIcon model={settings.model} />
        <strong className="cut" data-tooltip-label="">
          {name}
        </strong>
        <small>{level}</small>
      </button>
      {isOpen && (
        <div id={id} className="popover chat-models" role="dialog" aria-label="Models">
          <ModelChoices current={settings.model} {...{ models, hasImages, disabled, choose }} />
          <div className="model-facts">
            {model && (
              <>
                <header data-tooltip={model.name} data-tooltip-overflow="">
                  <ModelFamilyIcon model={model.id} />
                  <span className="cut" data-tooltip-label="">
                    {model.name}
                  </span>
                </header>
                <ModelDetails key={model.id} model={model} />
                <EffortChoice
                  {...{ efforts, effort, disabled, setEffort }}
                  remembered={levels.get(model.id) ?? efforts[0]}
                />
              </>
            )}
            {isAuto && (
              <>
                <header>Auto priority</header>
                <div className="model-priorities">
                  {PRIORITY_PROFILES.map((profile) => (
                    <button
                      key={profile}
                      type="button"
                      className="row tall"
                      aria-label={effortLabel(profile)}
                      aria-describedby={`${id}-${profile}`}
                      aria-pressed={profile === settings.profile}
                      disabled={disabled}
                      onClick={() => setSettings((before) => ({ ...before, profile }))}
                    >
                      <span className="cut">
                        <strong>{effortLabel(profile)}</strong>
                        <small id={`${id}-${profile}`}>{priorityProfileTexts[profile]}</small>
                      </span>
                      {profile === settings.profile && <Icon name="check" />}
                    </button>
                  ))}
                </div>
              </>
            )}
          </div>
        </div>
      )}
    </div>
  );
}

interface ModelChoicesProps extends Pick<ModelPickerProps, 'models' | 'hasImages' | 'disabled'> {
  /**
   * The id of a model, or "auto".
   */
  current: string;
  choose: (id: string) => void;
}

/**
 * Mounted only while the picker is open, so each opening starts with an empty search.
 */
function ModelChoices({ current, models, hasImages, disabled, choose }: ModelChoicesProps) {
  const [search, setSearch] = useState('');
  const list = useRef<HTMLDivElement>(null);
  const query = search.trim().toLowerCase();
  const groups = searchModels(groupByFamily(models), query);
  // An empty query is part of every string, so Auto shows at first. It stays for "au" or "to" and
  // goes for "autos".
  const hasAuto = 'auto'.includes(query);

  // Runs once for each opening and brings the chosen row into view, scrolling no further than
  // needed.
  useEffect(() => {
    list.current?.querySelector('[aria-pressed="true"]')?.scrollIntoView({ block: 'nearest' });
  }, []);

  // A reason both disables the row and is shown in it. The current model can get one too, for
  // instance when a picture is added later; it then stays marked as chosen.
  const option = (id: string, name: string, reason?: string) => (
    <button
      key={id}
      type="button"
      className="row"
      aria-pressed={id === current}
      disabled={disabled || reason !== undefined}
      onClick={() => choose(id)}
    >
      <span className="model-mark">
        <ModelFamilyIcon model={id} />
      </span>
      <span className="cut">{name}</span>
      {reason && <small>{reason}</small>}
      {id === current && <Icon name="check" />}
    </button>
  );
  return (
    <div
      className="model-choices"
      onKeyDown={(event) => {
        // Read from the page at each key press, so the steps follow the search and skip disabled
        // rows.
        const rows = list.current?.querySelectorAll<HTMLElement>('.row:enabled') ?? [];
        // While an input method composes text, the arrow keys belong to it. Other keys keep their
        // usual effect unless the step has used them.
        if (!event.nativeEvent.isComposing && stepFocus([...rows], event.key)) event.preventDefault();
      }}
    >
      <SearchField
        className="head"
        label="Search models"
        clearLabel="Clear model search"
        autoFocus
        value={search}
        change={setSearch}
      />
      <div ref={list} className="model-options">
        {hasAuto && option('auto', 'Auto')}
        {groups.map((group) => (
          <section key={group.family}>
            <h3 className="heading">{group.family}</h3>
            {group.models.map((model) => option(model.id, model.name, reasonAgainst(model, hasImages)))}
          </section>
        ))}
        {!hasAuto && groups.length === 0 && (
          <p className="model-none" role="status">
            No models found.
          </p>
        )}
      </div>
    </div>
  );
}

/** Why a model can't answer. Every message may need a search, which is a tool. */
function reasonAgainst({ unavailable, vision, tools }: ModelEntry, hasImages: boolean): string | undefined {
  // The first reason that applies is the one shown, so an unavailable model says nothing about
  // pictures. A missing `vision` or `tools` counts as not supported.
  if (unavailable) return 'Unavailable';
  if (hasImages && !vision) return 'Does not support images';
  return tools ? undefined : 'Does not support web search';
}

interface EffortChoiceProps {
  /**
   * Without "default", which is why an empty list means there is nothing to tune.
   */
  efforts: readonly string[];
  /**
   * Either "default" or one of `efforts`.
   */
  effort: string;
  /** Where the scale stands while the model's default counts. */
  remembered: string | undefined;
  disabled: boolean;
  setEffort: (effort: string) => void;
}

/**
 * A switch for the default with a scale beside it. One level gives only the switch, and no levels
 * give just the word. When disabled, `inert` takes clicks and focus from both at once.
 */
function EffortChoice({ efforts, effort, remembered, disabled, setEffort }: EffortChoiceProps) {
  const isDefault = effort === 'default';
  // The level that counts once the default is left. A remembered level the model no longer offers
  // gives way to its first one, and without levels this is undefined.
  const explicit = remembered && efforts.includes(remembered) ? remembered : efforts[0];
  return (
    <section className="model-effort" inert={disabled}>
      <header>
        <strong>Effort</strong>
        {explicit ? (
          <span>
            Default
            <button
              type="button"
              className="switch"
              role="switch"
              aria-label="Default effort"
              aria-checked={isDefault}
              onClick={() => setEffort(isDefault ? explicit : 'default')}
            />
          </span>
        ) : (
          <span>Default</span>
        )}
      </header>
      {efforts.length > 1 && explicit && (
        <EffortRail
          name="Effort"
          values={efforts}
          value={isDefault ? explicit : effort}
          isDefault={isDefault}
          eager
          choose={setEffort}
        />
      )}
    </section>
  );
}
