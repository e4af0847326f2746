import type { Tool, ToolScope } from '../tools/tool';

/** Some servers refuse requests with more. The user's own servers come last. */
const MAX_TOOLS = 128;

export interface OfferedTools {
  /** By their names; the first of a name counts. */
  tools: Map<string, Tool>;
  /** What the model is to know of those that found no room; empty when all did. */
  note: string;
}

/** All tools for the next model step. */
export async function toolsFor(scope: ToolScope): Promise<OfferedTools> {
  const lists = await Promise.all(scope.host.providers.map((provider) => orNothing(() => provider.tools?.(scope))));
  const plan = scope.session.records.mode === 'plan';
  const tools = new Map<string, Tool>();
  const left = new Map<string, number>();
  let told = 0;
  for (const tool of lists.flatMap((list) => list ?? [])) {
    if ((plan && tool.changes) || tools.has(tool.name)) continue;
    // The request doesn't hold those of which the model isn't told.
    if (!tool.untold && ++told > MAX_TOOLS) left.set(tool.server ?? '', (left.get(tool.server ?? '') ?? 0) + 1);
    else tools.set(tool.name, tool);
  }
  return { tools, note: noteOn(left) };
}

function noteOn(left: ReadonlyMap<string, number>): string {
  if (left.size === 0) return '';
  const parts = [...left].map(([server, count]) => {
    const what = count === 1 ? '1 tool' : `${count} tools`;
    return server ? `${what} of “${server}”` : what;
  });
  const one = left.size === 1 && left.values().next().value === 1;
  return `${parts.join(' and ')} ${one ? "doesn't" : "don't"} fit. The user can turn off servers in Settings.`;
}

/** What the providers add to the instructions. */
export async function providerInstructions(scope: ToolScope): Promise<string[]> {
  const texts = await Promise.all(
    scope.host.providers.map((provider) => orNothing(() => provider.instructions?.(scope))),
  );
  return texts.filter((text): text is string => Boolean(text));
}

async function orNothing<T>(ask: () => T | Promise<T>): Promise<T | undefined> {
  try {
    return await ask();
  } catch (error) {
    console.error(error instanceof Error ? error.message : error);
    return undefined;
  }
}
