import { useState } from 'react';

interface AvatarProps {
  name: string;
  image?: string | null;
  /** Empty where the name stands beside it. */
  alt?: string;
  large?: boolean;
}

/** The photo of an account, or letters of its name where there is none that could be shown. */
export function Avatar({ name, image, alt = '', large = false }: AvatarProps) {
  const [broken, setBroken] = useState<string>();
  const className = large ? 'avatar large' : 'avatar';
  if (image && image !== broken) {
    return (
      <img className={className} src={image} alt={alt} referrerPolicy="no-referrer" onError={() => setBroken(image)} />
    );
  }
  return (
    <span className={className} aria-hidden="true">
      {userInitials(name, large ? 1 : 2)}
    </span>
  );
}

/** The first letters of the first words. */
export function userInitials(name: string, words = 2): string {
  return name
    .split(/\s+/)
    .filter(Boolean)
    .slice(0, words)
    .map((word) => Array.from(word)[0])
    .join('')
    .toLocaleUpperCase();
}
