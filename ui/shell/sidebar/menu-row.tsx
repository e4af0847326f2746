import type { ReactNode } from 'react';
import { Icon } from '../kit/icon';
import { contextMenuHandler, type MenuContent, toggleAnchoredMenu, useMenuOpen } from '../menu/menu-store';

interface MenuRowProps {
  className: string;
  /** Tells its menu from those of all other rows. */
  owner: string;
  /** Its label is the name of the row. */
  menu: Omit<MenuContent, 'owner'>;
  children: ReactNode;
  /** Further buttons at the end. */
  more?: ReactNode;
}

/** A line of a sidebar with a menu, by its button or a right click. */
export function MenuRow({ className, owner, menu, children, more }: MenuRowProps) {
  const isOpen = useMenuOpen(owner);
  return (
    <div
      className={`row-box ${className}`}
      data-open={isOpen ? '' : undefined}
      data-menu-owner={owner}
      onContextMenu={contextMenuHandler(() => ({ ...menu, owner }))}
    >
      {children}
      <span>
        <button
          type="button"
          className="icon-button"
          aria-label={`${menu.label} options`}
          data-tooltip="Options"
          aria-haspopup="menu"
          aria-expanded={isOpen}
          onClick={({ currentTarget }) => toggleAnchoredMenu(currentTarget, owner, menu)}
        >
          <Icon name="ellipsis" />
        </button>
        {more}
      </span>
    </div>
  );
}
