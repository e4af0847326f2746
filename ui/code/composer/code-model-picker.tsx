/*
 * Shows the current model as a button and opens a popover with one of three views: the list, the
 * tuning of the current choice, or the details of a model. `view` and `info` hold what is open,
 * and `shown` is derived from them, with the details on top. Choices go to the parent, which owns
 * them, and come back as the `choice` prop. The popover measures its own place and moves the focus
 * whenever the view changes.
 */
import {
  type ModelChoice,
  type ModelEntry,
  type ModelProfile,
  PRIORITY_PROFILES,
} from '@varnok/desktop/shared/code-records';
import { oneOf } from '@varnok/desktop/shared/values';
import { useOutsidePress } from '@varnok/shell/lib/use-outside-press';
import { effortLabel } from '@varnok/shell/models/efforts';
import { ModelFamilyIcon } from '@varnok/shell/models/families';
import { modelName } from '@varnok/shell/models/model-name';
import {
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { useClosingByEscape } from '../workspace/closing-keys';
import { fitModelChoice, modelEfforts, tuningOf } from '../workspace/model-list';
import { ModelInfoView, ModelList, TuneView } from './model-views';
import './code-model-picker.css';

interface CodeModelPickerProps {
  choice: ModelChoice;
  setChoice: (choice: ModelChoice) => void;
  models: readonly ModelEntry[];
  /** The draft carries pictures. */
  hasImages: boolean;
}

type View = 'list' | 'tune';

/** The model of the conversation: Auto with a priority, or one model with an effort. */
export function CodeModelPicker({ choice, setChoice, models, hasImages }: CodeModelPickerProps) {
  // Undefined while the popover is closed.
  const [view, setView] = useState<View>();
  // Id of the model whose details lie over the view. Clearing it alone brings back the view below.
  const [info, setInfo] = useState<string>();
  const picker = useRef<HTMLDivElement>(null);
  const trigger = useRef<HTMLButtonElement>(null);
  // A ref, since it is only read when the popover moves the focus and needs no render.
  const byKeyboard = useRef(false);

  const id = choice.kind === 'auto' ? 'auto' : choice.id;
  // Undefined for Auto and for a chosen model that is not in the list.
  const model = models.find((entry) => entry.id === id);
  const label = id === 'auto' ? 'Auto' : modelName(id, models);
  const tuning = tuningOf(choice, model);
  // A choice without tuning has nothing to show in the tuning view, so the list takes its place,
  // for example when the model vanishes from `models`.
  const shown = info !== undefined ? 'info' : view === 'tune' && !tuning ? 'list' : view;

  const close = () => {
    setView(undefined);
    setInfo(undefined);
  };
  // For closing from inside the picker. A press outside uses plain `close`, which leaves the focus
  // where the user pressed.
  const closeToTrigger = () => {
    close();
    trigger.current?.focus();
  };

  /** Auto or a model; what can be tuned is tuned next. */
  const choose = (next: ModelEntry | 'auto') => {
    const profile = choice.profile ?? 'balanced';
    const chosen: ModelChoice =
      next === 'auto' ? { kind: 'auto', profile } : fitModelChoice({ kind: 'manual', id: next.id, profile }, models);
    // Choosing the current model again reports nothing: `chosen` is built without the effort
    // picked before, which would be lost.
    const isNew = (next === 'auto' ? 'auto' : next.id) !== id;
    if (isNew) setChoice(chosen);
    // One effort or none leaves nothing to tune, so the picker closes at once.
    if (next === 'auto' || modelEfforts(next).length >= 2) setView('tune');
    else closeToTrigger();
  };
  const tune = (value: string) => {
    // The value is an effort for a model and a priority for Auto. As it arrives as a plain string,
    // a priority is checked first and an unknown one ignored.
    if (choice.kind === 'manual') setChoice(fitModelChoice({ ...choice, effort: value }, models));
    else if (isProfile(value)) setChoice({ kind: 'auto', profile: value });
  };

  // Escape goes back one step at a time: from the details to the view below, from the list to the
  // tuning if there is one, and from there to the button. An Escape that a control inside has
  // already handled is left alone.
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || !view || event.defaultPrevented) return;
    // Prevented and stopped, so that handlers further out don't close something else with the same
    // key press.
    event.preventDefault();
    event.stopPropagation();
    if (info !== undefined) setInfo(undefined);
    else if (shown === 'list' && tuning) setView('tune');
    else closeToTrigger();
  };
  useOutsidePress(picker, view !== undefined, close);
  useClosingByEscape(view !== undefined, close);

  return (
    <div
      className="model-picker"
      ref={picker}
      onKeyDown={onKeyDown}
      onKeyDownCapture={() => {
        // Noted in the capture phase, before the button's own handler opens the popover, whose
        // effect then reads it.
        byKeyboard.current = true;
      }}
      onPointerDownCapture={() => {
        byKeyboard.current = false;
      }}
    >
      <button
        ref={trigger}
        type="button"
        className="chip"
        aria-label="Choose model"
        aria-description={tuning ? `${label} ${effortLabel(tuning.value)}` : label}
        aria-haspopup="dialog"
        aria-expanded={view !== undefined}
        data-tooltip={label}
        data-tooltip-overflow=""
        onClick={() => (view ? closeToTrigger() : setView(tuning ? 'tune' : 'list'))}
      >
        <ModelFamilyIcon model={id} />
        <span className="cut" data-tooltip-label="">
          {label}
        </span>
        {tuning && <small>{effortLabel(tuning.value)}</small>}
      </button>
      {shown && (
        <PickerPopover picker={picker} view={shown} byKeyboard={byKeyboard}>
          {shown === 'info' ? (
            <ModelInfoView
              model={models.find((entry) => entry.id === info)}
              id={info ?? 'auto'}
              profile={choice.profile ?? 'balanced'}
              back={() => setInfo(undefined)}
            />
          ) : shown === 'tune' && tuning ? (
            <TuneView
              id={id}
              label={label}
              tuning={tuning}
              standard={choice.kind === 'auto' ? 'balanced' : model?.defaultEffort}
              tune={tune}
              change={() => setView('list')}
              showInfo={() => setInfo(id)}
            />
          ) : (
            <ModelList current={id} models={models} hasImages={hasImages} choose={choose} showInfo={setInfo} />
          )}
        </PickerPopover>
      )}
    </div>
  );
}

