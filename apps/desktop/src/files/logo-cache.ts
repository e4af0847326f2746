import type { LogoService } from './logo-image';

/** Logos of connected apps on disk, so that the page has them at once. */
export interface AppLogoCache {
  /** For the page's start attributes. */
  knownIDs(): string[];
  serve(request: Request, id: unknown): Promise<Response>;
  refresh(id: unknown, source: unknown): Promise<'updated' | 'unchanged' | false>;
}

export function createAppLogoCache(_root: string, _service: LogoService): AppLogoCache {
  throw new Error('Not available');
}
