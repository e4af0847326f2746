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

/** Cut off when it is too long; the row around it then shows it in its tooltip. */
export function FilePathLabel({ file }: { file: string }) {
  const name = Math.max(file.lastIndexOf('/'), file.lastIndexOf('\\')) + 1;
  return (
    <span className="cut file-path" data-tooltip-label="">
      <span>{file.slice(0, name)}</span>
      {file.slice(name)}
    </span>
  );
}
