import { isPlainObject } from '@varnok/desktop/shared/values';
import { code } from '@varnok/shell/bridge';
import { useEffect, useState } from 'react';

/** Servers that are still connecting are asked for again after this time. */
const CONNECTING_MS = 2000;

/** Branch and connections of a folder, asked for again with every new turn. */
export function useSurroundings(folder: string, turns: number): { branch?: string; servers: readonly string[] } {
  const [branch, setBranch] = useState<string>();
  const [servers, setServers] = useState<readonly string[]>([]);
  // oxlint-disable-next-line react/exhaustive-deps -- a new turn may have changed either
  useEffect(() => {
    let live = true;
    const ask = async (method: 'vcs.branch' | 'mcp.list', take: (answer: unknown) => void, failed?: () => void) => {
      try {
        const answer = await code.call(method, { directory: folder });
        if (live) take(answer);
      } catch {
        if (live) failed?.();
      }
    };
    const takeBranch = (answer: unknown) => setBranch(typeof answer === 'string' && answer ? answer : undefined);
    void ask('vcs.branch', takeBranch, () => setBranch(undefined));
    let again = 0;
    const askForServers = () =>
      ask('mcp.list', (answer) => {
        setServers(serversIn(answer, 'connected'));
        if (serversIn(answer, 'pending').length > 0)
          again = window.setTimeout(() => void askForServers(), CONNECTING_MS);
      });
    void askForServers();
    return () => {
      live = false;
      clearTimeout(again);
    };
  }, [folder, turns]);
  return { branch, servers };
}

function serversIn(answer: unknown, wanted: string): string[] {
  if (!Array.isArray(answer)) return [];
  return answer
    .filter(isPlainObject)
    .flatMap(({ name, status }) => (typeof name === 'string' && status === wanted ? [name] : []));
}
