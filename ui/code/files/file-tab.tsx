import type { FileInfo } from '@varnok/desktop/shared/desktop-records';
import { cutMiddle } from '@varnok/desktop/shared/values';
import { FileIcon } from '@varnok/shell/files/file-icon';
import { baseName, localFileUrl } from '@varnok/shell/files/file-paths';
import { Icon } from '@varnok/shell/kit/icon';
import { Skeleton } from '@varnok/shell/kit/loading';
import { lazy, type ReactNode, type Ref, Suspense, useCallback, useEffect, useRef, useState } from 'react';
import { ZipFileView } from './archive-view';
import { FileInfoCard } from './file-info-card';
import { FileToolbar, type FileViewState } from './file-toolbar';
import { ImageFileView } from './image-view';
import { MarkdownFileView } from './markdown-view';
import { PdfFileViewer, type PdfViewReport } from './pdf-view';
import { SheetFileView } from './sheet-view';
import type { TextFileEditorHandle } from './text-editor';
import { heldText } from './unsaved-texts';
import { useFileInfo } from './use-file-info';
import { fileTypeLabel, fileViewerKind, fileViewModes } from './viewer-kinds';
import { WordFileView } from './word-view';
import './file-tab.css';

/** Half a megabyte that only editing needs. */
const TextFileEditor = lazy(async () => ({ default: (await import('./text-editor')).TextFileEditor }));

interface FileTabProps {
  /** Of the tab. */
  id: string;
  file: string;
  folder: string;
  /** In front, in a panel that is shown. */
  active: boolean;
  /** A copy out of an archive. */
  readOnly?: boolean;
  /** Of a text, to be shown first. */
  wantedLine?: number;
  onLineShown?: () => void;
  /** Attaches the file to the next message. Lines that are selected give it its name and go with it. */
  ask: (info: FileInfo & { selected?: string }) => void;
  openURL: (url: string) => void;
  /** Opens a copy that was taken out of an archive. */
  openCopy: (path: string) => void;
  notify: (text: string) => void;
  close: () => void;
}

const START: FileViewState = { zoom: 1, isEditing: false, find: undefined, thumbs: false };
/** By tab: the user may look at another product meanwhile. */
const lastViews = new Map<string, FileViewState>();

/** Characters of a selection that a message carries: its draft is stored with every key. */
const MOST_SELECTED = 4000;

/** One local file in the side panel. */
export function FileTab(props: FileTabProps) {
  const { id, file, folder, active, readOnly = false, ask } = props;
  // What couldn't be saved is to be seen, not a preview of what is on disk.
  const [view, setView] = useState(() => lastViews.get(id) ?? { ...START, isEditing: heldText(file) !== undefined });
  useEffect(() => void lastViews.set(id, view), [id, view]);
  const change = useCallback((values: Partial<FileViewState>) => setView((last) => ({ ...last, ...values })), []);
  const [report, setReport] = useState<PdfViewReport>();
  const [problem, setProblem] = useState<string>();
  const findField = useRef<HTMLInputElement>(null);
  const editor = useRef<TextFileEditorHandle>(null);
  const preview = useRef<HTMLElement>(null);

  const { info, error, isGone } = useFileInfo(file, view.isEditing);
  const kind = info && fileViewerKind(info);
  const modes = info && kind && fileViewModes(info, kind);
  const isPdf = kind === 'pdf';
  const isEdited = kind === 'text' || (view.isEditing && modes !== undefined);
  // Only the editor has lines.
  const isLineHidden = props.wantedLine !== undefined && modes !== undefined && !view.isEditing;
  useEffect(() => {
    if (isLineHidden) change({ isEditing: true });
  }, [isLineHidden, change]);

  const isSearchable = active && isPdf;
  useEffect(() => {
    if (!isSearchable) return;
    const press = (event: KeyboardEvent) => {
      if (event.key.toLowerCase() !== 'f' || !(event.ctrlKey || event.metaKey) || event.shiftKey || event.altKey)
        return;
      event.preventDefault();
      setView((last) => (last.find ? last : { ...last, find: { query: '', step: 0 } }));
      findField.current?.select();
    };
    window.addEventListener('keydown', press);
    return () => window.removeEventListener('keydown', press);
  }, [isSearchable]);

  return (
    <>
      <FileToolbar
        file={file}
        folder={folder}
        readOnly={readOnly}
        info={info}
        modes={modes}
        isPdf={isPdf}
        isZoomable={kind === 'pdf' || kind === 'image' || kind === 'word'}
        view={view}
        change={change}
        report={report}
        findField={findField}
        ask={(asked) => {
          const { place, text } = editor.current?.selectedLines() ?? {
            place: 'part',
            text: markedText(preview.current),
          };
          ask(text ? { ...asked, name: `${place} of ${asked.name}`, selected: cutMiddle(text, MOST_SELECTED) } : asked);
        }}
        fail={setProblem}
      />
      {problem !== undefined && (
        <div className="alert file-decision" role="alert">
          <Icon name="triangle-alert" />
          <p>{problem}</p>
          <button type="button" className="icon-button" aria-label="Dismiss" onClick={() => setProblem(undefined)}>
            <Icon name="x" />
          </button>
        </div>
      )}
      {/* An editor asks what is to become of its text. */}
      {isGone && info && !isEdited && (
        <div className="alert file-decision" role="alert">
          <Icon name="triangle-alert" />
          <p>This file was deleted or moved.</p>
        </div>
      )}
      {isGone && !info ? (
        <div className="blank" role="alert">
          <Icon name="file-x" />
          <strong>There is no such file.</strong>
          <p>{file}</p>
        </div>
      ) : error !== undefined ? (
        <p className="file-note" role="alert">
          {error}
        </p>
      ) : info ? (
        <Suspense fallback={<Opening name={info.name} />}>
          <FileContent
            {...props}
            editor={editor}
            preview={preview}
            info={info}
            view={view}
            change={change}
            report={setReport}
          />
        </Suspense>
      ) : (
        <Opening name={baseName(file)} />
      )}
    </>
  );
}

