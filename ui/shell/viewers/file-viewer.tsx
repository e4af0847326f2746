/*
 * Shows one file of a conversation in a panel that either covers the page as a modal dialog or
 * stands docked beside the chat. The record from `useFileRecord` drives both halves: the header
 * takes the name, icon, versions and download link from it, and `Stage` turns its kind and MIME
 * type into a viewer, a note or an error with a retry. Choosing a version only reports its
 * reference to the owner, and the addresses follow from the reference that comes back. Keys are
 * heard on the window, so Escape, Tab and select-all work wherever the focus is in this page.
 */
import type { FileRecord, FileReference } from '@varnok/desktop/shared/service-records';
import { useEffect, useRef } from 'react';
import { Icon } from '../kit/icon';
import { DelayedStatus } from '../kit/loading';
import { isField } from '../lib/is-focus-free';
import { chatFileUrl } from './file-urls';
import { besideElement, focusableElements } from './focus-cycle';
import { ImageViewer } from './image-viewer';
import { PdfViewer } from './pdf/pdf-viewer';
import { PREVIEW_NAME } from './preview-frame';
import { SheetViewer } from './sheet-viewer';
import { FileSourceView } from './source-view';
import { isConverted, useFileRecord } from './use-file-record';
import './file-viewer.css';

interface FileViewerProps {
  conversation: string;
  reference: FileReference;
  /** Stands beside the conversation in place of covering it. */
  docked: boolean;
  canDock: boolean;
  /**
   * One button calls this both to dock and to expand again, so the owner has to tell the two apart
   * by `docked`.
   */
  onDock: () => void;
  /** Another version was chosen. */
  onSelect: (reference: FileReference) => void;
  onClose: () => void;
  onMetadata: (record: FileRecord) => void;
  /** No other version may be chosen. */
  locked?: boolean;
}

