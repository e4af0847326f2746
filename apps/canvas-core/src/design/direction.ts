import { emptyTokens, mergeCanvasTokens, type PartialTokens } from '../document/new-document';
import type { CanvasTokens } from '../document/types';
import type { RepoDesignContext } from './project-design';
import { type CanvasStyle, CanvasStyleRegistry } from './styles';

/** Who says how a design should look; the first that says anything decides. */
const PRECEDENCE = ['prompt', 'repo', 'canvas-style', 'agent'] as const;
export type DirectionSource = (typeof PRECEDENCE)[number];

export interface DirectionInput {
  readonly registry?: CanvasStyleRegistry;
  readonly promptStyleId?: string;
  readonly promptDirection?: string;
  readonly promptTokens?: PartialTokens;
  readonly repo?: RepoDesignContext;
  readonly canvasActiveStyle?: string | null;
  readonly canvasTokens?: PartialTokens;
}

export interface DesignDirection {
  readonly source: DirectionSource;
  readonly precedence: readonly DirectionSource[];
  readonly styleId: string | null;
  readonly style: CanvasStyle | null;
  /** Of all sources together. */
  readonly tokens: CanvasTokens;
  /** Where they come from; later ones win. */
  readonly tokenSources: readonly string[];
  /** One sentence that explains the choice. */
  readonly notes: readonly string[];
}

export function hasAnyTokens(tokens: PartialTokens | undefined): boolean {
  return Object.values(tokens ?? {}).some((bucket) => Object.keys(bucket ?? {}).length > 0);
}

export function resolveDesignDirection(input: DirectionInput): DesignDirection {
  const { registry = new CanvasStyleRegistry(), promptStyleId, promptTokens, repo, canvasTokens } = input;
  const activeStyle = input.canvasActiveStyle ?? '';
  const promptStyle = registry.get(promptStyleId);
  const canvasStyle = registry.get(activeStyle);
  const sources: readonly (readonly [string, PartialTokens | undefined])[] = [
    ['canvas-style', canvasStyle?.tokens],
    ['canvas', canvasTokens],
    ['repo', repo?.tokens],
    ['prompt-style', promptStyle?.tokens],
    ['prompt', promptTokens],
  ];
  const given = sources.filter(([, tokens]) => hasAnyTokens(tokens));
  const tokens = given.reduce((merged, [, more = {}]) => mergeCanvasTokens(merged, more), emptyTokens());
  const decided = (source: DirectionSource, style: CanvasStyle | undefined, id: string | undefined, note: string) => ({
    source,
    precedence: PRECEDENCE,
    styleId: (style?.id ?? id) || null,
    style: style ?? null,
    tokens,
    tokenSources: given.map(([name]) => name),
    notes: [note],
  });

  if (promptStyle || input.promptDirection?.trim() || hasAnyTokens(promptTokens)) {
    const note = 'Using explicit direction from the user prompt (highest priority).';
    return decided('prompt', promptStyle, promptStyleId, note);
  }
  if (repo && (repo.hasDesignDoc || hasAnyTokens(repo.tokens))) {
    const note = repo.hasDesignDoc
      ? `Grounded in repository design guidelines (${repo.designDocPath}) and ${repo.rawVarCount} CSS tokens.`
      : `Grounded in ${repo.rawVarCount} CSS tokens detected in the repository.`;
    return decided('repo', canvasStyle, undefined, note);
  }
  if (canvasStyle || activeStyle.trim()) {
    const note = `Using active canvas style "${canvasStyle?.name ?? activeStyle}".`;
    return decided('canvas-style', canvasStyle, activeStyle, note);
  }
  const note = 'No explicit prompt, repo tokens, or canvas style set; agent chooses a coherent visual direction.';
  return decided('agent', undefined, undefined, note);
}
