/** What a request for a picture is called in the text of a message. */
export function imageActionLabel(references: readonly string[]): string {
  const { length } = references;
  return length === 0 ? 'Create image' : `Create image · ${length} reference${length === 1 ? '' : 's'}`;
}
