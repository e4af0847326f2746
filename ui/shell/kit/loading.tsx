import { type ReactNode, useEffect, useState } from 'react';

type SkeletonShape = 'rows' | 'cards' | 'document' | 'prompts' | 'metadata' | 'lines';

/** Keeps the layout of what is being loaded. */
export function Skeleton(props: { label: string; shape?: SkeletonShape; rows?: number; className?: string }) {
  const { label, shape = 'rows', rows = 3, className } = props;
  return (
    <div className={className} role="status">
      <span className="unseen">{label}</span>
      <ul className={`skeleton ${shape}`} aria-hidden="true">
        {Array.from({ length: rows }, (_, row) => (
          <li key={row}>
            <span />
          </li>
        ))}
      </ul>
    </div>
  );
}

/** A small turning ring. Without a label it only accompanies a text. */
export function LoadingSignal({ label, className }: { label?: string; className?: string }) {
  return (
    <span className={className} role={label ? 'status' : undefined} aria-hidden={label ? undefined : true}>
      <span className="spinner" aria-hidden="true" />
      {label && <span className="unseen">{label}</span>}
    </span>
  );
}

/** A load that ends sooner shows no text at all. */
const NOTICEABLE = 400;

export function DelayedStatus({ children, className }: { children: ReactNode; className?: string }) {
  const [shown, setShown] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setShown(true), NOTICEABLE);
    return () => clearTimeout(timer);
  }, []);
  if (!shown) return null;
  return (
    <p className={className} role="status">
      {children}
    </p>
  );
}
