import { SmallIcon } from '@varnok/shell/kit/icon';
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

export function SourceThumb({ source }: { source: Pick<SessionSource, 'image' | 'mime'> }) {
  if (source.image === undefined) return <SmallIcon n="app-window" />;
  return <img src={sourceImageUrl(source)} alt="" loading="lazy" decoding="async" />;
}
