/*
 * Wraps the browser's range input so that callers get numbers instead of events. The value belongs
 * to the caller: a change is only reported, and the slider moves when the new value comes back.
 */
import { clampNumber } from '@varnok/desktop/shared/values';
import type { ComponentProps, CSSProperties } from 'react';
import './slider-field.css';

interface RangeInputProps extends Omit<ComponentProps<'input'>, 'type' | 'onChange'> {
  min: number;
  max: number;
  value: number;
  onValueChange: (value: number) => void;
}

/** A horizontal slider, filled up to its value. */
function RangeInput({ min, max, value, onValueChange, ...rest }: RangeInputProps) {
  // From 10 to 50, a value of 20 gives 0.25, so 25% is filled. An empty range gives 0 instead of
  // dividing by zero.
  const share = max > min ? clampNumber((value - min) / (max - min), 0, 1) : 0;
  return (
    <input
      {...rest}
      type="range"
      className="range"
      min={min}
      max={max}
      value={value}
      style={{ '--share': `${100 * share}%` } as CSSProperties}
      onChange={(event) => onValueChange(event.target.valueAsNumber)}
    />
  );
}

interface SliderFieldProps {
  label: string;
  min: number;
  max: number;
  step?: number;
  value: number;
  /** Spoken after the value. */
  unit: string;
  change: (value: number) => void;
}

export function SliderField({ label, step = 1, unit, change, ...range }: SliderFieldProps) {
  return (
    <RangeInput
      {...range}
      step={step}
      aria-label={label}
      aria-valuetext={`${range.value}${unit}`}
      onValueChange={change}
    />
  );
}
