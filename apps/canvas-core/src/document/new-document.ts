import { makeId } from './ids';
import type { CanvasDocument, CanvasTokens, TokenBucket } from './types';

export const TOKEN_BUCKETS: readonly TokenBucket[] = ['colors', 'fonts', 'spacing', 'radii', 'shadows'];

export type PartialTokens = Partial<CanvasTokens>;

export function nowIso(): string {
  return new Date().toISOString();
}

export function emptyTokens(): CanvasTokens {
  return { colors: {}, fonts: {}, spacing: {}, radii: {}, shadows: {} };
}

/** Later values win; a merge never removes a token. */
export function mergeCanvasTokens(before: PartialTokens, tokens: PartialTokens): CanvasTokens {
  const merged = { ...emptyTokens() };
  for (const bucket of TOKEN_BUCKETS) merged[bucket] = { ...before[bucket], ...tokens[bucket] };
  return merged;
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
