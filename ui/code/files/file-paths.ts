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

/** The path of a file URL; nothing for a broken one. */
export function fileUrlToPath(url: string): string | undefined {
  if (!URL.canParse(url)) return undefined;
  const { host, pathname } = new URL(url);
  const path = decodedPath(pathname)?.replace(/^\/(?=[a-z]:)/i, '');
  return host && path !== undefined ? `//${host}${path}` : path;
}

export function decodedPath(text: string): string | undefined {
  try {
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}
