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

export function updatePlatform(platform: NodeJS.Platform = process.platform): UpdateManifest['platform'] {
  return platform === 'win32' ? 'win' : platform === 'darwin' ? 'osx' : 'linux';
}

/** The manifest when its signature holds and it is meant for this system and time. */
export function readManifest(
  _raw: Uint8Array,
  _signature: Uint8Array,
  _publicKey: string,
  _now: number,
  _platform: UpdateManifest['platform'],
): UpdateManifest {
  throw new Error('Not available');
}
