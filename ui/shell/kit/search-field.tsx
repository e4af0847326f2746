import type { KeyboardEvent, Ref } from 'react';
import { Icon } from './icon';

interface SearchFieldProps {
  /** Of the field itself. */
  ref?: Ref<HTMLInputElement>;
  /** Name of the field, and what it shows while it is empty. */
  label: string;
  placeholder?: string;
  value: string;
  change: (value: string) => void;
  clearLabel?: string;
  /** Escape empties the field. In a pop-up it closes the pop-up instead. */
  clearOnEscape?: boolean;
  autoFocus?: boolean;
  className?: string;
  onKeyDown?: (event: KeyboardEvent<HTMLInputElement>) => void;
}

export function SearchField(props: SearchFieldProps) {
  const { ref, label, value, change, clearOnEscape, autoFocus, className, onKeyDown } = props;
  const { placeholder = label, clearLabel = 'Clear search' } = props;
  return (
    <label className={className ? `search ${className}` : 'search'}>
      <Icon name="search" />
      <input
        ref={ref}
        type="search"
        placeholder={placeholder}
        aria-label={label}
        autoFocus={autoFocus}
        value={value}
        onChange={(event) => change(event.target.value)}
        onKeyDown={(event) => {
          // It chooses or drops a word of an input method, and means nothing to whatever is around the field.
          if (event.nativeEvent.isComposing) return event.stopPropagation();
          onKeyDown?.(event);
          if (!clearOnEscape || event.key !== 'Escape' || value === '') return;
          event.preventDefault();
          change('');
        }}
      />
      {value !== '' && (
        <button
          type="button"
          aria-label={clearLabel}
          data-tooltip={clearLabel}
          onClick={(event) => {
            change('');
            event.currentTarget.closest('label')?.control?.focus();
          }}
        >
          <Icon name="x" size={14} />
        </button>
      )}
    </label>
  );
}
