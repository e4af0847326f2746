/*
 * A page field that keeps what is typed as a draft and calls `goTo` only on Enter or blur, if
 * `typedPage` accepts the draft.
 */
import { useState } from 'react';
import { typedPage } from './pdf-position';

interface PageNumberProps {
  unit: string;
  page: number;
  count: number;
  goTo: (page: number) => void;
}

/** The current page, and the way to another one by its number. */
export function PageNumber({ unit, page, count, goTo }: PageNumberProps) {
  // Undefined while nothing is typed, when the field follows `page`; an emptied field is still a
  // draft.
  const [typed, setTyped] = useState<string>();
  const commit = () => {
    const wanted = typed === undefined ? undefined : typedPage(typed, count);
    if (wanted !== undefined) goTo(wanted);
    setTyped(undefined);
  };
  return (
    <>
      <input
        className="number"
        aria-label={`${unit} number`}
        inputMode="numeric"
        style={{ width: `calc(${String(count).length + 1}ch + 12px)` }}
        value={typed ?? String(page)}
        onChange={(event) => setTyped(event.target.value)}
        onFocus={(event) => event.target.select()}
        onBlur={commit}
        onKeyDown={(event) => {
          if (event.key === 'Enter') commit();
          else if (event.key === 'Escape' && typed !== undefined) {
            // Takes Escape for the draft alone, so the file viewer's window listener doesn't close
            // the panel. Without a draft the key passes on.
            event.preventDefault();
            event.stopPropagation();
            setTyped(undefined);
          }
        }}
      />
      <span className="number" role="img" aria-label={`of ${count}`}>
        / {count}
      </span>
    </>
  );
}
