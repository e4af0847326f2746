import { folderName } from '@varnok/shell/bridge';
import { Icon } from '@varnok/shell/kit/icon';
import { SearchField } from '@varnok/shell/kit/search-field';
import { stepFocus } from '@varnok/shell/lib/step-focus';
import { useOutsidePress } from '@varnok/shell/lib/use-outside-press';
import { type KeyboardEvent, type MouseEvent, useLayoutEffect, useRef, useState } from 'react';
import { writeAfter } from '../composer/dock-place';
import { useClosingByEscape } from '../workspace/closing-keys';
import { useWorkspace, useWorkspaceState } from '../workspace/workspace';
import './project-switcher.css';

interface ProjectSwitcherProps {
  /** Absent for a conversation without a project. */
  project: string | undefined;
  /** A chip above the composer; else a word of the greeting. */
  chip?: boolean;
}

const NO_PROJECT = 'No project';

/** Chooses where a new conversation works. What is being written stays. */
export function ProjectSwitcher({ project, chip = false }: ProjectSwitcherProps) {
  const { conversations } = useWorkspace();
  const folders = useWorkspaceState((state) => state.folders) ?? [];
  const [open, setOpen] = useState(false);
  const [query, setQuery] = useState('');
  const box = useRef<HTMLSpanElement>(null);
  const trigger = useRef<HTMLButtonElement>(null);
  const field = useRef<HTMLInputElement>(null);

  const close = (focusTrigger = true) => {
    setOpen(false);
    setQuery('');
    if (focusTrigger) trigger.current?.focus({ preventScroll: true });
  };
  useLayoutEffect(() => {
    if (open) field.current?.focus({ preventScroll: true });
  }, [open]);
  useOutsidePress(box, open, () => close(false));
  useClosingByEscape(open, () => close(false));

  const words = query.trim().toLowerCase();
  const keys = (event: KeyboardEvent) => {
    if (!open || event.nativeEvent.isComposing) return;
    const rows = [...(box.current?.querySelectorAll<HTMLElement>('.popover .row') ?? [])];
    if (event.key === 'Escape') close();
    else if (event.key === 'Enter' && event.target === field.current && words !== '') {
      box.current?.querySelector<HTMLElement>('.project-list > .row')?.click();
    } else if (!stepFocus(rows, event.key)) return;
    event.preventDefault();
    event.stopPropagation();
  };

  /** A mouse click leaves the focus where the user writes. */
  const chooseNone = (event: MouseEvent<HTMLButtonElement>) => {
    const byKeyboard = event.detail === 0;
    if (!byKeyboard) event.currentTarget.blur();
    close(byKeyboard);
    conversations.chooseProject(undefined);
  };

  const offersNone = NO_PROJECT.toLowerCase().includes(words);
  const found = folders.filter((folder) => `${folderName(folder)}\n${folder}`.toLowerCase().includes(words));
  const name = project === undefined ? NO_PROJECT : folderName(project);

  return (
    <span ref={box} className="project-switcher" data-chip={chip ? '' : undefined} onKeyDown={keys}>
      <button
        ref={trigger}
        type="button"
        className={chip ? 'chip' : 'project-word'}
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={() => (open ? close() : setOpen(true))}
      >
        {chip && <Icon name="folder" size={14} />}
        {chip ? <span className="cut">{name}</span> : name}
        {chip && <Icon name="chevron-down" size={14} />}
      </button>
      {chip && project !== undefined && (
        <button
          type="button"
          className="icon-button"
          aria-label="Remove project from draft"
          data-tooltip="Remove project from draft"
          onClick={chooseNone}
        >
          <Icon name="x" size={14} />
        </button>
      )}
      {open && (
        <div className="popover" role="dialog" aria-label="Projects">
          <SearchField ref={field} className="head" label="Search projects" value={query} change={setQuery} />
          <div className="project-list">
            {offersNone && (
              <button
                type="button"
                className="row"
                aria-current={project === undefined ? true : undefined}
                onClick={chooseNone}
              >
                <Icon name="message-circle" />
                <span className="cut">{NO_PROJECT}</span>
                {project === undefined && <Icon name="check" size={14} />}
              </button>
            )}
            {found.map((folder) => (
              <button
                key={folder}
                type="button"
                className="row"
                aria-current={folder === project ? true : undefined}
                data-tooltip={folder}
                onClick={() => {
                  close();
                  conversations.chooseProject(folder);
                }}
              >
                <Icon name="folder" />
                <span className="cut">{folderName(folder)}</span>
                {folder === project && <Icon name="check" size={14} />}
              </button>
            ))}
            {!offersNone && found.length === 0 && <p className="project-none">No projects found.</p>}
          </div>
          <footer>
            <button
              type="button"
              className="row"
              onClick={() => {
                close(false);
                void writeAfter(conversations.addFolder(true));
              }}
            >
              <Icon name="folder-plus" />
              <span className="cut">Open folder…</span>
            </button>
          </footer>
        </div>
      )}
    </span>
  );
}
