import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { onTestFinished, vi } from 'vitest';

export interface AssetService {
  readonly origin: string;
  /** Paths with their queries, in order. */
  readonly requests: string[];
}

/** A service for fonts and icons, for the running test alone. */
export async function startAssetService(
  variable: 'VARNOK_FONTS_URL' | 'VARNOK_ICONS_URL',
  answer: (url: URL, response: ServerResponse, request: IncomingMessage) => void,
): Promise<AssetService> {
  const requests: string[] = [];
  const server = createServer((request, response) => {
    const url = new URL(request.url ?? '', origin);
    requests.push(url.pathname + url.search);
    answer(url, response, request);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  vi.stubEnv(variable, origin);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    server.closeAllConnections();
    server.close();
  });
  return { origin, requests };
}
