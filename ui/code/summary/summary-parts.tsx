import { Icon, SmallIcon } from '@varnok/shell/kit/icon';
import { useMemo } from 'react';
import { type SessionSource, sourceImageUrl } from './summary-data';

export const SUMMARY_SECTION_TITLES = {
  environment: 'Environment',
  progress: 'Progress',
  changes: 'Changes',
  context: 'Context',
  inUse: 'In use',
  sources: 'Sources',
} as const;
export type SummarySection = keyof typeof SUMMARY_SECTION_TITLES;

export function SourceThumb({ source: { image, mime } }: { source: Pick<SessionSource, 'image' | 'mime'> }) {
  // As long as the picture: made once, not with every word of an answer.
  const url = useMemo(() => (image === undefined ? undefined : sourceImageUrl({ image, mime })), [image, mime]);
  if (url === undefined) return <SmallIcon n="app-window" />;
  return <img src={url} alt="" loading="lazy" decoding="async" />;
}

export function CloseButton({ close }: { close: () => void }) {
  return (
    <button
      type="button"
      className="icon-button"
      aria-label="Close summary"
      data-tooltip="Close summary"
      onClick={close}
    >
      <Icon name="x" />
    </button>
  );
}
