import { useEffect } from 'react';
import { type Box, placeTooltip } from './tooltip-placement';
import './tooltip.css';

/** Milliseconds the pointer rests on an element before its tooltip shows. */
const SHOW_DELAY = 320;
/** Milliseconds in which the pointer may travel onto the tooltip. */
const HIDE_DELAY = 100;
const ID = 'varnok-tooltip';

interface Titlebar {
  /** The title bar's area while the page draws beside the window controls. */
  titlebarArea: () => Box | null;
}

/** Draws the tooltip of every element with `data-tooltip`. Mounted once, at the root of the page. */
export function TooltipHost({ titlebarArea }: Titlebar) {
  useEffect(() => installTooltips(titlebarArea), [titlebarArea]);
  return null;
}

function installTooltips(titlebarArea: Titlebar['titlebarArea']) {
  const tip = document.createElement('div');
  tip.id = ID;
  tip.className = 'tooltip varnok-tooltip';
  tip.role = 'tooltip';
  tip.popover = 'manual';
  tip.hidden = true;
  const text = tip.appendChild(document.createElement('span'));
  const chord = tip.appendChild(document.createElement('kbd'));
  document.body.append(tip);

  let shown: HTMLElement | null = null;
  let hovered: HTMLElement | null = null;
  let focused: HTMLElement | null = null;
  let showTimer: number | undefined;
  let hideTimer: number | undefined;
  let frame = 0;

  const hide = () => {
    clearTimeout(showTimer);
    clearTimeout(hideTimer);
    cancelAnimationFrame(frame);
    if (!shown) return;
    describe(shown, false);
    shown = null;
    if (tip.isConnected) tip.hidePopover();
    tip.hidden = true;
  };

  const scheduleHide = () => {
    clearTimeout(hideTimer);
    hideTimer = window.setTimeout(() => {
      if (shown && shown !== hovered && shown !== focused && !tip.matches(':hover')) hide();
    }, HIDE_DELAY);
  };

  const follow = (anchor: HTMLElement) => {
    const { clientWidth: width, clientHeight: height } = document.documentElement;
    const box = anchor.getBoundingClientRect();
    const gone =
      !isWanted(anchor) ||
      anchor.closest('[inert], [hidden]') ||
      box.width * box.height === 0 ||
      box.bottom <= 0 ||
      box.top >= height ||
      box.right <= 0 ||
      box.left >= width;
    if (gone) return hide();
    const size = { width: tip.offsetWidth, height: tip.offsetHeight };
    const room = { width, height, titlebar: titlebarArea() };
    // A bar at the top says it for all that stands in it.
    const prefersBelow = anchor.closest('[data-tooltip-placement="bottom"]') !== null;
    const { left, top, below } = placeTooltip(box, size, room, prefersBelow);
    const place = `${left}px ${top}px`;
    if (tip.dataset.place !== place) {
      tip.dataset.place = place;
      tip.style.left = `${left}px`;
      tip.style.top = `${top}px`;
      tip.toggleAttribute('data-below', below);
    }
    frame = requestAnimationFrame(() => follow(anchor));
  };

  const show = (anchor: HTMLElement) => {
    hide();
    if (!isWanted(anchor) || anchor.getClientRects().length === 0) return;
    // A modal dialog would cover a tooltip that stands outside it.
    (anchor.closest('dialog[open]') ?? document.body).append(tip);
    text.textContent = anchor.dataset.tooltip?.trim() ?? '';
    chord.textContent = chordText(anchor.dataset.tooltipShortcut ?? '');
    chord.hidden = !chord.textContent;
    tip.style.colorScheme = getComputedStyle(anchor).colorScheme;
    tip.hidden = false;
    tip.showPopover();
    shown = anchor;
    if ('tooltipDescription' in anchor.dataset) describe(anchor, true);
    follow(anchor);
  };

  // Not "pointerover": that comes too when the page moves under a pointer that rests.
  const move = (event: PointerEvent) => {
    if (event.pointerType === 'touch') return;
    if (event.target instanceof Node && tip.contains(event.target)) {
      // The pointer comes to read on, or to press what the tooltip covers.
      return coversControl(tip, event) ? hide() : clearTimeout(hideTimer);
    }
    const anchor = anchorOf(event.target);
    if (anchor === hovered) return;
    hovered = anchor;
    if (!anchor) return scheduleHide();
    if (anchor === shown) return clearTimeout(hideTimer);
    hide();
    showTimer = window.setTimeout(() => show(anchor), SHOW_DELAY);
  };
  const out = (event: PointerEvent) => {
    if (event.pointerType === 'touch') return;
    if (event.target instanceof Node && tip.contains(event.target)) scheduleHide();
    if (!hovered || anchorOf(event.relatedTarget) === hovered) return;
    hovered = null;
    clearTimeout(showTimer);
    scheduleHide();
  };
  const focusIn = ({ target }: FocusEvent) => {
    if (!(target instanceof Element) || !target.matches(':focus-visible')) return;
    const anchor = anchorOf(target);
    focused = anchor;
    // A menu gives the focus back while it closes, when nothing else can open yet.
    if (anchor) setTimeout(() => focused === anchor && show(anchor));
  };
  const focusOut = () => {
    focused = null;
    scheduleHide();
  };
  // What the pointer rests on stays known, so that its tooltip comes back only after the pointer has left.
  const dismiss = () => {
    focused = null;
    hide();
  };
  const press = (event: PointerEvent) => {
    if (event.pointerType !== 'touch') hovered = anchorOf(event.target);
    dismiss();
  };
  const key = (event: KeyboardEvent) => {
    if (event.key === 'Escape') dismiss();
  };

  const stop = new AbortController();
  const { signal } = stop;
  const capture = { capture: true, signal };
  document.addEventListener('pointermove', move, capture);
  document.addEventListener('pointerout', out, capture);
  document.addEventListener('focusin', focusIn, capture);
  document.addEventListener('focusout', focusOut, capture);
  document.addEventListener('pointerdown', press, capture);
  document.addEventListener('keydown', key, capture);
  window.addEventListener('blur', dismiss, { signal });
  return () => {
    stop.abort();
    dismiss();
    tip.remove();
  };
}

