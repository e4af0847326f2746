import { useState } from 'react';
import { Icon } from '../kit/icon';

/** A picture in small, or a sign that it can't be shown. */
export function Thumbnail({ url }: { url: string }) {
  const [hasFailed, setHasFailed] = useState(false);
  if (hasFailed) return <Icon name="image-off" />;
  return <img src={url} alt="" loading="lazy" decoding="async" draggable={false} onError={() => setHasFailed(true)} />;
}
