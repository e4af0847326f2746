/*
 * Draws one attached document as a card that opens on click and offers more in a context menu.
 * Opening goes out as a window event that carries the path, while showing the folder goes over the
 * desktop bridge. The card keeps no state of its own; without `remove`, both the menu entry and
 * the x button are left out.
 */
import { desktop } from '@varnok/shell/bridge';
import { FileIcon } from '@varnok/shell/files/file-icon';
import { formatBytes } from '@varnok/shell/files/file-size';
import { Icon } from '@varnok/shell/kit/icon';
import { sendWindowEvent } from '@varnok/shell/lib/window-events';
import { contextMenuHandler, type MenuSpec } from '@varnok/shell/menu/menu-store';
import type { DraftDocument } from '../../message/composer-value';
import '@varnok/shell/composer/attached-files.css';

interface FileCardProps {
  file: DraftDocument;
  /** Absent in sent messages. */
  remove?: () => void;
}

export function AttachedFileCard({ file, remove }: FileCardProps) {
  const { path, name, size } = file;
  const open = () => sendWindowEvent('varnok:open-file', path);
  // A failed copy is swallowed. The separator comes and goes together with Remove, so the menu of
  // a sent card doesn't end in a bare line.
  const items: MenuSpec['items'] = [
    { label: 'Open', run: open },
    { label: 'Copy path', run: () => void navigator.clipboard.writeText(path).catch(() => undefined) },
    { label: 'Show in folder', run: () => void showInFolder(path) },
    ...(remove ? ['separator' as const, { label: 'Remove', run: remove }] : []),
  ];
  return (
    <span
      className="file-card"
      onContextMenu={contextMenuHandler(() => ({ label: name, header: <strong>{name}</strong>, items }))}
    >
      <button
        type="button"
        aria-label={`Open ${name}`}
        data-tooltip={path}
        data-tooltip-overflow={path === name ? '' : undefined}
        onClick={open}
      >
        <FileIcon name={name} />
        <span>
          <b className="cut" data-tooltip-label="">
            {name}
          </b>
          <small>{formatBytes(size)}</small>
        </span>
      </button>
      {remove && (
        <button type="button" className="attachment-remove" aria-label={`Remove ${name}`} onClick={remove}>
          <Icon name="x" size={14} />
        </button>
      )}
    </span>
  );
}

async function showInFolder(path: string) {
  try {
    // Awaited before the reveal of the same path: when the grant fails, the catch takes over and
    // reveal is not called.
    await desktop.files.grant(path);
    await desktop.files.reveal(path);
  } catch {
    // The file may be gone; the card says nothing about that.
  }
}
