/** What was copied as files. Spreadsheets and word processors add a picture to the words they copy. */
export function pastedFiles(data: DataTransfer | null): File[] {
  const files = Array.from(data?.files ?? []);
  const isText = data?.types.includes('text/html') && data.getData('text/plain') !== '';
  return isText && files.every(({ type }) => type.startsWith('image/')) ? [] : files;
}
