import { type RefObject, useCallback, useEffect, useRef, useState } from 'react';
import type { OpenSession } from '../workspace/use-open-session';

export interface SummaryPlacement {
  open: boolean;
  /** It would cover the thread, so it waits aside until it is asked for. */
  visible: boolean;
  toggle: () => void;
  close: () => void;
}

/** Shows the Summary beside the thread, or over it for as long as the user looks at it. */
export function useSummaryPlacement(pane: RefObject<HTMLElement | null>, session: OpenSession): SummaryPlacement {
  const [open, setOpen] = useState(false);
  const [overlaps, setOverlaps] = useState(false);
  const [onDemand, setOnDemand] = useState(false);
  const visible = open && (!overlaps || onDemand);

  const last = useRef<boolean>(undefined);
  const hasTurns = session.turns.length > 0;
  useEffect(() => {
    const area = pane.current;
    if (!open || !area) return;
    last.current = undefined;
    const measure = () => {
      const covers = coversContent(area);
      if (covers === undefined || covers === last.current) return;
      if (last.current !== undefined) setOnDemand(false);
      last.current = covers;
      setOverlaps(covers);
    };
    const sizes = new ResizeObserver(measure);
    sizes.observe(area);
    for (const child of area.children) sizes.observe(child);
    return () => sizes.disconnect();
  }, [pane, open, hasTurns, session.folder]);

  useEffect(() => {
    if (!onDemand || !overlaps) return;
    const pressed = ({ target }: Event) => {
      if (target instanceof Element && !target.closest('.sum-float, [data-summary-button]')) setOnDemand(false);
    };
    window.addEventListener('pointerdown', pressed, true);
    return () => window.removeEventListener('pointerdown', pressed, true);
  }, [onDemand, overlaps]);

  const toggle = () => {
    setOpen(!visible);
    setOnDemand(!visible);
  };
  const close = useCallback(() => {
    setOpen(false);
    setOnDemand(false);
    // Whoever writes goes on writing.
    if (document.activeElement?.closest('.sum-float')) {
      document.querySelector<HTMLElement>('[data-summary-button]')?.focus();
    }
  }, []);
  return { open, visible, toggle, close };
}

/** Whether the Summary lies over thread or dock; nothing without either. */
function coversContent(pane: Element): boolean | undefined {
  const children = [...pane.children].filter((child) => child instanceof HTMLElement);
  const float = children.find(({ classList }) => classList.contains('sum-float'));
  const content = children.filter(({ classList }) => classList.contains('thread') || classList.contains('dock'));
  if (!float || content.length === 0) return undefined;
  const edges = content.map((child) => {
    const { paddingRight } = getComputedStyle(child);
    return child.offsetLeft + child.clientLeft + child.clientWidth - Number.parseFloat(paddingRight);
  });
  return float.offsetLeft < Math.max(...edges);
}
