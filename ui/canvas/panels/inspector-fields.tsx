import { Icon } from '@varnok/shell/kit/icon';
import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef } from 'react';
import { useCanvas } from '../state/canvas-state';
import { MIXED } from './inspector-targets';

export function InspectorSection({ id, title, children }: { id: string; title: string; children: ReactNode }) {
  return (
    <div className="cv-insp-sec" data-insp-group={id}>
      <h4 className="cv-insp-title">{title}</h4>
      {children}
    </div>
  );
}

interface TextFieldProps {
  readonly label: string;
  readonly value: string;
  /** Gets what was typed, when it is something else. What it doesn't take is gone from the field. */
  readonly commit: (text: string) => void;
  readonly hint?: string;
  readonly className?: string;
}

/** A line of text that looks like a value until it is used. */
export function InspectorTextInput({ label, value, commit, hint, className }: TextFieldProps) {
  const { live } = useCanvas();
  const input = useRef<HTMLInputElement>(null);
  const shown = useRef(value);
  // Somebody may be typing while an agent changes the value; what was only selected is selected again.
  useLayoutEffect(() => {
    const field = input.current;
    if (!field || value === shown.current) return;
    const isUntouched = field.value === shown.current;
    shown.current = value;
    if (!isUntouched) return;
    field.value = value;
    if (field === document.activeElement) field.select();
  }, [value]);

  const leave = () => {
    const field = input.current;
    if (!field) return;
    const text = field.value.trim();
    field.value = shown.current;
    if (text !== shown.current && text !== MIXED) commit(text);
  };
  const pressKey = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.preventDefault();
    event.stopPropagation();
    if (event.key === 'Escape' && input.current) input.current.value = shown.current;
    // The keys are the canvas's again.
    live.focusStage(true);
  };
  return (
    <input
      ref={input}
      className={className}
      aria-label={label}
      defaultValue={value}
      spellCheck={false}
      autoComplete="off"
      data-tooltip={hint ?? value}
      data-tooltip-overflow={hint ? undefined : ''}
      onFocus={(event) => event.currentTarget.select()}
      onKeyDown={pressKey}
      onBlur={leave}
    />
  );
}

/** "42,5" is the same number. In "1,200" the comma may mean thousands. */
const withDecimalPoint = (text: string) => text.replace(/^([+-]?\d+),(\d\d?(?:[a-z]+|%)?)$/i, '$1.$2');

/** `wide` fields have a line of their own; `long` ones in a narrow dock. */
export function InspectorField({
  room,
  commit,
  ...field
}: Omit<TextFieldProps, 'className'> & { room?: 'wide' | 'long' }) {
  return (
    // oxlint-disable-next-line label-has-associated-control -- it is inside
    <label className={`cv-field ${room ?? ''}`}>
      <span className="cut">{field.label}</span>
      <InspectorTextInput {...field} commit={(text) => commit(withDecimalPoint(text))} />
    </label>
  );
}

interface SelectProps<Option extends string> {
  readonly label: string;
  readonly value: string;
  readonly options: readonly Option[];
  readonly commit: (option: Option) => void;
  readonly room?: 'wide' | 'long';
}

export function InspectorSelect<Option extends string>({ label, value, options, commit, room }: SelectProps<Option>) {
  const { live } = useCanvas();
  const isByPointer = useRef(false);
  /** Who goes through the fields by keys stays here. The list takes the focus back when it closes. */
  const leave = () => isByPointer.current && window.setTimeout(() => live.focusStage());
  const isKnown = options.some((option) => option === value);
  return (
    <label className={`cv-field select ${room ?? ''}`}>
      <span className="cut">{label}</span>
      <select
        aria-label={label}
        value={value}
        onChange={({ target }) => {
          const option = options.find((one) => one === target.value);
          if (option !== undefined) commit(option);
          leave();
        }}
        onPointerDown={() => {
          isByPointer.current = true;
        }}
        onClick={({ target }) => target instanceof HTMLOptionElement && leave()}
        onKeyDown={({ target, key }) => {
          if (!(target instanceof HTMLOptionElement)) isByPointer.current = false;
          else if (key === 'Escape') leave();
        }}
      >
        {!isKnown && <option disabled>{value}</option>}
        {options.map((option) => (
          <option key={option}>{option}</option>
        ))}
      </select>
      <Icon name="chevron-down" />
    </label>
  );
}
