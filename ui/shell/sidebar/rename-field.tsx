import { type KeyboardEvent, useState } from 'react';

interface RenameFieldProps {
  title: string;
  label: string;
  maxLength: number;
  className?: string;
  /** The new title, or nothing when the old one stays; told whether a key ended it. */
  commit: (title?: string, byKeys?: boolean) => void;
}

/** Takes the place of a row while its title is changed. */
export function RenameField({ title, label, maxLength, className = '', commit }: RenameFieldProps) {
  const [text, setText] = useState(title);
  const keys = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Enter') commit(text.trim(), true);
    else if (event.key === 'Escape') commit(undefined, true);
    else return;
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    <input
      className={`field ${className}`}
      aria-label={label}
      maxLength={maxLength}
      autoFocus
      value={text}
      onFocus={({ currentTarget }) => currentTarget.select()}
      onChange={({ currentTarget }) => setText(currentTarget.value)}
      onKeyDown={keys}
      onBlur={() => commit(text.trim())}
    />
  );
}
