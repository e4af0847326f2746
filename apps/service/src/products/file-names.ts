import type { FileRow } from '../files/file-records';

/** A file as the model of its conversation knows it. */
export interface KnownFile {
  file: FileRow;
  /** No other one has it. */
  name: string;
  /** None of its later versions was spoken of. */
  isNewest: boolean;
}

/** The files that were spoken of, by their ids. `versionsOf` answers all versions of a file, oldest first. */
export function nameFiles(
  spokenOf: readonly FileRow[],
  versionsOf: (file: FileRow) => readonly FileRow[],
): ReadonlyMap<string, KnownFile> {
  const known = new Map<string, KnownFile>();
  const taken = new Set<string>();
  const ids = new Set(spokenOf.map(({ id }) => id));
  for (const one of new Map(spokenOf.map((file) => [file.series, file])).values()) {
    const versions = versionsOf(one);
    const newest = versions.findLast(({ id }) => ids.has(id));
    for (const [at, file] of versions.entries()) {
      if (!ids.has(file.id)) continue;
      // Models write an "ü" as one sign and all blanks alike, whatever the system had that named the file.
      const plain = file.name.normalize().replace(/\s/g, ' ');
      // The user sees the same numbers.
      const wanted = file === newest ? plain : `${plain} (version ${at + 1})`;
      let name = wanted;
      for (let number = 2; taken.has(name); number++) name = `${wanted} (${number})`;
      taken.add(name);
      known.set(file.id, { file, name, isNewest: file === newest });
    }
  }
  return known;
}
