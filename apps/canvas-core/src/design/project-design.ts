import { open, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isInside } from '@varnok/common/is-inside';
import { emptyTokens, mergeCanvasTokens, TOKEN_BUCKETS } from '../document/new-document';
import type { CanvasTokens, TokenBucket } from '../document/types';

/** What a project says about its look. */
export interface RepoDesignContext {
  readonly hasDesignDoc: boolean;
  /** From the project's folder. */
  readonly designDocPath?: string;
  /** The document's beginning. */
  readonly designDocSummary?: string;
  /** The style sheets with custom properties. */
  readonly cssFiles: readonly string[];
  readonly tokens: CanvasTokens;
  /** Of all custom properties, also those that are no tokens. */
  readonly rawVarCount: number;
}

const DESIGN_DOC_CANDIDATES = ['DESIGN.md', 'docs/DESIGN.md', 'docs/design.md', 'docs/diseno.md'];
const CSS_TOKEN_CANDIDATES = [
  'tokens.css',
  'theme.css',
  'styles/tokens.css',
  'src/tokens.css',
  'src/theme.css',
  'src/styles/tokens.css',
  'src/styles/theme.css',
  'src/index.css',
  'src/globals.css',
  'app/globals.css',
  'apps/web/app/globals.css',
  'apps/desktop/renderer/code/code.css',
];
const MAX_DOC_CHARS = 2400;
const MAX_VARS_PER_BUCKET = 32;
const MAX_VALUE_CHARS = 160;
/** Bytes. Nobody writes so much by hand, and it is read each time an agent asks. */
const LONGEST_DOC = 64 * 1024;
const LONGEST_CSS = 1024 * 1024;

/** Reads the project's design document and style sheets where they usually lie; what can't be read is passed over. */
export async function extractRepoDesignContext(projectDir: string): Promise<RepoDesignContext> {
  const [doc, sheets] = await Promise.all([
    readDesignDoc(projectDir),
    Promise.all(CSS_TOKEN_CANDIDATES.map((path) => readBeginning(projectDir, path, LONGEST_CSS))),
  ]);
  const found = sheets.map((text) => extractCssCustomProperties(text ?? ''));
  return {
    hasDesignDoc: doc !== undefined,
    ...doc,
    cssFiles: CSS_TOKEN_CANDIDATES.filter((_, at) => found[at]?.count),
    tokens: found.reduce((merged, { tokens }) => mergeCanvasTokens(merged, tokens), emptyTokens()),
    rawVarCount: found.reduce((sum, { count }) => sum + count, 0),
  };
}

async function readDesignDoc(
  projectDir: string,
): Promise<Pick<RepoDesignContext, 'designDocPath' | 'designDocSummary'> | undefined> {
  for (const path of DESIGN_DOC_CANDIDATES) {
    const text = (await readBeginning(projectDir, path, LONGEST_DOC))?.trim();
    if (text) return { designDocPath: path, designDocSummary: text.slice(0, MAX_DOC_CHARS) };
  }
  return undefined;
}

/** Only what lies in the project: it goes to a model, and a link could lead anywhere. */
async function readBeginning(projectDir: string, path: string, length: number): Promise<string | undefined> {
  try {
    const [folder, file] = await Promise.all([realpath(projectDir), realpath(join(projectDir, path))]);
    // Opening a pipe would wait for somebody to write into it.
    if (!isInside(folder, file) || !(await stat(file)).isFile()) return undefined;
    const handle = await open(file);
    try {
      const { buffer, bytesRead } = await handle.read({ buffer: Buffer.alloc(length) });
      return decoded(buffer.subarray(0, bytesRead));
    } finally {
      await handle.close();
    }
  } catch {
    return undefined;
  }
}

/** Text in the encodings that editors write; without a mark it is UTF-8, or else of an older system. */
function decoded(bytes: Uint8Array): string {
  const marks = { 'utf-16le': [0xff, 0xfe], 'utf-16be': [0xfe, 0xff] };
  const marked = Object.entries(marks).find(([, mark]) => mark.every((byte, at) => bytes[at] === byte));
  if (marked) return new TextDecoder(marked[0]).decode(bytes);
  try {
    // The last character may be cut.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true });
  } catch {
    return new TextDecoder('windows-1252').decode(bytes);
  }
}

/** The custom properties of a style sheet by what they are for, and how many there are. */
export function extractCssCustomProperties(cssText: string): { tokens: CanvasTokens; count: number } {
  const buckets = new Map(TOKEN_BUCKETS.map((bucket) => [bucket, new Map<string, string>()]));
  let count = 0;
  // Each piece with what ends it: a declaration ends in a semicolon.
  const pieces = withoutComments(cssText).split(/([;{}])/);
  for (const [at, piece] of pieces.entries()) {
    if (pieces[at + 1] !== ';') continue;
    const [, name, written = ''] = /(?<![\w-])--([\w-]+)\s*:(.*)/s.exec(piece) ?? [];
    if (name === undefined) continue;
    count += 1;
    const value = written.trim();
    const bucket = value !== '' && value.length <= MAX_VALUE_CHARS ? bucketOf(name.toLowerCase(), value) : undefined;
    const values = bucket && buckets.get(bucket);
    if (values && values.size < MAX_VARS_PER_BUCKET) values.set(name, value);
  }
  const tokens = { ...emptyTokens() };
  for (const [bucket, values] of buckets) tokens[bucket] = Object.fromEntries(values);
  return { tokens, count };
}

function withoutComments(text: string): string {
  const [before = '', ...comments] = text.split('/*');
  const rests = comments.map((comment) => {
    const end = comment.indexOf('*/');
    return end < 0 ? '' : comment.slice(end + 2);
  });
  return [before, ...rests].join('');
}

const FONT = /font|type|family|mono|sans|serif/;
const RADIUS = /radius|radii|round/;
const SHADOW = /shadow|elev/;
const LENGTH = /space|spacing|gap|pad|size|width|height/;
const COLOR =
  /color|bg|surface|ink|text|fg|border|line|accent|brand|muted|danger|warn|success|focus|background|foreground/;
const COLOR_VALUE = /^(?:#|rgb|hsl|oklch|color-mix)/i;

function bucketOf(name: string, value: string): TokenBucket | undefined {
  if (FONT.test(name)) return 'fonts';
  // These two have a "round" in them.
  if (RADIUS.test(name.replace(/background|foreground/g, ''))) return 'radii';
  if (SHADOW.test(name)) return 'shadows';
  if (LENGTH.test(name) && /px|rem|em|%/.test(value)) return 'spacing';
  return COLOR.test(name) || COLOR_VALUE.test(value) ? 'colors' : undefined;
}
