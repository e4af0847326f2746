/**
 * The way from the page to the shell. Outside a page (unit tests of functions
 * that stand near a component) there is no bridge.
 */
export const desktop = globalThis.window?.varnokDesktop;
export const code = desktop?.code;

/** The one sentence shown to the user for any failure, without the way it came and the name of its kind. */
export function failure(error: unknown): string {
  const text = error instanceof Error ? error.message : String(error);
  return text.replace(/^Error invoking remote method '[^']*': (?:\w*Error: )?/, '');
}

/** What a folder or file is called: the last part of its path. */
export function folderName(path: string): string {
  return path.split(/[\\/]/).filter(Boolean).at(-1) ?? path;
}
