import type { ComponentProps, ReactElement } from 'react';
import { Icon, type IconName } from './icon';

interface IconButtonProps extends Omit<ComponentProps<'button'>, 'children'> {
  label: string;
  /** Where it says something else than the label. */
  tooltip?: string;
  shortcut?: string;
  /** Its name, or an icon that is drawn in another way. */
  icon: IconName | ReactElement;
  pressed?: boolean;
}

/** A button that shows nothing but an icon, with the name and the tooltip that it needs. */
export function IconButton(props: IconButtonProps) {
  const { label, tooltip = label, shortcut, icon, pressed, className, ...rest } = props;
  return (
    <button
      type="button"
      {...rest}
      className={className ? `icon-button ${className}` : 'icon-button'}
      aria-label={label}
      aria-pressed={pressed}
      data-tooltip={tooltip}
      data-tooltip-shortcut={shortcut}
    >
      {typeof icon === 'string' ? <Icon name={icon} /> : icon}
    </button>
  );
}
