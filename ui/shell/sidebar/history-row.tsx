import { memo, useState } from 'react';
import { Icon, type IconName } from '../kit/icon';
import type { MenuContent } from '../menu/menu-store';
import { MenuRow } from './menu-row';
import type { HistoryEntry } from './recency';
import { RenameField } from './rename-field';

export interface HistoryActions {
  rename: (id: string, title: string) => void;
  remove: (id: string) => void;
}

interface HistoryRowProps {
  conversation: HistoryEntry;
  /** It is the open one. */
  current: boolean;
  icon: IconName;
  open: (id: string) => void;
  manage?: HistoryActions;
}

const MAX_TITLE = 160;
const UNNAMED = 'New chat';

/** One conversation or session. Drawn again only when something about it changes. */
export const HistoryRow = memo(function HistoryRow({ conversation, current, icon, open, manage }: HistoryRowProps) {
  const { id, title } = conversation;
  const [isRenaming, setRenaming] = useState(false);
  /** Whoever renamed by keys goes on from the row. */
  const [takesFocus, setTakesFocus] = useState(false);

  if (isRenaming) {
    return (
      <div className="row-box history-name">
        <Icon name={icon} />
        <RenameField
          label="Chat title"
          maxLength={MAX_TITLE}
          title={title}
          commit={(next, byKeys = false) => {
            setRenaming(false);
            setTakesFocus(byKeys);
            if (next && next !== title) manage?.rename(id, next);
          }}
        />
      </div>
    );
  }

  const button = (
    <button
      type="button"
      className="row"
      autoFocus={takesFocus}
      aria-current={current ? 'page' : undefined}
      // The button that begins a chat has the same name.
      aria-label={title === UNNAMED ? 'New chat conversation' : title}
      data-tooltip={title}
      data-tooltip-overflow=""
      onClick={() => open(id)}
    >
      <Icon name={icon} />
      <span className="cut" dir="auto" data-tooltip-label="">
        {title}
      </span>
    </button>
  );
  if (!manage) return <div className="row-box history-row">{button}</div>;

  const menu: Omit<MenuContent, 'owner'> = {
    label: title,
    items: [
      { label: 'Rename', icon: <Icon name="pencil" size={14} />, run: () => setRenaming(true) },
      'separator',
      {
        label: 'Delete',
        icon: <Icon name="trash-2" size={14} />,
        danger: true,
        run: () => manage.remove(id),
        confirm: {
          title: 'Delete this chat?',
          detail: 'Its images are deleted too. This cannot be undone.',
          action: 'Delete',
          danger: true,
        },
      },
    ],
  };
  return (
    <MenuRow className="history-row" owner={`chat:${id}`} menu={menu}>
      {button}
    </MenuRow>
  );
});
