import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react';
import { useNewest } from '../lib/newest';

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
  const isOver = useRef(false);
  const end = (next?: string, byKeys?: boolean) => {
    if (isOver.current) return;
    isOver.current = true;
    commit(next, byKeys);
  };
  // Another product takes its place without a word to the field.
  const leave = useNewest(() => end(text.trim()));
  useLayoutEffect(() => () => leave()(), [leave]);
  const keys = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Enter') end(text.trim(), true);
    else if (event.key === 'Escape') end(undefined, true);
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
      onBlur={() => end(text.trim())}
    />
  );
}
