import { useState } from 'react';
import './avatar.css';

interface AvatarProps {
  name: string;
  image?: string | null;
  /** Empty where the name stands beside it. */
  alt?: string;
}

/** The photo of an account, or the first letter of its name where there is none that could be shown. */
export function Avatar({ name, image, alt = '' }: AvatarProps) {
  const [broken, setBroken] = useState<string>();
  if (image && image !== broken) {
    return <img className="avatar account-avatar" src={image} alt={alt} onError={() => setBroken(image)} />;
  }
  const [first = ''] = name.trim();
  return (
    <span className="avatar account-avatar" aria-hidden="true">
      {first.toLocaleUpperCase()}
    </span>
  );
}
