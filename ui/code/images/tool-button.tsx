import type { ReactNode, Ref } from 'react';

interface ToolButtonProps {
  label: string;
  /** Where it says less than the label. */
  tooltip?: string;
  shortcut?: string;
  /** The tooltip stands below: there is no room above. */
  isOnTop?: boolean;
  pressed?: boolean;
  expanded?: boolean;
  disabled?: boolean;
  className?: string;
  ref?: Ref<HTMLButtonElement>;
  onClick: () => void;
  /** The icon. */
  children: ReactNode;
}

/** A button of the picture viewer. */
export function ToolButton(props: ToolButtonProps) {
  const { label, tooltip = label, shortcut, isOnTop, pressed, expanded, className = '', children, ...rest } = props;
  return (
    <button
      {...rest}
      type="button"
      className={`icon-button ${className}`}
      aria-label={label}
      aria-pressed={pressed}
      aria-expanded={expanded}
      data-tooltip={tooltip}
      data-tooltip-shortcut={shortcut}
      data-tooltip-placement={isOnTop ? 'bottom' : undefined}
    >
      {children}
    </button>
  );
}