/**
 * Narrows a plain string to a priority by looking it up in the known list.
 */
function isProfile(value: string): value is ModelProfile {
  return oneOf(PRIORITY_PROFILES, value) !== undefined;
}

const WIDTH = 284;
/** To the window's edges and to the composer. */
const GAP = 8;

interface PickerPopoverProps {
  picker: RefObject<HTMLElement | null>;
  view: string;
  /** How the picker was last used. */
  byKeyboard: RefObject<boolean>;
  children: ReactNode;
}

/** Stands on the composer, its right edge on the composer's. */
function PickerPopover({ picker, view, byKeyboard, children }: PickerPopoverProps) {
  const popover = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    const element = popover.current;
    const origin = picker.current;
    // Outside a composer dock, or in one without a marked anchor, the picker itself is the anchor.
    const anchor = origin?.closest('.composer-dock')?.querySelector('[data-picker-anchor]') ?? origin;
    if (!element || !origin || !anchor) return;
    // The place is measured in the window but set relative to the picker. In a window 1000 wide,
    // with the anchor's right at 980 and top at 600 and the picker's left at 700 and bottom at
    // 640, the left edge is 980 - 284 = 696. That gives left -4px, bottom 48px and a height of at
    // most 584px.
    const place = () => {
      const { right, top } = anchor.getBoundingClientRect();
      const from = origin.getBoundingClientRect();
      // A narrow window shrinks the popover: at 200 wide it gets 184 and starts at 8.
      const width = Math.min(WIDTH, window.innerWidth - 2 * GAP);
      const left = Math.max(GAP, Math.min(right, window.innerWidth - GAP) - width);
      Object.assign(element.style, {
        width: `${width}px`,
        left: `${left - from.left}px`,
        bottom: `${from.bottom - top + GAP}px`,
        maxHeight: `${Math.max(0, top - 2 * GAP)}px`,
      });
    };
    // Runs in the layout effect, so the popover is in place before it is first painted.
    place();
    const resized = new ResizeObserver(place);
    resized.observe(anchor);
    // The name of a new choice moves the button that the place is counted from.
    resized.observe(origin);
    window.addEventListener('resize', place);
    return () => {
      resized.disconnect();
      window.removeEventListener('resize', place);
    };
  }, [picker]);

  // With the keyboard the first control is next; a pointer needs no ring around it.
  useEffect(() => {
    const element = popover.current;
    const first = element?.querySelector<HTMLElement>('input, [data-back]');
    // The focus has to land inside in either case, because the picker hears Escape through its own
    // key handler only from within. The list focuses its first control even after a click, so that
    // typing can start at once.
    if (view !== 'list' && !byKeyboard.current) element?.focus({ preventScroll: true });
    else first?.focus({ preventScroll: true });
  }, [byKeyboard, view]);

  return (
    <div ref={popover} className="popover model-popover" role="dialog" aria-label="Choose model" tabIndex={-1}>
      {children}
    </div>
  );
}
