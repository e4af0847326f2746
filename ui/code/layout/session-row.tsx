/*
 * Draws one session as a row with its title, its status or age, and a menu to rename, fork,
 * archive or delete it. Title, status and model combine the live mark from the workspace with the
 * stored entry. While renaming, a text field takes the place of the whole row, and committing
 * brings the row back. One owner string names the row, its menu and its rename field alike.
 */
import type { ConversationEntry } from '@varnok/desktop/shared/code-records';
import { Icon } from '@varnok/shell/kit/icon';
import type { MenuContent } from '@varnok/shell/menu/menu-store';
import { ModelFamilyIcon, modelFamilyName } from '@varnok/shell/models/families';
import { MenuRow } from '@varnok/shell/sidebar/menu-row';
import { RenameField } from '@varnok/shell/sidebar/rename-field';
import { memo, useState } from 'react';
import { writeAfter } from '../composer/dock-place';
import { useWorkspace, useWorkspaceState } from '../workspace/workspace';
import { type SessionStatus, sessionStatus, sessionTitle } from './session-labels';

interface SessionRowProps {
  entry: ConversationEntry;
  /** A session may stand in both lists; each row has a menu of its own. */
  context: 'project' | 'history';
  /** It is the open one. */
  current: boolean;
  /**
   * Ready-made text, so the memo compares it by value and the row renders only when the words
   * change, not whenever time passes.
   */
  age: string;
  /** Projects and conversations both have it, though one may be folded. */
  inBoth: boolean;
  /** The tree of projects shows it too, and marks it when it is open. */
  inTree?: boolean;
  /** Said of it where its project isn't seen. */
  projectName?: string;
}

const MAX_TITLE = 200;
/** Has no mark. */
const OTHER_MODELS = 'Other models';

/** One session. It follows its own status, so that news of one session concern one row. */
export const SessionRow = memo(function SessionRow({
  entry,
  context,
  current,
  inBoth,
  inTree = false,
  age,
  projectName,
}: SessionRowProps) {
  const { id, directory } = entry;
  const { conversations } = useWorkspace();
  const mark = useWorkspaceState(({ marks }) => marks.get(id));
  // The selector returns a plain string, so changes in the marks or the queue that leave the
  // status as it is don't render the row.
  const status = useWorkspaceState((state) => sessionStatus(id, state));
  const [isRenaming, setRenaming] = useState(false);
  /** Whoever renamed by keys goes on from the row. */
  const [takesFocus, setTakesFocus] = useState(false);
  const title = sessionTitle(mark, entry);
  // Tested against undefined and not for truth: any other value in the live mark wins over the
  // stored model, even a falsy one.
  const model = mark?.model === undefined ? entry.lastModel : mark.model;
  const family = model && modelFamilyName(model);
  // Reads like session:project:/shop:c. The context keeps the two rows of one session apart.
  const owner = `session:${context}:${directory}:${id}`;

  // The wrapper only carries the owner; display contents takes it out of the layout, so the field
  // is laid out as if it stood there directly.
  if (isRenaming) {
    return (
      <div style={{ display: 'contents' }} data-written-in={owner}>
        <RenameField
          className="session-name"
          label="Session title"
          maxLength={MAX_TITLE}
          title={title}
          commit={(next, byKeys = false) => {
            // The field closes whatever was typed. An empty or unchanged title sends no request.
            setRenaming(false);
            setTakesFocus(byKeys);
            if (next && next !== title) void conversations.rename(directory, id, next);
          }}
        />
      </div>
    );
  }

  // Forking, archiving and deleting wait until the session rests. Renaming stays possible, and a
  // queued or failed message doesn't block anything.
  const isBusy = status === 'Working' || status === 'Needs your input';
  const menu: Omit<MenuContent, 'owner'> = {
    label: title,
    header: model && family !== OTHER_MODELS && (
      <span className="session-model">
        <ModelFamilyIcon model={model} />
        {family}
      </span>
    ),
    items: [
      { label: 'Rename', icon: <Icon name="pencil" size={14} />, run: () => setRenaming(true) },
      {
        label: 'Fork',
        icon: <Icon name="git-fork" size={14} />,
        disabled: isBusy,
        run: () => writeAfter(conversations.duplicate(directory, id)),
      },
      {
        label: 'Archive',
        icon: <Icon name="archive" size={14} />,
        disabled: isBusy || entry.archived,
        run: () => conversations.archive(directory, id),
      },
      {
        label: 'Delete',
        icon: <Icon name="trash-2" size={14} />,
        danger: true,
        disabled: isBusy,
        // The detail below is joined from the sentences that apply. A session in both lists with a
        // project gets both the first and the one about its files; without a project that part is
        // false and is filtered out before joining.
        run: () => conversations.remove(directory, id),
        confirm: {
          title: 'Delete this session?',
          detail: [
            inBoth ? 'It goes from both lists and cannot be undone.' : 'It cannot be undone.',
            // Nothing else in the window leads to a worktree.
            entry.project !== undefined && `Files that it changed stay in ${directory}.`,
          ]
            .filter(Boolean)
            .join(' '),
          action: 'Delete',
          danger: true,
        },
      },
    ],
  };

  // This button mounts anew after renaming, and React applies autoFocus on mount only. So it takes
  // the focus after a rename by keys and leaves it alone after one by pointer.
  return (
    <MenuRow className="session-row" owner={owner} menu={menu}>
      <button
        type="button"
        className="row"
        autoFocus={takesFocus}
        data-written-in={owner}
        aria-current={current ? 'page' : undefined}
        aria-description={projectName}
        data-status={status}
        data-in-tree={inTree ? '' : undefined}
        data-tooltip={title}
        data-tooltip-overflow=""
        onClick={() => void writeAfter(conversations.open(directory, id))}
      >
        <span className="cut" dir="auto" data-tooltip-label="">
          {title}
        </span>
        {status ? <StatusMark status={status} /> : age && <span className="end">{age}</span>}
      </button>
    </MenuRow>
  );
});

/**
 * Working is missing because StatusMark returns its spinner before the lookup. Two statuses share
 * one name and so the same bell.
 */
const MARK_NAMES = {
  'Needs your input': 'wanted',
  'Message needs attention': 'wanted',
  Queued: 'queued',
  Unread: 'unread',
} as const;

function StatusMark({ status }: { status: SessionStatus }) {
  if (status === 'Working') return <span className="spinner" role="img" aria-label={status} />;
  const name = MARK_NAMES[status];
  return (
    <span className="session-mark" data-mark={name} role="img" aria-label={status}>
      {name === 'wanted' && <Icon name="bell" size={14} />}
    </span>
  );
}
