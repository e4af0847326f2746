import { appendFile } from 'node:fs/promises';
import { openAddress } from '@varnok/common/open-outside';
import { chromiumPath } from '../../../../scripts/chromium.js';
import type { CodeHost } from './code-host';

/** Opens a web page in the user's browser. */
export async function openPage({ paths }: Pick<CodeHost, 'paths'>, url: string): Promise<void> {
  const { VARNOK_CODE_RELEASE: development, VARNOK_DESKTOP_BROWSER_LOG: log } = process.env;
  if (development && log) return appendFile(log, `${url}\n`);
  try {
    await openAddress(url, chromiumPath(), paths.cache);
  } catch (error) {
    throw new Error(`No browser could be opened. Open this address yourself: ${url}`, { cause: error });
  }
}