/** One file of a conversation in Chat or Create. */
export function FileViewer(props: FileViewerProps) {
  const { conversation, reference, docked, canDock, onDock, onSelect, onClose, onMetadata, locked = false } = props;
  const panel = useRef<HTMLElement>(null);
  const closing = useRef<HTMLButtonElement>(null);
  const file = useFileRecord(conversation, reference, onMetadata);
  const { record, versions } = file;
  // Callers append `&small=1` or `&download=1`, so the address has to carry a query string
  // already.
  const urlOf = (target: FileReference) => chatFileUrl(conversation, target, 'content');

  // Runs once on mount, so choosing another version later doesn't pull the focus back to the close
  // button.
  useEffect(() => closing.current?.focus({ preventScroll: true }), []);
  // Has no dependency list on purpose of freshness: the listener is replaced after every render,
  // and `press` sees the current `docked` and `onClose`.
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      // A key that a nearer element has handled, or that belongs to an input method's composition,
      // is left alone.
      if (event.defaultPrevented || event.isComposing) return;
      if (event.key === 'Escape') {
        // The browser closes an open menu or dialog with the same key, unless somebody takes it.
        if (document.querySelector('[popover="auto"]:popover-open, dialog:modal')) return;
        event.preventDefault();
        onClose();
      } else if (event.key === 'Tab' && !docked && panel.current) {
        keepFocus(event, focusableElements(panel.current));
      } else if (isSelectAll(event) && panel.current && isMeant(panel.current, event.target)) {
        // Stops the browser from selecting the whole page even when the file has no text to
        // select, as with an image. Otherwise the first matching text area in the panel is
        // selected.
        event.preventDefault();
        const text = panel.current.querySelector('.source-document, .source-text, .pdf-area');
        if (text) getSelection()?.selectAllChildren(text);
      }
    };
    window.addEventListener('keydown', press);
    return () => window.removeEventListener('keydown', press);
  });
  // Carries the focus from the preview to its neighbour, round the ends: with five elements and
  // the preview last, forward gives (4 + 1) % 5 = 0, the first. Nothing happens when no visible
  // element bears the preview's label.
  const leavePreview = (backward: boolean) => {
    const elements = panel.current ? focusableElements(panel.current) : [];
    const frame = elements.find((element) => element.getAttribute('aria-label') === PREVIEW_NAME);
    if (frame) besideElement(elements, frame, backward)?.focus();
  };

  return (
    <section
      ref={panel}
      id="file-viewer-panel"
      className="file-viewer"
      role="dialog"
      aria-label="File viewer"
      aria-modal={docked ? undefined : true}
      aria-owns={docked ? undefined : 'file-viewer-composer'}
      data-docked={docked ? '' : undefined}
    >
      <header>
        <Icon name={iconOf(record?.kind)} />
        <h2 className="cut" data-tooltip={record?.name} data-tooltip-overflow="">
          {record?.name || 'File'}
        </h2>
        {versions.length > 1 && (
          <nav
            className="tabs file-versions"
            aria-label="File versions"
            // A plain wheel turns up and down only.
            onWheel={({ deltaY, currentTarget }) => currentTarget.scrollBy({ left: deltaY })}
          >
            {versions.map((version, at) => (
              <button
                key={version.id}
                ref={version.id === reference.id ? reveal : undefined}
                type="button"
                className="chip"
                aria-label={`Version ${at + 1}`}
                aria-current={version.id === reference.id ? 'true' : undefined}
                disabled={locked}
                onClick={() => onSelect(version.reference)}
              >
                {version.kind === 'image' ? (
                  <img src={`${urlOf(version.reference)}&small=1`} alt="" />
                ) : (
                  <Icon name={iconOf(version.kind)} size={14} />
                )}
                {at + 1}
              </button>
            ))}
          </nav>
        )}
        <span className="viewer-space" />
        {record && (
          <a
            className="icon-button"
            href={`${urlOf(reference)}&download=1`}
            download={record.name}
            aria-label="Download file"
            data-tooltip="Download file"
          >
            <Icon name="download" />
          </a>
        )}
        {canDock && (
          <button
            type="button"
            className="icon-button"
            aria-label={docked ? 'Expand viewer' : 'Show chat'}
            data-tooltip={docked ? 'Expand viewer' : 'Show chat'}
            onClick={onDock}
          >
            <Icon name={docked ? 'maximize' : 'panel-right'} />
          </button>
        )}
        <button
          ref={closing}
          type="button"
          className="icon-button"
          aria-label="Close viewer"
          data-tooltip="Close viewer"
          onClick={onClose}
        >
          <Icon name="x" />
        </button>
      </header>
      <div className="viewer-stage">
        <Stage
          file={file}
          contentUrl={urlOf(reference)}
          renderUrl={chatFileUrl(conversation, reference, 'render')}
          close={onClose}
          leavePreview={leavePreview}
        />
      </div>
    </section>
  );
}

/**
 * Lower-casing the key lets the shortcut work with Caps Lock on, when the browser reports `A`.
 */
