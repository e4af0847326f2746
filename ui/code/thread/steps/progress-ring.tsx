interface ProgressRingProps {
  /** More than 100 counts as 100. */
  percent: number;
  /** Side in pixels. */
  size: number;
}

export function ProgressRing({ percent, size }: ProgressRingProps) {
  return (
    <svg
      className="ring"
      width={size}
      height={size}
      viewBox="0 0 40 40"
      strokeWidth={size > 20 ? 2.7 : 3}
      aria-hidden="true"
    >
      <circle cx="20" cy="20" r="17" />
      {percent > 0 && (
        <circle cx="20" cy="20" r="17" pathLength="100" strokeDasharray={`${Math.min(percent, 100)} 100`} />
      )}
    </svg>
  );
}
