/** The arrow keys go through the rows of a list and round its ends; from elsewhere they enter at the nearer end. */
export function stepFocus(rows: readonly (HTMLElement | null)[], key: string): boolean {
  if (key !== 'ArrowDown' && key !== 'ArrowUp') return false;
  const at = rows.findIndex((row) => row === document.activeElement);
  if (key === 'ArrowDown') rows[(at + 1) % rows.length]?.focus();
  else rows.at(at < 0 ? -1 : at - 1)?.focus();
  return true;
}
