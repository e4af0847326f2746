/**
 * Tells the service of each message in Code, for the user's overview and what is left of the
 * week. Nobody waits for it: one that can't be told now is missing there.
 */
export function createMessageCounter(origin: string, token: () => Promise<string | null>): () => void {
  const tell = async () => {
    const bearer = await token();
    if (!bearer) return;
    const headers = { authorization: `Bearer ${bearer}` };
    await fetch(`${origin}/api/quota/code`, { method: 'POST', headers, signal: AbortSignal.timeout(LIMIT_MS) });
  };
  return () => void tell().catch(() => undefined);
}

const LIMIT_MS = 30_000;
