import type { FileInfo } from '@varnok/desktop/shared/desktop-records';
import { desktop, failure } from '@varnok/shell/bridge';
import { baseName } from '@varnok/shell/files/file-paths';
import { Icon } from '@varnok/shell/kit/icon';
import { IconButton } from '@varnok/shell/kit/icon-button';
import { toggleAnchoredMenu, useMenuOpen } from '@varnok/shell/menu/menu-store';
import { type Ref, useEffect, useRef } from 'react';
import { FilePathLabel } from './file-path-label';
import type { PdfFindState, PdfViewReport } from './pdf-view';

/** How the file is looked at, as long as its tab lives. */
export interface FileViewState {
  zoom: number;
  isEditing: boolean;
  /** Absent while nobody searches. */
  find: PdfFindState | undefined;
  thumbs: boolean;
}

interface FileToolbarProps {
  file: string;
  /** Folder of the project, which the shown path leaves out. */
  folder: string;
  readOnly: boolean;
  info: FileInfo | undefined;
  modes: readonly [string, string] | undefined;
  isPdf: boolean;
  isZoomable: boolean;
  view: FileViewState;
  change: (values: Partial<FileViewState>) => void;
  /** Of the PDF on screen. */
  report: PdfViewReport | undefined;
  findField: Ref<HTMLInputElement>;
  ask: (info: FileInfo) => void;
  fail: (error: string) => void;
}

const tenths = (zoom: number) => Math.round(zoom * 10) / 10;

/** Above every file: attach it, where it lies, how to look at it, where else to open it. */
export function FileToolbar(props: FileToolbarProps) {
  const { file, folder, readOnly, info, modes, isPdf, isZoomable, view, change, report, findField, ask, fail } = props;
  const { zoom, isEditing, find, thumbs } = view;
  const owner = `file-tab:${file}`;
  const isMenuOpen = useMenuOpen(owner);
  const percent = Math.round(zoom * 100);
  const openDefault = () => void desktop.files.openDefault(file).catch((error: unknown) => fail(failure(error)));
  const openMenu = (button: HTMLElement) =>
    toggleAnchoredMenu(button, owner, {
      label: baseName(file),
      header: <strong>{baseName(file)}</strong>,
      items: [
        { label: 'Show in folder', run: () => void desktop.files.reveal(file).catch(() => undefined) },
        { label: 'Copy path', run: () => void navigator.clipboard.writeText(file).catch(() => undefined) },
      ],
    });

  return (
    <div className="panel-tools file-tools" data-with-pages={report?.pages ? '' : undefined}>
      {find ? (
        <FindBar find={find} report={report} field={findField} change={(next) => change({ find: next })} />
      ) : (
        <>
          <button
            type="button"
            className="chip"
            aria-label="Ask Varnok"
            data-tooltip="Attach this file to your message"
            disabled={!info}
            onClick={() => info && ask(info)}
          >
            <Icon name="varnok" size={14} />
            <span>Ask Varnok</span>
          </button>
          <span className="file-tools-path" data-tooltip={file} data-tooltip-overflow="">
            {readOnly ? 'Read-only copy' : <FilePathLabel file={shownPath(file, folder)} />}
          </span>
        </>
      )}
      {modes && <Modes modes={modes} isEditing={isEditing} choose={(edit) => change({ isEditing: edit })} />}
      {isPdf && report !== undefined && report.pages > 0 && (
        <span className="file-tools-count number">
          {report.page} / {report.pages}
        </span>
      )}
      {isPdf && (
        <IconButton
          label="Pages"
          tooltip={thumbs ? 'Hide pages' : 'Show pages'}
          icon="panel-left"
          pressed={thumbs}
          onClick={() => change({ thumbs: !thumbs })}
        />
      )}
      {isPdf && !find && (
        <IconButton
          label="Find in PDF"
          tooltip="Find"
          shortcut="Ctrl+F"
          icon="search"
          onClick={() => change({ find: { query: '', step: 0 } })}
        />
      )}
      {isZoomable && (
        <span className="file-tools-zoom">
          <IconButton
            label="Zoom out"
            icon="minus"
            onClick={() => change({ zoom: Math.max(0.25, tenths(zoom - 0.1)) })}
          />
          <button
            type="button"
            className="chip number"
            aria-label={`Zoom ${percent}%`}
            data-tooltip={zoom === 1 ? undefined : 'Back to 100%'}
            onClick={() => change({ zoom: 1 })}
          >
            {percent}%
          </button>
          <IconButton label="Zoom in" icon="plus" onClick={() => change({ zoom: Math.min(4, tenths(zoom + 0.1)) })} />
        </span>
      )}
      <IconButton label="Open with default app" icon="external-link" onClick={openDefault} />
      <IconButton
        label="More"
        icon="ellipsis"
        aria-haspopup="menu"
        aria-expanded={isMenuOpen}
        data-menu-owner={owner}
        onClick={({ currentTarget }) => openMenu(currentTarget)}
      />
    </div>
  );
}

