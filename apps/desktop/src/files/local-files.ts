import type { FileInfo } from '../shared/desktop-records';

export interface LocalFilesOptions {
  /** Folders whose files are allowed; asked at each check. */
  projects(): readonly string[];
  roots(): readonly string[];
  platform?: NodeJS.Platform;
}
/** Files of the user's computer, inside allowed folders only. Arguments may be anything. */
export interface LocalFiles {
  allowed(file: unknown): file is string;
  /** The resolved path, or a failure when the file is not allowed. */
  check(file: unknown): string;
  /** Allows one file. */
  grant(file: unknown): void;
  info(file: unknown): Promise<FileInfo>;
  readText(file: unknown): Promise<{ text: string; modified: number }>;
  /** Answers the new modification time. */
  writeText(file: unknown, text: unknown): Promise<number>;
  serve(request: Request, file: unknown): Promise<Response>;
  /** Calls back with the resolved path after each change; answers a function that ends the watch. */
  watch(file: unknown, changed: (path: string) => void): () => void;
}

export function createLocalFiles(_options: LocalFilesOptions): LocalFiles {
  throw new Error('Not available');
}
