/** The last part of a path; the whole path when that part is empty. */
export function baseName(path: string): string {
  return path.split(/[\\/]/).at(-1) || path;
}

export function pathToFileUrl(path: string): string {
  const segments = path.replaceAll('\\', '/').replace(/^\/+/, '').split('/');
  const encoded = segments.map((segment, at) =>
    at === 0 && /^[a-z]:$/i.test(segment) ? segment : encodeURIComponent(segment),
  );
  return `file:///${encoded.join('/')}`;
}