function markedText(area: HTMLElement | null): string {
  const selection = document.getSelection();
  return selection && area?.contains(selection.anchorNode) ? selection.toString().trim() : '';
}

function Opening({ name }: { name: string }) {
  return <Skeleton className="file-skeleton" label={`Opening ${name}`} shape="lines" rows={8} />;
}

interface FileContentProps extends FileTabProps {
  editor: Ref<TextFileEditorHandle>;
  /** The text of a page that is shown for reading. */
  preview: Ref<HTMLElement>;
  info: FileInfo;
  view: FileViewState;
  change: (values: Partial<FileViewState>) => void;
  report: (report: PdfViewReport) => void;
}

function FileContent(props: FileContentProps): ReactNode {
  const { file, active, readOnly, openURL, openCopy, notify, info, view, change, report } = props;
  const { zoom, find, thumbs, isEditing } = view;
  const { name, size, modified } = info;
  const kind = fileViewerKind(info);
  const setZoom = useCallback((next: number) => change({ zoom: next }), [change]);
  const url = localFileUrl(file, modified);

  if (kind === 'text' || (isEditing && fileViewModes(info, kind))) {
    return (
      <TextFileEditor
        ref={props.editor}
        file={file}
        name={name}
        active={active}
        readOnly={readOnly}
        wantedLine={props.wantedLine}
        onLineShown={props.onLineShown}
        onUnsaved={(unsaved) =>
          notify(`${unsaved} could not be saved. Your text is kept: open the file again to see it.`)
        }
        onDiscarded={props.close}
      />
    );
  }
  switch (kind) {
    case 'markdown':
      return (
        <MarkdownFileView article={props.preview} file={file} modified={modified} active={active} openURL={openURL} />
      );
    case 'pdf':
      return (
        <PdfFileViewer
          file={file}
          url={url}
          active={active}
          zoom={zoom}
          setZoom={setZoom}
          find={find}
          thumbs={thumbs}
          report={report}
        />
      );
    case 'image':
      return <ImageFileView url={url} name={name} zoom={zoom} />;
    case 'sheet':
      return <SheetFileView file={file} name={name} size={size} modified={modified} active={active} />;
    case 'zip':
      return <ZipFileView file={file} size={size} modified={modified} openCopy={openCopy} />;
    case 'word':
      return <WordFileView file={file} size={size} modified={modified} zoom={zoom} active={active} openURL={openURL} />;
    case 'video':
      return (
        <div className="file-stage">
          <video key={url} src={url} controls preload="metadata" aria-label={name} />
        </div>
      );
    case 'audio':
      return (
        <div className="file-stage">
          <div className="file-sound">
            <FileIcon name={name} />
            <strong>{name}</strong>
            <audio key={url} src={url} controls preload="metadata" aria-label={name} />
          </div>
        </div>
      );
    default:
      return <FileInfoCard info={info} label={fileTypeLabel(info)} />;
  }
}