function coversControl(tip: Element, { clientX, clientY }: PointerEvent): boolean {
  const below = document.elementsFromPoint(clientX, clientY).find((element) => !tip.contains(element));
  return Boolean(below?.closest('button, a, input, select, textarea, [contenteditable="true"], [tabindex]'));
}

function anchorOf(target: EventTarget | null): HTMLElement | null {
  return target instanceof Element ? target.closest<HTMLElement>('[data-tooltip]') : null;
}

const isOpen = (anchor: HTMLElement) =>
  anchor.ariaExpanded === 'true' ||
  (anchor instanceof HTMLButtonElement && anchor.popoverTargetElement?.matches(':popover-open'));

/** There is something to say, and the element doesn't show it already. */
function isWanted(anchor: HTMLElement): boolean {
  if (!anchor.isConnected || !anchor.dataset.tooltip?.trim() || isOpen(anchor)) return false;
  if (!('tooltipOverflow' in anchor.dataset)) return true;
  const label = anchor.querySelector('[data-tooltip-label]') ?? anchor;
  return label.scrollWidth > label.clientWidth || label.scrollHeight > label.clientHeight;
}

/** Adds the tooltip to the element's accessible description, or takes it out again. */
function describe(anchor: HTMLElement, on: boolean) {
  const ids = (anchor.getAttribute('aria-describedby') ?? '').split(/\s+/).filter((id) => id && id !== ID);
  if (on) ids.push(ID);
  if (ids.length > 0) anchor.setAttribute('aria-describedby', ids.join(' '));
  else anchor.removeAttribute('aria-describedby');
}

const chordText = (chord: string) =>
  chord.replace(/\bMod\b/g, navigator.platform.includes('Mac') ? 'Cmd' : 'Ctrl').replaceAll('+', ' + ');
