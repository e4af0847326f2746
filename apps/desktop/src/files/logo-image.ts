import type { AppLogo } from '../shared/desktop-records';

export interface LogoService {
  /** Origin of the service, https only; without it there are no logos. */
  origin?: string;
  fetch: typeof fetch;
}

/** Nothing when the source is refused or does not answer with a picture. */
export function fetchAppLogo(_source: unknown, _service: LogoService): Promise<AppLogo | undefined> {
  throw new Error('Not available');
}
