import { isRecord, textOf } from './fields';
import { makeId } from './ids';
import type { CanvasDocument, CanvasTokens } from './types';

export const TOKEN_BUCKETS = ['colors', 'fonts', 'spacing', 'radii', 'shadows'] as const;

export type PartialTokens = Partial<CanvasTokens>;

export function nowIso(): string {
  return new Date().toISOString();
}

export function emptyTokens(): CanvasTokens {
  return { colors: {}, fonts: {}, spacing: {}, radii: {}, shadows: {} };
}

/** Later values win; a merge never removes a token. What agents send and files hold may be no text: it is left out. */
export function mergeCanvasTokens(before: PartialTokens, tokens: PartialTokens): CanvasTokens {
  const merged = { ...emptyTokens() };
  for (const bucket of TOKEN_BUCKETS) merged[bucket] = { ...textsOf(before[bucket]), ...textsOf(tokens[bucket]) };
  return merged;
}

function textsOf(bucket: unknown): Readonly<Record<string, string>> {
  const entries = Object.entries(isRecord(bucket) ? bucket : {});
  return Object.fromEntries(
    entries.flatMap(([name, value]) => {
      const text = textOf(value);
      return text === undefined ? [] : [[name, text]];
    }),
  );
}

export function createCanvasDocument(
  name: string,
  { id, activeStyle }: { id?: string; activeStyle?: string } = {},
): CanvasDocument {
  const now = nowIso();
  return {
    schema: 1,
    id: id || makeId('cnv'),
    name: name.trim() || 'Untitled canvas',
    revision: 0,
    createdAt: now,
    updatedAt: now,
    ...(activeStyle && { activeStyle }),
    tokens: emptyTokens(),
    pages: [{ id: makeId('pg'), name: 'Page 1', frames: [] }],
  };
}
