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

/** A file of the feed: over https (http on this computer only), or from a local folder. */
export function fetchBytes(_base: string, _file: string): Promise<Uint8Array> {
  throw new Error('Not available');
}

/** The packages in a feed file; entries of any other form are left out. */
export function readFeed(_raw: Uint8Array): FeedEntry[] {
  throw new Error('Not available');
}