function shownPath(file: string, folder: string): string {
  const rest = file.startsWith(folder) ? file.slice(folder.length) : '';
  return /^[\\/]./.test(rest) ? rest.slice(1) : file;
}

interface ModesProps {
  modes: readonly [string, string];
  isEditing: boolean;
  choose: (edit: boolean) => void;
}

function Modes({ modes, isEditing, choose }: ModesProps) {
  const group = useRef<HTMLDivElement>(null);
  return (
    <div
      ref={group}
      className="segments low"
      role="radiogroup"
      aria-label="View"
      onKeyDown={(event) => {
        if (!event.key.startsWith('Arrow')) return;
        event.preventDefault();
        choose(!isEditing);
        group.current?.querySelectorAll('button')[isEditing ? 0 : 1]?.focus();
      }}
    >
      {modes.map((mode, at) => {
        const isChosen = isEditing === (at === 1);
        return (
          <button
            key={mode}
            type="button"
            role="radio"
            aria-checked={isChosen}
            tabIndex={isChosen ? 0 : -1}
            onClick={() => choose(at === 1)}
          >
            {mode}
          </button>
        );
      })}
    </div>
  );
}

interface FindBarProps {
  find: PdfFindState;
  report: PdfViewReport | undefined;
  field: Ref<HTMLInputElement>;
  change: (find: PdfFindState | undefined) => void;
}

function FindBar({ find, report, field, change }: FindBarProps) {
  const { matches = 0, match = -1, isSearching = true } = report ?? {};
  const step = (by: 1 | -1) => change({ ...find, step: find.step + by });
  const count = matches > 0 ? `${match + 1} / ${matches}` : isSearching ? 'Searching…' : 'No results';
  // Only a search that opens takes the focus.
  const own = useRef<HTMLDivElement>(null);
  useEffect(() => own.current?.querySelector('input')?.focus(), []);
  const close = () => {
    // The field goes, and one reads on where the search has led.
    const papers = own.current?.closest('[role="tabpanel"]')?.querySelector<HTMLElement>('.file-papers');
    papers?.focus({ preventScroll: true });
    change(undefined);
  };
  return (
    <div ref={own} className="file-tools-find">
      <label className="search">
        <Icon name="search" />
        <input
          ref={field}
          type="search"
          placeholder="Find in PDF"
          aria-label="Find in PDF"
          value={find.query}
          onChange={(event) => change({ query: event.target.value, step: 0 })}
          onKeyDown={(event) => {
            if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
            event.preventDefault();
            if (event.key === 'Escape') close();
            else step(event.shiftKey ? -1 : 1);
          }}
        />
        <span className="number" role="status">
          {find.query.trim() !== '' && count}
        </span>
      </label>
      <IconButton label="Previous result" icon="chevron-up" disabled={matches === 0} onClick={() => step(-1)} />
      <IconButton label="Next result" icon="chevron-down" disabled={matches === 0} onClick={() => step(1)} />
      <IconButton label="Close search" icon="x" onClick={close} />
    </div>
  );
}
