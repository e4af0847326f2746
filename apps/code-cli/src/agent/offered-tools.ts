import type { Tool, ToolScope } from '../tools/tool';

/** Some servers refuse requests with more. The user's own servers come last. */
const MAX_TOOLS = 128;

/** All tools for the next model step; the first of a name counts. */
export async function toolsFor(scope: ToolScope): Promise<Map<string, Tool>> {
  const lists = await Promise.all(scope.host.providers.map((provider) => orNothing(() => provider.tools?.(scope))));
  const plan = scope.session.records.mode === 'plan';
  const table = new Map<string, Tool>();
  for (const tool of lists.flatMap((list) => list ?? [])) {
    if (table.size < MAX_TOOLS && !(plan && tool.changes) && !table.has(tool.name)) table.set(tool.name, tool);
  }
  return table;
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
