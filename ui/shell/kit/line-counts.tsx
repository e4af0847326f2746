/** Added and deleted lines; the second sign is a minus, not a hyphen. */
export function LineCounts({ a, d }: { a: number; d: number }) {
  return (
    <span className="counts">
      <ins>+{a}</ins>
      <del>−{d}</del>
    </span>
  );
}
