import { verify } from 'node:crypto';
import { versionPattern } from '../host/versions';
import { isRecord } from '../shared/values';

/** What a release publishes about itself, signed. */
export interface UpdateManifest {
  schema: 1;
  platform: 'win' | 'osx' | 'linux';
  version: string;
  feed: { file: string; sha256: string; size: number };
  publishedAt: string;
  expiresAt: string;
  /** The release may take an installation back to an older version. */
  rollback: boolean;
}

export const MANIFEST_FILE = 'varnok-desktop.json';
export const SIGNATURE_FILE = `${MANIFEST_FILE}.sig`;

/** Clocks of publisher and user may differ by this much. */
const CLOCK_TOLERANCE_MS = 10 * 60 * 1000;

export function updatePlatform(): UpdateManifest['platform'] {
  if (process.platform === 'win32') return 'win';
  return process.platform === 'darwin' ? 'osx' : 'linux';
}

/** The manifest when its signature holds and it is meant for this system and time. */
export function readManifest(
  raw: Uint8Array,
  signature: Uint8Array,
  publicKey: string,
  now: number,
  platform: UpdateManifest['platform'],
): UpdateManifest {
  if (!verify('sha256', raw, publicKey, signature)) throw new Error('Update manifest signature is invalid');
  const value: unknown = JSON.parse(new TextDecoder().decode(raw));
  const { schema, version, rollback, publishedAt, expiresAt, ...rest } = isRecord(value) ? value : {};
  if (schema !== 1 || rest.platform !== platform || typeof version !== 'string' || !versionPattern.test(version)) {
    throw new Error('Update manifest is not for this app');
  }
  const feed = readFeedHead(rest.feed);
  if (!feed) throw new Error('Update manifest feed is invalid');
  // Comparisons with what is no date are false.
  const valid = Date.parse(String(expiresAt)) > now && Date.parse(String(publishedAt)) <= now + CLOCK_TOLERANCE_MS;
  if (!valid) throw new Error('Update manifest has expired');
  return {
    schema,
    platform,
    version,
    feed,
    publishedAt: String(publishedAt),
    expiresAt: String(expiresAt),
    rollback: rollback === true,
  };
}

function readFeedHead(value: unknown): UpdateManifest['feed'] | undefined {
  const { file, sha256, size } = isRecord(value) ? value : {};
  if (typeof file !== 'string' || !/^releases\.[a-z0-9-]+\.json$/.test(file)) return undefined;
  if (typeof sha256 !== 'string' || !/^[0-9a-f]{64}$/.test(sha256) || typeof size !== 'number') return undefined;
  return { file, sha256, size };
}
