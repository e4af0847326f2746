/*
 * Supplies the layout, controls and messages that settings pages are built from. A page passes a
 * value and a change callback to a control, which reports the wanted value and looks the same
 * until the page passes a new one. The segmented choice and the select share one shape of options,
 * pairs of a stored value and its text; the theme row joins such a choice to the theme hook.
 */
import type { KeyboardEvent, ReactNode } from 'react';
import { Icon } from '../kit/icon';
import { DelayedStatus } from '../kit/loading';
import { type Theme, useTheme } from '../theme';
import './rows.css';

/** Rows and controls of every settings page. The controls keep no state: a page passes what is stored. */

export function SettingsGroup({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <section className="settings-group">
      {title && <h2>{title}</h2>}
      {children}
    </section>
  );
}

export function SettingsRow(props: { title: ReactNode; text?: ReactNode; children?: ReactNode; part?: boolean }) {
  return (
    <div className={props.part ? 'setting part' : 'setting'}>
      <div>
        {props.title}
        {props.text && <div className="setting-text">{props.text}</div>}
      </div>
      {props.children}
    </div>
  );
}

interface Control<T> {
  /** Accessible name; usually the title of the row. */
  label: string;
  /**
   * Gets the value asked for, which isn't stored yet; a page that ignores it leaves the control as
   * it was.
   */
  change: (value: T) => void;
  disabled?: boolean;
}

export function SettingsSwitch({ on, label, change, disabled }: Control<boolean> & { on: boolean }) {
  return (
    <button
      type="button"
      className="switch"
      role="switch"
      aria-checked={on}
      aria-label={label}
      disabled={disabled}
      onClick={() => change(!on)}
    />
  );
}

type Options<T extends string> = readonly (readonly [value: T, text: string])[];
type Choice<T extends string> = Control<T> & { options: Options<T>; value: T };

/**
 * Only the chosen button has a tab index of 0, so the group is a single tab stop. The value must
 * be among the options, or Tab would reach none of them.
 */
export function SegmentedChoice<T extends string>({ options, value, label, change, disabled }: Choice<T>) {
  return (
    <div className="segments" role="radiogroup" aria-label={label} onKeyDown={chooseByArrow}>
      {options.map(([option, text]) => (
        <button
          type="button"
          role="radio"
          key={option}
          aria-checked={option === value}
          tabIndex={option === value ? 0 : -1}
          disabled={disabled}
          onClick={() => change(option)}
        >
          {text}
        </button>
      ))}
    </div>
  );
}

const steps = new Map([
  ['ArrowLeft', -1],
  ['ArrowUp', -1],
  ['ArrowRight', 1],
  ['ArrowDown', 1],
]);

/** As with the platform's own radio buttons: Tab leads to the chosen one, the arrows choose another. */
function chooseByArrow(event: KeyboardEvent<HTMLElement>) {
  const step = steps.get(event.key);
  // Keys outside the map, Tab among them, keep what the browser does with them.
  if (!step) return;
  // Without this an arrow key would scroll the page as well.
  event.preventDefault();
  const choices = [...event.currentTarget.querySelectorAll('button')];
  // Wraps at both ends, as at() counts negative positions from the back. With three choices, left
  // from the first gives (0 - 1) % 3 = -1, the last; right from the last gives (2 + 1) % 3 = 0,
  // the first.
  const next = choices.at((choices.findIndex((choice) => choice === event.target) + step) % choices.length);
  next?.focus();
  // Goes through the button's own click handler, so arrows and mouse choose in the same way.
  next?.click();
}

export function SettingsSelect<T extends string>({ options, value, label, change, disabled }: Choice<T>) {
  return (
    <span className="select">
      <select
        aria-label={label}
        value={value}
        disabled={disabled}
        onChange={(event) => {
          // The event holds a plain string; looking it up in the options gives back a value of
          // type T without a cast, and an unknown one is dropped.
          const chosen = options.find(([option]) => option === event.target.value);
          if (chosen) change(chosen[0]);
        }}
      >
        {options.map(([option, text]) => (
          <option key={option} value={option}>
            {text}
          </option>
        ))}
      </select>
      <Icon name="chevron-down" size={14} />
    </span>
  );
}

export function SettingsLoading({ children }: { children: ReactNode }) {
  return (
    <div className="setting loading">
      <DelayedStatus>{children}</DelayedStatus>
    </div>
  );
}

/** What went wrong, with a button for the way on where there is one. */
export function SettingsAlert({ children, action }: { children: ReactNode; action?: ReactNode }) {
  return (
    <div className="alert failed settings-alert" role="alert">
      <Icon name="circle-alert" />
      <p>{children}</p>
      {action}
    </div>
  );
}

/** In place of a page whose settings have not arrived: why they don't come, or that they are on their way. */
export function SettingsWait({ error, children }: { error: string; children: ReactNode }) {
  // An empty error means that nothing has failed so far.
  return error ? <SettingsAlert>{error}</SettingsAlert> : <SettingsLoading>{children}</SettingsLoading>;
}

const themes: Options<Theme> = [
  ['system', 'System'],
  ['light', 'Light'],
  ['dark', 'Dark'],
];

export function ThemeRow() {
  const [theme, setTheme] = useTheme();
  return (
    <SettingsRow title="Theme" text="System follows your device.">
      <SegmentedChoice options={themes} value={theme} label="Theme" change={setTheme} />
    </SettingsRow>
  );
}
