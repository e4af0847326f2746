/*
 * Reads a family's folder through its manifest and gives the licence and the faces with absolute
 * paths. The manifest is parsed as unknown data and checked before any font file is looked at. One
 * malformed face or one missing or empty file makes the whole family undefined, and errors on the
 * way end the same way instead of reaching the caller.
 */
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '../document/fields';
import { isAllowedFontLicense } from './font-families';
import { FONT_FORMATS, type FoundFace, type StoredFace } from './font-tables';

/** `manifest.json` beside a family's files: those that came with the application, and downloaded ones. */
export interface FontManifest {
  readonly family: string;
  readonly slug: string;
  readonly license: string;
  readonly source: string;
  /** ISO 8601. */
  readonly updatedAt: string;
  readonly faces: readonly StoredFace[];
}

export interface KeptFamily {
  readonly license: string;
  readonly faces: readonly FoundFace[];
}

/** The fonts that came with the application. */
export function ownFontsDir(repoRoot: string): string {
  return join(repoRoot, 'canvas/fonts');
}

/** A family with all its files, or nothing. */
export async function readKeptFamily(folder: string): Promise<KeptFamily | undefined> {
  try {
    const manifest: unknown = JSON.parse(await readFile(join(folder, 'manifest.json'), 'utf8'));
    const { license, faces } = isRecord(manifest) ? manifest : {};
    if (typeof license !== 'string' || !isAllowedFontLicense(license)) return undefined;
    if (!Array.isArray(faces) || faces.length === 0 || !faces.every(isStoredFace)) return undefined;
    // Paths are joined only after isStoredFace has passed every file name.
    const found = faces.map((face) => ({ ...face, absolutePath: join(folder, face.file) }));
    // A missing file makes stat reject, which the catch below turns into undefined.
    const sizes = await Promise.all(found.map(async ({ absolutePath }) => (await stat(absolutePath)).size));
    return sizes.every((size) => size > 0) ? { license, faces: found } : undefined;
  } catch {
    return undefined;
  }
}

function isStoredFace(face: unknown): face is StoredFace {
  if (!isRecord(face)) return false;
  // A missing unicodeRange passes as empty text. Of file names, "inter-400.woff2" passes, while
  // "../a.woff2" fails at its first character.
  const { weight, style, file, format, unicodeRange = '' } = face;
  return (
    (typeof weight === 'number' || typeof weight === 'string') &&
    (style === 'normal' || style === 'italic') &&
    // A name, never a way out of the folder.
    typeof file === 'string' &&
    /^\w[\w.-]*$/.test(file) &&
    FONT_FORMATS.some((known) => known === format) &&
    typeof unicodeRange === 'string'
  );
}
