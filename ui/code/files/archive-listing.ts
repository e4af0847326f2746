import type { ArchiveEntry } from '@varnok/shell/files/read-archive';

/** What lies in an archive at one place. */
export interface ArchiveListing {
  /** Their own names. */
  folders: string[];
  files: ArchiveEntry[];
}

/** Entries that only name a folder say nothing that the others don't, unless it is empty. */
export function keptEntries(entries: readonly ArchiveEntry[]): ArchiveEntry[] {
  return entries.filter(({ name, size }) => !name.endsWith('/') || size === 0);
}

const byText = new Intl.Collator('en').compare;

/** `prefix` is empty at the archive's root, else it ends in "/". */
export function listArchive(entries: readonly ArchiveEntry[], prefix: string): ArchiveListing {
  const folders = new Set<string>();
  const files: ArchiveEntry[] = [];
  for (const entry of entries) {
    if (!entry.name.startsWith(prefix) || entry.name === prefix) continue;
    const end = entry.name.indexOf('/', prefix.length);
    if (end < 0) files.push(entry);
    else folders.add(entry.name.slice(prefix.length, end));
  }
  return { folders: [...folders].sort(byText), files: files.sort((a, b) => byText(a.name, b.name)) };
}

export function archiveSummary(entries: readonly ArchiveEntry[]): { files: number; bytes: number } {
  const files = entries.filter(({ name }) => !name.endsWith('/')).length;
  return { files, bytes: entries.reduce((sum, { size }) => sum + size, 0) };
}
