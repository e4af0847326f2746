/*
 * Stores imported backgrounds for Code, one file per asset in a root folder. An import is checked
 * by extension, size and first bytes; then PNG and JPEG go through the supplied converter, while
 * other formats are copied as they are. The returned asset carries the id and format from which
 * the path is derived again for serving and removing, so the caller has to keep it. Which asset is
 * current isn't remembered here, and an import leaves earlier files alone.
 */
import { randomUUID } from 'node:crypto';
import { copyFile, mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import type { Desktop } from '../host/application-host';
import { notFound } from '../pages/interface-files';
import { type BackgroundFormat, backgroundFormats, type CodeAppearance } from '../shared/code-appearance';
import { oneOf } from '../shared/values';
import { readStart } from './read-start';
import { serveFile } from './serve-file';
import { allOf, anyOf, type ByteTest, isJpeg, isPng, isWebp, spells } from './signatures';

export type ImportedBackground = NonNullable<CodeAppearance['imported']>;

/** The background that the user has imported for Code. */
export interface CodeBackgroundFiles {
  import(source: string): Promise<ImportedBackground>;
  remove(asset: ImportedBackground): Promise<void>;
  /** Answers with the imported background, if that is the one asked for. */
  serve(request: Request, asset: ImportedBackground | null, id: unknown): Promise<Response>;
}

const LIMIT_BYTES = 100 * 1024 * 1024;
const LONGEST_NAME = 160;
const LONGEST_SIDE = 2560;
const JPEG_QUALITY = 88;
/**
 * Just enough to reach the flags of an extended WebP, which sit at byte 20.
 */
const SIGNATURE_BYTES = 21;
/**
 * A bit within the flags: 2 & 2 is set and means animated, 16 & 2 is 0 and means still.
 */
const ANIMATION_FLAG = 2;

const isExtendedWebp = spells('VP8X', 12);
const signatures: Record<BackgroundFormat, ByteTest> = {
  png: isPng,
  jpg: isJpeg,
  jpeg: isJpeg,
  webp: allOf(isWebp, anyOf(spells('VP8 ', 12), spells('VP8L', 12), isExtendedWebp)),
  mp4: spells('ftyp', 4),
  webm: spells('\x1a\x45\xdf\xa3'),
};

export function createCodeBackgroundFiles(root: string, toJpeg: Desktop['toJpeg']): CodeBackgroundFiles {
  // The user's file name takes no part in the path.
  const fileOf = ({ id, format }: ImportedBackground) => join(root, `${id}.${format}`);

  async function store(source: string, format: BackgroundFormat, target: string): Promise<void> {
    await mkdir(root, { recursive: true });
    if (!isPhoto(format)) return copyFile(source, target);
    const picture = await readFile(source);
    const jpeg = await toJpeg(picture, LONGEST_SIDE, JPEG_QUALITY).catch(() => {
      throw new Error('This image could not be opened.');
    });
    await writeFile(target, jpeg);
  }

  return {
    async import(source) {
      const format = await checkFormat(source);
      const asset: ImportedBackground = {
        id: randomUUID(),
        name: basename(source).slice(0, LONGEST_NAME),
        format: isPhoto(format) ? 'jpg' : format,
      };
      try {
        await store(source, format, fileOf(asset));
        return asset;
      } catch (error) {
        // Removes what a failed copy or write left; a failure of the removal is swallowed, so the
        // caller gets the first error.
        await rm(fileOf(asset), { force: true }).catch(() => {});
        throw error;
      }
    },
    remove: (asset) => rm(fileOf(asset), { force: true }),
    // The requested id is only compared and never becomes part of a path.
    serve: async (request, asset, id) => (asset && asset.id === id ? serveFile(request, fileOf(asset)) : notFound()),
  };
}

const isPhoto = (format: BackgroundFormat) => format === 'png' || format === 'jpg' || format === 'jpeg';

async function checkFormat(source: string): Promise<BackgroundFormat> {
  const format = oneOf(backgroundFormats, extname(source).slice(1).toLowerCase());
  if (!format) throw new Error('Choose a PNG, JPEG, WebP, MP4 or WebM file.');
  const stats = await stat(source).catch(() => undefined);
  // A missing file, a folder and an empty file share the message for size; exactly 100 MB still
  // passes.
  if (!stats?.isFile() || stats.size === 0 || stats.size > LIMIT_BYTES) {
    throw new Error('Choose a file smaller than 100 MB.');
  }
  const start = await readStart(source, SIGNATURE_BYTES);
  if (!signatures[format](start)) throw new Error('This file does not match its format.');
  // In a file too short to have the flags byte, undefined becomes NaN and NaN & 2 is 0, so it
  // counts as still.
  const animated = isExtendedWebp(start) && (Number(start[SIGNATURE_BYTES - 1]) & ANIMATION_FLAG) !== 0;
  if (format === 'webp' && animated) throw new Error('Choose an MP4 or WebM file for an animated background.');
  return format;
}
