/*
 * Packages and their list.
 *
 * A feed folder holds `releases.<channel>.json`, {"Assets": FeedEntry[]}, and
 * the packages it names. A package is a zip archive (stored or deflated):
 *
 * - "Full": every file of the application folder under its path there;
 * - "Delta": only files that are new or changed since the release before it,
 *   and `delta.json`, {"from": "1.2.3", "removed": ["programs/old.js", …]}.
 *   Deltas are applied one after the other, each to the version of its `from`.
 *
 * Paths use "/" and never leave the folder; there are no links. The upper half
 * of an entry's external attributes holds the file's Unix mode, as usual.
 */

/** One package in a feed, as the list writes it. */
export interface FeedEntry {
  Type: 'Full' | 'Delta';
  Version: string;
  FileName: string;
  /** 64 hex digits. */
  SHA256: string;
  Size: number;
}

/** The packages in a feed file; entries of other types are left out. */
export function readFeed(raw: Uint8Array): FeedEntry[] {
  const { Assets }: { Assets?: unknown } = Object(JSON.parse(new TextDecoder().decode(raw)));
  return Array.isArray(Assets) ? Assets.flatMap(readEntry) : [];
}

function readEntry(value: unknown): FeedEntry[] {
  const { Type, Version, FileName, SHA256, Size }: Partial<Record<keyof FeedEntry, unknown>> = Object(value);
  if ((Type !== 'Full' && Type !== 'Delta') || typeof Version !== 'string') return [];
  // The rest counts only once the package is wanted.
  return [{ Type, Version, FileName: String(FileName), SHA256: String(SHA256), Size: Number(Size) }];
}
