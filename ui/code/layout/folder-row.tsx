import { folderName } from '@varnok/shell/bridge';
import { Icon } from '@varnok/shell/kit/icon';
import type { MenuContent } from '@varnok/shell/menu/menu-store';
import { MenuRow } from '@varnok/shell/sidebar/menu-row';
import { memo } from 'react';
import { writeAfter } from '../composer/dock-place';
import { counted } from '../steps/step-texts';
import { useWorkspace } from '../workspace/workspace';

interface FolderRowProps {
  folder: string;
  /** How many it has. */
  sessions: number;
  expanded: boolean;
  fold: (folder: string) => void;
  ready: boolean;
}

/** The line of a project. */
export const FolderRow = memo(function FolderRow({ folder, sessions, expanded, fold, ready }: FolderRowProps) {
  const { conversations } = useWorkspace();
  const name = folderName(folder);
  const create = () => void writeAfter(conversations.create(folder));

  const menu: Omit<MenuContent, 'owner'> = {
    label: name,
    header: (
      <>
        <strong>{name}</strong>
        {counted(sessions, 'session')}
        <br />
        <span className="folder-path">{folder}</span>
      </>
    ),
    items: [
      { label: 'New session', icon: <Icon name="square-pen" size={14} />, disabled: !ready, run: create },
      {
        label: 'Show in File Explorer',
        icon: <Icon name="folder" size={14} />,
        run: () => conversations.reveal(folder),
      },
      {
        label: 'Copy path',
        icon: <Icon name="copy" size={14} />,
        run: () => navigator.clipboard.writeText(folder).catch(() => undefined),
      },
      {
        label: 'Remove from sidebar',
        icon: <Icon name="folder-minus" size={14} />,
        run: () => conversations.removeFolder(folder),
        confirm: {
          title: 'Remove from the sidebar?',
          detail: 'Its files and sessions are kept. Open the folder again to bring it back.',
          action: 'Remove',
        },
      },
    ],
  };

  return (
    <MenuRow
      className="folder-row"
      owner={`folder:${folder}`}
      menu={menu}
      more={
        <button
          type="button"
          className="icon-button"
          aria-label={`New session in ${name}`}
          data-tooltip={`New session in ${name}`}
          disabled={!ready}
          onClick={create}
        >
          <Icon name="plus" />
        </button>
      }
    >
      <button type="button" className="row" aria-expanded={expanded} data-tooltip={folder} onClick={() => fold(folder)}>
        <Icon name="folder" />
        <span className="cut">{name}</span>
      </button>
    </MenuRow>
  );
});
