import { readdir, readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomically } from '@varnok/common/atomic-file';
import { isValidCanvasId } from '../document/ids';
import { countCanvasItems } from '../document/page-items';
import type { CanvasDocument } from '../document/types';
import { keepDocument } from '../document/versions';
import { changePreferences, isMissingFile, preferencesPath, readAllPreferences } from './design-preferences';
import { documentText, validateCanvasDocument } from './document-file';
import { canvasProjectDir } from './project-folders';
import type { CanvasPreferenceChange, CanvasPreferences, CanvasSummary, PreferenceScope } from './records';

const EXTENSION = '.canvas.json';

/** Canvas documents and design preferences as files of the Code home. Callers allow one save at a time per document. */
export class CanvasStore {
  /** What the listing told of each file last time, and of which version of it. */
  readonly #summaries = new Map<string, { version: string; summary: CanvasSummary | undefined }>();

  /** The Code home is resolved at every call, so a changed environment takes effect at once. */
  constructor(private readonly codeHome?: string) {}

  filePath(projectDir: string, canvasId: string): string {
    if (!isValidCanvasId(canvasId)) throw new Error(`Invalid canvas ID: "${canvasId}"`);
    return join(canvasProjectDir(projectDir, this.codeHome), `${canvasId}${EXTENSION}`);
  }

  /** Gives the path of the file. */
  async save(projectDir: string, doc: CanvasDocument): Promise<string> {
    const path = this.filePath(projectDir, validateCanvasDocument(doc).id);
    // A kept document can't change while its text is being written.
    await writeFileAtomically(path, documentText(keepDocument(doc)));
    return path;
  }

  /** A missing file fails with the file system's own error. */
  async load(projectDir: string, canvasId: string): Promise<CanvasDocument> {
    const doc = validateCanvasDocument(JSON.parse(await readFile(this.filePath(projectDir, canvasId), 'utf8')));
    // A copied file would be saved over the canvas that it was copied from.
    if (doc.id !== canvasId) throw new Error('Invalid canvas document id');
    return doc;
  }

  /** The canvases with content, newest first; files that can't be read as one are passed over. */
  async list(projectDir: string): Promise<CanvasSummary[]> {
    const folder = canvasProjectDir(projectDir, this.codeHome);
    const names = (await namesIn(folder)).filter((name) => name.endsWith(EXTENSION));
    const read = (name: string) => this.#summary(projectDir, join(folder, name), name.slice(0, -EXTENSION.length));
    const summaries = await Promise.all(names.map((name) => read(name).catch(() => undefined)));
    const time = ({ updatedAt }: CanvasSummary) => String(updatedAt);
    return summaries
      .filter((summary) => summary !== undefined)
      .sort((a, b) => (time(a) < time(b) ? 1 : time(a) > time(b) ? -1 : 0));
  }

  /** Reads a file again only when it is another one than before: large canvases take their time. */
  async #summary(projectDir: string, filePath: string, id: string): Promise<CanvasSummary | undefined> {
    const { mtimeMs, size, ino } = await stat(filePath);
    const version = `${mtimeMs} ${size} ${ino}`;
    const known = this.#summaries.get(filePath);
    if (known?.version === version) return known.summary;
    const doc = await this.load(projectDir, id).catch(() => undefined);
    const { frameCount = 0, layerCount = 0, total = 0 } = doc ? countCanvasItems(doc) : {};
    const summary =
      doc && total > 0
        ? {
            id,
            name: doc.name,
            revision: doc.revision,
            pageCount: doc.pages.length,
            frameCount,
            layerCount,
            updatedAt: doc.updatedAt,
            filePath,
          }
        : undefined;
    this.#summaries.set(filePath, { version, summary });
    return summary;
  }

  /** Whether there was a file to remove. */
  async remove(projectDir: string, canvasId: string): Promise<boolean> {
    try {
      await rm(this.filePath(projectDir, canvasId));
      return true;
    } catch (error) {
      if (isMissingFile(error)) return false;
      throw error;
    }
  }

  memoryPath(projectDir: string, scope: PreferenceScope): string {
    return preferencesPath(projectDir, scope, this.codeHome);
  }

  memory(projectDir: string): Promise<CanvasPreferences> {
    return readAllPreferences(projectDir, this.codeHome);
  }

  changeMemory(projectDir: string, change: CanvasPreferenceChange, sourceName?: string): Promise<CanvasPreferences> {
    return changePreferences(projectDir, change, sourceName, this.codeHome);
  }
}

async function namesIn(folder: string): Promise<string[]> {
  try {
    return await readdir(folder);
  } catch (error) {
    if (isMissingFile(error)) return [];
    throw error;
  }
}
