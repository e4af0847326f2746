import { type KeyboardEvent, type ReactNode, useState } from 'react';

interface DisclosureProps {
  className?: string;
  summary: ReactNode;
  summaryClass: string;
  /** Whether it is open until the user decides. */
  opened?: boolean;
  onKeyDown?: (event: KeyboardEvent<HTMLDetailsElement>, close: () => void) => void;
  /** Made only while it is open. */
  children: (isOpen: boolean) => ReactNode;
  /** Keeps what was made when it closes again. */
  keeps?: boolean;
}

/** A row that unfolds. */
export function Disclosure(props: DisclosureProps) {
  const { className, summary, summaryClass, opened = false, onKeyDown, children, keeps } = props;
  const [chosen, setChosen] = useState<boolean>();
  const isOpen = chosen ?? opened;
  const [wasOpen, setWasOpen] = useState(isOpen);
  if (isOpen && !wasOpen) setWasOpen(true);
  return (
    <details
      className={className}
      open={isOpen}
      onKeyDown={onKeyDown && ((event) => onKeyDown(event, () => setChosen(false)))}
    >
      {/* Folding by state shows row and content in one frame. */}
      {/* oxlint-disable-next-line jsx-a11y/no-static-element-interactions */}
      <summary
        className={summaryClass}
        onClick={(event) => {
          event.preventDefault();
          setChosen(!isOpen);
        }}
      >
        {summary}
      </summary>
      {(isOpen || (keeps && wasOpen)) && children(isOpen)}
    </details>
  );
}
