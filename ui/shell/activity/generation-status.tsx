import type { ChatMessage } from '@varnok/desktop/shared/service-records';
import { useEffect, useState } from 'react';
import { ImageWaitAnimation } from './image-wait';
import { ProcessingLabel } from './processing-label';

/** What is read of an answer. */
export type PendingAnswer = Pick<
  ChatMessage,
  'state' | 'text' | 'image' | 'generated' | 'video' | 'file_activity' | 'search_activity'
>;

const searchTexts = {
  sources: 'Reading sources…',
  comments: 'Reading comments…',
  products: 'Checking products…',
  transcript: 'Reading video transcript…',
} as const;

const fileTexts = {
  publish_files: 'Checking file…',
  read_file: 'Reading file…',
  write_file: 'Creating file…',
  run_code: 'Creating file…',
} as const;

/** Milliseconds without a new word, after which a half answer would look whole. */
const SILENCE = 5000;

/** What an answer does until there is something to read or to see, and when its words stay away. */
export function GenerationStatus(answer: PendingAnswer) {
  const { state, text: written, image, generated, video } = answer;
  const [silentAt, setSilentAt] = useState<string>();
  useEffect(() => {
    if (state !== 'responding') return undefined;
    const timer = setTimeout(() => setSilentAt(written), SILENCE);
    return () => clearTimeout(timer);
  }, [state, written]);
  if (video?.result) return null;
  if (video && (state === 'queued' || state === 'responding')) {
    return <ImageWaitAnimation aspectRatio={video.aspect_ratio ?? '16:9'} label={videoText(video)} />;
  }
  if (state === 'responding' && image && !generated) {
    const label = image.references.length > 0 ? 'Editing image' : 'Creating image';
    return <ImageWaitAnimation aspectRatio={image.aspectRatio} label={label} />;
  }
  const text = generated ? undefined : statusText(answer, silentAt === written);
  if (!text) return null;
  return (
    <p className="generation-status" role="status" aria-label={text}>
      <ProcessingLabel label={text} />
    </p>
  );
}

function videoText({ state, provider_state }: NonNullable<PendingAnswer['video']>): string {
  if (state === 'downloading') return 'Saving video';
  if (provider_state === 'queued') return 'Video queued';
  return provider_state === 'running' ? 'Creating video' : 'Preparing video';
}

function statusText(answer: PendingAnswer, isSilent: boolean): string | undefined {
  const { state, text, file_activity, search_activity } = answer;
  switch (state) {
    case 'queued':
      return 'Preparing response…';
    case 'selecting':
      return 'Selecting model…';
    case 'verifying':
      return 'Checking usage…';
    case 'searching':
      // Newer services may know more kinds of search.
      return (search_activity && searchTexts[search_activity]) ?? 'Searching…';
    case 'responding':
      if (file_activity) return fileTexts[file_activity] ?? 'Preparing response…';
      return text.trim() && !isSilent ? undefined : 'Preparing response…';
    default:
      return undefined;
  }
}
