import type { ComponentProps } from 'react';
import { Icon, type IconName } from '../kit/icon';

interface ViewerButtonProps extends Omit<ComponentProps<'button'>, 'children'> {
  /** Its name and tooltip. */
  label: string;
  icon: IconName;
  pressed?: boolean;
}

export function ViewerButton({ label, icon, pressed, ...props }: ViewerButtonProps) {
  return (
    <button
      type="button"
      className="icon-button"
      aria-label={label}
      aria-pressed={pressed}
      data-tooltip={label}
      data-tooltip-placement="bottom"
      {...props}
    >
      <Icon name={icon} />
    </button>
  );
}
