import { createPortal } from 'react-dom';

/** A word about what was drawn. It belongs to the stage: the picture may be tiny, or reach far beyond it. */
export function StageNotice({ stage, text }: { stage: HTMLElement | null; text: string | undefined }) {
  if (!stage || !text) return null;
  return createPortal(
    <p className="lightbox-notice" role="status">
      {text}
    </p>,
    stage,
  );
}
