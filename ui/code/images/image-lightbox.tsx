/*
 * Shows one picture of a list in a modal dialog, with its marks and the tools to change them, or
 * the text of an appshot. The caller owns the list, the index and the marks: a change goes out
 * through `updateMarks` and is seen here once it comes back in the item. `Lightbox` joins the view
 * state of the picture, the drawing settings and the editing functions, and hands them to the bars
 * and the stage. Keys come from the dialog or, when the focus is elsewhere, from the window; both
 * ways end in `press`, which asks `lightboxAction` for their meaning.
 */
import { Icon } from '@varnok/shell/kit/icon';
import { IconButton } from '@varnok/shell/kit/icon-button';
import { useNewest } from '@varnok/shell/lib/newest';
import { useCopied } from '@varnok/shell/lib/use-copied';
import { type KeyboardEvent, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { clampStrokeWidth, DEFAULT_DRAW_SETTINGS, type DrawSettings } from './draw-settings';
import { MarkToolbar } from './draw-toolbar';
import { lightboxAction } from './lightbox-keys';
import { LightboxStage } from './lightbox-stage';
import { useLightboxState } from './lightbox-state';
import { clampView, downloadFileName, nextZoomStep, viewportOf, zoomTo } from './lightbox-view';
import { MarkModeBar, type MarkTool } from './mark-mode-bar';
import { type ImageMarks, type ImageSize, isZoneMark } from './marks-record';
import { useMarkEditing } from './use-mark-editing';
import './image-lightbox.css';

export interface LightboxItem {
  /**
   * `updateMarks` names the picture by this alone, so it must differ within a list.
   */
  id: string;
  /** Of an appshot its application. */
  name: string;
  /**
   * Shown only where it differs from the name.
   */
  title?: string;
  /** Base64. */
  image: string;
  /**
   * Taken as PNG when missing. A GIF can't be marked.
   */
  mime?: string;
  icon?: string | null;
  /** What the window said; only appshots have one. */
  text?: string;
  /**
   * Only an explicit false says that the text is part of a window; missing counts as complete.
   */
  complete?: boolean;
  marks?: ImageMarks;
  /** It was sent with marks that can't be read: damaged, or of another version. */
  hasLostMarks?: boolean;
  /**
   * Without it there is no badge, and zones can't be put into the message.
   */
  number?: number;
}

export interface ImageLightboxProps {
  items: readonly LightboxItem[];
  /**
   * Outside the list nothing is shown.
   */
  index: number;
  setIndex: (index: number) => void;
  close: () => void;
  /** Lets the user mark the pictures; told what is on one of them now. */
  updateMarks?: (id: string, marks: ImageMarks | undefined) => void;
  /** Puts the name of a zone into the message: number of the picture, number of the zone. */
  insertReference?: (image: number, zone: number) => void;
  /** Of all marks only this zone is shown. */
  focusZone?: number;
}

/** One picture of a list over the whole window, with its marks. */
export function ImageLightbox(props: ImageLightboxProps) {
  const item = props.items[props.index];
  // Inside the workspace for its theme, but not inside the caller, which may be out of use.
  return item
    ? createPortal(<Lightbox {...props} item={item} />, document.querySelector('.code') ?? document.body)
    : null;
}

function Lightbox(props: ImageLightboxProps & { item: LightboxItem }) {
  const { item, items, index, setIndex, close, updateMarks, insertReference, focusZone } = props;
  const { name, title, mime = 'image/png', image, icon, text, marks, number } = item;
  // An empty text counts too: the window was asked and shared nothing.
  const isAppshot = text !== undefined;
  // `update` takes the changed fields, or a function that gets the newest state and returns them.
  const [state, update] = useLightboxState(item.id);
  const { showsText, tool, showsMarks, size } = state;
  // Kept apart from the state of a single picture, so colour and width stay when the user goes on
  // to the next one. Closing the viewer forgets them.
  const [settings, setSettings] = useState(DEFAULT_DRAW_SETTINGS);
  const [stageSize, setStageSize] = useState<ImageSize>({ width: 0, height: 0 });
  const frame = useMemo(() => ({ natural: size, viewport: viewportOf(stageSize) }), [size, stageSize]);
  const dialog = useRef<HTMLDialogElement>(null);
  const closeButton = useRef<HTMLButtonElement>(null);
  /** The keyboard led to what has the focus. Later the browser would show it with the first key for the picture. */
  const [showsFocus, setShowsFocus] = useState(false);
  useModal(dialog, closeButton);

  // Hooks can't be called conditionally, so this one also runs for a picture that is only looked
  // at. `isEditable` decides below whether its functions reach the stage and the toolbar.
  const editing = useMarkEditing(item, size, updateMarks ?? ignore);
  const isEditable = updateMarks !== undefined && mime !== 'image/gif' && !state.hasFailed;
  const all = marks?.items ?? NONE;
  // Compared with undefined because 0 is the number of a zone.
  const shown = useMemo(
    () => (focusZone === undefined ? all : all.filter(({ zone }) => zone === focusZone)),
    [all, focusZone],
  );
  const change = useCallback((next: Partial<DrawSettings>) => setSettings((old) => ({ ...old, ...next })), []);
  // Choosing the current tool again puts it away: "1" pressed twice ends in viewing. Hidden marks
  // are shown again, or the user would draw without seeing the result.
  const choose = (next: MarkTool) =>
    update({ tool: tool === next ? 'view' : next, showsMarks: true, isHolding: false });
  // Does nothing past either end, where the list has no item. Keys can therefore ask for index + 1
  // or index - 1 without a check.
  const show = (next: number) => items[next] && setIndex(next);
  // Works from the newest state, so two quick steps add up instead of both starting from the view
  // last rendered.
  const zoomStep = (direction: 1 | -1) =>
    update(({ view }) => {
      // Undefined when there is no further step; the view then stays as it is.
      const zoom = nextZoomStep(view, frame, direction);
      return zoom === undefined ? {} : { view: zoomTo(clampView(view, frame), frame, zoom) };
    });

  const press = (event: KeyboardEvent | globalThis.KeyboardEvent) => {
    // Something nearer to the focus has already used the key.
    if (event.defaultPrevented) return;
    // An event from the window need not have an element as its target.
    const focused = event.target instanceof Element ? event.target : document.body;
    // Comes before all other keys, and without `preventDefault` here: between the ends the browser
    // itself moves the focus.
    if (event.key === 'Tab' && dialog.current) return keepFocusInside(event, dialog.current);
    // Sliders, checkboxes and colour fields take no letters, so tool keys work there, but arrows
    // still belong to them. A button counts for the space bar only if the keyboard led to it;
    // after a click with the mouse, space holds the picture instead of pressing that button again.
    const action = lightboxAction(event, {
      isImage: !showsText,
      isEditable,
      isDrawing: tool === 'draw',
      isTyping: focused.matches('input:not([type="range"], [type="checkbox"], [type="color"]), textarea'),
      isChoosing: focused.matches('input, select'),
      isOnButton: focused.closest(showsFocus ? 'button, a, select, input' : 'select, input') !== null,
    });
    // Keys without a meaning here keep the one they have in the browser.
    if (!action) return;
    event.preventDefault();
    // Otherwise the same key would travel on to listeners further out, such as the one on the
    // window.
    event.stopPropagation();
    switch (action.kind) {
      case 'undo':
      case 'redo':
        return editing[action.kind]();
      case 'mode':
        return choose(action.tool);
      case 'tool':
        return change({ tool: action.tool });
      case 'width':
        return change({ width: clampStrokeWidth(settings.width + action.by) });
      case 'hold':
        // Lasts until the space bar is let go, the focus leaves the dialog or another tool is
        // chosen.
        return update({ isHolding: true });
      case 'close':
        return close();
      case 'next':
        return show(index + 1);
      case 'previous':
        return show(index - 1);
      case 'zoomIn':
        return zoomStep(1);
      case 'zoomOut':
        return zoomStep(-1);
      case 'actualSize':
        // Replaces the whole view, so an earlier shift is dropped along with the zoom.
        return update({ view: { zoom: 1, x: 0, y: 0 } });
    }
  };
  // Listens on the window, so that letting go is noticed even if the focus has moved since the
  // space bar was pressed.
  useKeysElsewhere(press, ({ key }) => key === ' ' && update({ isHolding: false }));

  // The string is as long as the whole picture, so it is built again only for another one.
  const source = useMemo(() => `data:${mime};base64,${image}`, [mime, image]);
  const ownTitle = title && title !== name ? title : undefined;
  return (
    <dialog
      ref={dialog}
      className="lightbox"
      aria-label={isAppshot ? `Appshot of ${name}` : name}
      onCancel={(event) => {
        // The browser would close the dialog by itself while the caller still has it open. Here
        // the caller closes it, by no longer rendering it.
        event.preventDefault();
        close();
      }}
      onKeyDown={press}
      data-keyboard={showsFocus ? '' : undefined}
      onFocus={({ target }) => setShowsFocus(target.matches(':focus-visible'))}
      onBlur={({ currentTarget, relatedTarget }) =>
        !currentTarget.contains(relatedTarget) && update({ isHolding: false })
      }
    >
      <header data-tooltip-placement="bottom">
        {icon ? (
          <img className="lightbox-icon" src={`data:image/png;base64,${icon}`} alt="" />
        ) : (
          <Icon name={isAppshot ? 'app-window' : 'image'} />
        )}
        <strong className="cut">{name}</strong>
        {ownTitle && <span className="cut">{ownTitle}</span>}
        {number !== undefined && <span className="badge">Image {number}</span>}
        {items.length > 1 && (
          <span className="badge number">
            {index + 1} of {items.length}
          </span>
        )}
        <span className="lightbox-space" />
        {isAppshot && (
          <button
            type="button"
            className="button low"
            onClick={() => update({ showsText: !showsText, isHolding: false })}
          >
            {showsText ? 'View screenshot' : 'View text'}
          </button>
        )}
        <a
          className="icon-button"
          href={source}
          download={downloadFileName(name, mime)}
          aria-label="Download"
          data-tooltip="Download"
        >
          <Icon name="download" />
        </a>
        <IconButton ref={closeButton} label="Close" shortcut="Esc" icon="x" onClick={close} />
      </header>
      {showsText ? (
        <AppshotText text={text ?? ''} isComplete={item.complete !== false} />
      ) : (
        <>
          {(isEditable || shown.length > 0) && (
            <MarkModeBar
              tool={tool}
              items={shown}
              visible={showsMarks}
              onTool={isEditable ? choose : undefined}
              onToggle={() => update({ showsMarks: !showsMarks, tool: 'view', isHolding: false })}
            />
          )}
          <LightboxStage
            id={item.id}
            source={source}
            alt={isAppshot ? `Screenshot of ${name}${ownTitle ? `, ${ownTitle}` : ''}` : name}
            hasLostMarks={item.hasLostMarks === true}
            items={shown}
            state={state}
            update={update}
            frame={frame}
            setStageSize={setStageSize}
            settings={settings}
            change={change}
            editing={isEditable ? editing : undefined}
            reference={
              insertReference && number !== undefined
                ? ({ zone = 0 }) => {
                    // `zone` is 0 when the mark names none. The reference goes out before closing,
                    // which unmounts all this.
                    insertReference(number, zone);
                    close();
                  }
                : undefined
            }
            zoneRemoved={() => closeButton.current?.focus()}
            previous={index > 0 ? () => show(index - 1) : undefined}
            next={index < items.length - 1 ? () => show(index + 1) : undefined}
            zoomStep={zoomStep}
            close={close}
          />
          {isEditable && size && tool === 'draw' && (
            <MarkToolbar
              settings={settings}
              change={change}
              marks={all}
              {...editing}
              clear={() => editing.set(all.filter(isZoneMark))}
            />
          )}
        </>
      )}
    </dialog>
  );
}

/**
 * One array for all renders. A new one each time would make the memo of the shown marks useless.
 */
const NONE: never[] = [];
const ignore = () => undefined;

/** Above everything, browser tabs included; afterwards the focus is where it was. */
function useModal(dialog: React.RefObject<HTMLDialogElement | null>, first: React.RefObject<HTMLElement | null>) {
  // A layout effect runs before the browser paints, so the page is never seen with the dialog
  // rendered but still closed.
  useLayoutEffect(() => {
    const element = dialog.current;
    // Must be read before `showModal`, which moves the focus itself.
    const { activeElement: before } = document;
    const { dataset } = document.documentElement;
    // Browser tabs lie over the page and hide meanwhile.
    dataset.codeViewer = '';
    element?.showModal();
    // Otherwise the browser would pick a control to focus, and Download comes before Close.
    first.current?.focus();
    return () => {
      delete dataset.codeViewer;
      // Has to come before giving back the focus: while a modal dialog is open, the page behind it
      // is inert and can't take it.
      element?.close();
      if (before instanceof HTMLElement) before.focus();
    };
  }, [dialog, first]);
}

/** A press beside every control leaves the focus nowhere; the keys work all the same. */
function useKeysElsewhere(
  press: (event: globalThis.KeyboardEvent) => void,
  release: (event: globalThis.KeyboardEvent) => void,
) {
  // The listeners stay on the window through all renders, yet reach the functions of the latest
  // one. Bound directly, they would go on using an old index and old settings.
  const newest = useNewest({ press, release });
  useEffect(() => {
    const pressed = (event: globalThis.KeyboardEvent) => newest().press(event);
    const released = (event: globalThis.KeyboardEvent) => newest().release(event);
    window.addEventListener('keydown', pressed);
    window.addEventListener('keyup', released);
    return () => {
      window.removeEventListener('keydown', pressed);
      window.removeEventListener('keyup', released);
    };
  }, [newest]);
}

/**
 * Elements with a `tabindex` of -1 are left out, as Tab doesn't stop at them either.
 */
const FOCUSABLE = 'button:enabled, a[href], input:enabled, select:enabled, [tabindex="0"]';

/**
 * Steps in only at the ends: Tab on the last control leads to the first, Shift and Tab on the
 * first to the last. If the focus is outside the dialog, Tab brings it back in.
 */
function keepFocusInside(event: KeyboardEvent | globalThis.KeyboardEvent, dialog: HTMLElement) {
  // Controls that aren't rendered visibly can't take the focus, so they mustn't count as first or
  // last.
  const reachable = [...dialog.querySelectorAll<HTMLElement>(FOCUSABLE)].filter((element) => element.checkVisibility());
  const [from, to] = event.shiftKey ? [reachable[0], reachable.at(-1)] : [reachable.at(-1), reachable[0]];
  if (document.activeElement !== from && dialog.contains(document.activeElement)) return;
  event.preventDefault();
  to?.focus();
}

function AppshotText({ text, isComplete }: { text: string; isComplete: boolean }) {
  const [isCopied, copied] = useCopied();
  // The text itself can have the focus, so that it can be scrolled with the keys.
  return (
    <section className="lightbox-text">
      <h2>
        Plain text{!isComplete && ' · part of the window'}
        <IconButton
          label={isCopied ? 'Copied' : 'Copy text'}
          icon={<Icon name={isCopied ? 'check' : 'copy'} size={14} />}
          onClick={() => {
            // The check mark appears only once the text has been written. If the browser refuses,
            // the button stays as it was.
            navigator.clipboard.writeText(text).then(
              () => copied(),
              () => undefined,
            );
          }}
        />
      </h2>
      {text ? <pre tabIndex={0}>{text}</pre> : <p>This window shares no text. Code gets the screenshot.</p>}
    </section>
  );
}
