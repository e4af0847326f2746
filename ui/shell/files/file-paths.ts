/** The last part of a path; the whole path when that part is empty. */
export function baseName(path: string): string {
  return path.split(/[\\/]/).at(-1) || path;
}

/** The path without its last part and the separator before it. */
export function dirName(path: string): string {
  return path.slice(0, Math.max(0, path.length - baseName(path).length - 1));
}

/** What follows the last dot of a name, in lower case. */
export function extensionOf(name: string): string {
  return /\.([^./\\]+)$/.exec(name)?.[1]?.toLowerCase() ?? '';
}

/**
 * Address under which the page gets a file of this computer, as far as it is allowed. Its time
 * of change makes a new address of a changed file, which pictures and players then load anew.
 */
export function localFileUrl(path: string, modified?: number): string {
  return `/local-file?path=${encodeURIComponent(path)}${modified === undefined ? '' : `&modified=${modified}`}`;
}

export function pathToFileUrl(path: string): string {
  // Only Windows parts folders by backslashes. Elsewhere they belong to a name, of files out of its archives for example.
  const slashed = path.startsWith('/') ? path : path.replaceAll('\\', '/');
  const segments = slashed.replace(/^\/+/, '').split('/');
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

/** "index.js:238" is a file and a line in it, though it looks like an address with a scheme. */
export function isFilePosition(text: string): boolean {
  return /^[^/\\:?#]+\.[^./\\:?#]+:\d+(?::\d+)?$/.test(text);
}