const isSelectAll = ({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent) =>
  (ctrlKey || metaKey) && !altKey && !shiftKey && key.toLowerCase() === 'a';

/** Whether a key outside of fields is for the file. One that covers the page gets also those that nothing else has. */
function isMeant(panel: HTMLElement, target: EventTarget | null): boolean {
  // Fields keep their own select-all, which takes just their content.
  if (!(target instanceof Element) || isField(target)) return false;
  // The body is the target when nothing has the focus. `ariaModal` is set only while undocked, so
  // beside the chat such a key stays with the browser.
  return panel.contains(target) || (target === document.body && panel.ariaModal === 'true');
}

/** Keeps the shown version in sight: the file's name and tools come later, and take room from the versions. */
function reveal(version: HTMLElement | null) {
  // React calls this with the button of the current version and runs the returned function when
  // the ref moves on, so only that button is followed. Defined outside the component, it stays the
  // same function between renders and the observer isn't rebuilt each time. The observer also
  // reports once at the start, which brings the version into view at first.
  if (!version?.parentElement) return undefined;
  const room = new ResizeObserver(() => version.scrollIntoView({ block: 'nearest', inline: 'nearest' }));
  room.observe(version.parentElement);
  return () => room.disconnect();
}

const iconOf = (kind: string | undefined) => (kind === 'image' || kind === 'video' ? kind : 'file');

/** Tab goes round the panel and the composer before it, never into what they cover. */
function keepFocus(event: KeyboardEvent, elements: readonly HTMLElement[]) {
  // With A, B and C, Tab on C goes to A and Shift+Tab on A goes to C, while on B the browser moves
  // the focus itself. Focus outside of all of them is brought to the first, or to the last when
  // going backward. An empty list leaves the key alone.
  const [first, last] = [elements[0], elements.at(-1)];
  const next = event.shiftKey ? last : first;
  const isAtEnd = document.activeElement === (event.shiftKey ? first : last);
  const isOutside = !elements.some((element) => element.contains(document.activeElement));
  if (!next || !(isAtEnd || isOutside)) return;
  event.preventDefault();
  next.focus();
}

interface StageProps {
  file: ReturnType<typeof useFileRecord>;
  /**
   * Also the React key of the video, image and text viewers, so another version starts them
   * afresh.
   */
  contentUrl: string;
  /** Of the converted document. */
  renderUrl: string;
  close: () => void;
  leavePreview: (backward: boolean) => void;
}

/**
 * Shown as source even when their MIME type doesn't begin with `text/`, as with
 * `application/json`.
 */
const TEXT_KINDS = ['json', 'xml', 'yaml', 'svg'];

/**
 * The order of the checks decides: an error replaces the viewer even when a record is there, and a
 * `text/` type wins over the kinds tested after it.
 */
function Stage({ file, contentUrl, renderUrl, close, leavePreview }: StageProps) {
  const { record, error, conversion, fail, retry } = file;
  if (error !== undefined) {
    return (
      <div className="blank" role="alert">
        <p>{error}</p>
        <button type="button" className="button" onClick={retry}>
          Try again
        </button>
      </div>
    );
  }
  if (!record) return <DelayedStatus className="viewer-note">Loading file…</DelayedStatus>;
  const { kind, mime, name } = record;
  if (kind === 'video') {
    return (
      <video
        key={contentUrl}
        src={contentUrl}
        controls
        playsInline
        preload="metadata"
        aria-label="Generated video"
        onError={() => fail('This video could not be played. Download the file or try again.')}
      />
    );
  }
  if (kind === 'image') {
    const refuse = () => fail('This image could not be loaded. Download the file or try again.');
    return <ImageViewer key={contentUrl} url={contentUrl} name={name} onError={refuse} />;
  }
  if (mime.startsWith('text/') || TEXT_KINDS.includes(kind)) {
    return (
      <FileSourceView
        key={contentUrl}
        url={contentUrl}
        kind={kind || 'txt'}
        close={close}
        leavePreview={leavePreview}
      />
    );
  }
  if (kind === 'xlsx') return <SheetViewer url={contentUrl} />;
  // A conversion that isn't known yet counts as not ready, so the PDF viewer below is never given
  // `renderUrl` too early.
  if (isConverted(kind) && conversion?.state !== 'ready') {
    return conversion?.error ? (
      <p className="viewer-note" role="status">
        {conversion.error}
      </p>
    ) : (
      <DelayedStatus className="viewer-note">Preparing document preview…</DelayedStatus>
    );
  }
  // Past this point the kind is `pdf` or a converted one, which both end in the PDF viewer.
  if (kind !== 'pdf' && !isConverted(kind)) {
    return (
      <p className="viewer-note" role="status">
        Preview is unavailable for this format. Download the file to open it.
      </p>
    );
  }
  // Only the preview uses the converted document; the header's download link keeps pointing to the
  // file's own content.
  const url = isConverted(kind) ? renderUrl : contentUrl;
  return (
    <>
      <PdfViewer key={url} url={url} slides={kind === 'pptx'} />
      {isConverted(kind) && (
        <p className="viewer-conversion">
          Converted preview · layout may differ from the original{kind === 'pptx' && ' · static slides'}
        </p>
      )}
    </>
  );
}
