import { setTimeout as wait } from 'node:timers/promises';
import type { ChatPiece, ChatRequest } from '@varnok/common/model-client';
import { ModelError } from '@varnok/common/model-errors';
import type { ServerModels } from '@varnok/common/server-models';

/** Waits before a server that is busy, or only starting, is asked again. */
const RETRY_MS = [500, 2000];
const MAX_RETRY_MS = 10_000;

/** How servers speak of tools; some name only the member of the request that they don't know. */
const ABOUT_TOOLS = /\btools?\b|function.call|(call a|unavailable) function/i;
/** How they say that they take none at all. */
const TAKES_NONE =
  /(\bnot( \w+)?|n['’]t|\bun|\bno\b[^.]{0,60}) ?(support|enabl|permit)|unrecogni[sz]ed request|(param|choice) requires|cannot use tools/i;
/** They couldn't read a single call, which they may quote. The model may write the next one right. */
const MISREAD = /\b(pars(e|ing)|failed|tried|attempted)\b/i;

/** Whether a server refused all tools or only one call; nothing if it was about something else. */
function mindsTools({ message, failure }: ModelError): 'all' | 'one' | undefined {
  const told = `${message} ${failure.response?.body ?? ''}`;
  if (!ABOUT_TOOLS.test(told) || failure.type === 'provider.context-overflow') return undefined;
  return TAKES_NONE.test(told) && !MISREAD.test(told) ? 'all' : 'one';
}

/** Models whose server takes no tools. */
const toolless = new Set<string>();
export const takesTools = (model: string) => !toolless.has(model);

/** The server couldn't read a tool call of a reply that had begun. */
interface Misread {
  type: 'misread';
  error: ModelError;
}

/** A reply, asked for again where the server is busy or misread a call, and without tools where it takes none. */
export async function* replyWithTools(
  { reply }: ServerModels,
  { tools = [], ...asked }: ChatRequest,
  signal: AbortSignal,
): AsyncGenerator<ChatPiece | Misread> {
  let isBegun = false;
  /** What the server said last of tools. */
  let refused: ReturnType<typeof mindsTools>;
  for (let attempt = 0; ; ) {
    try {
      for await (const piece of reply({ ...asked, tools }, signal)) {
        isBegun = true;
        yield piece;
      }
      if (refused === 'all') toolless.add(asked.model);
      return;
    } catch (error) {
      if (!(error instanceof ModelError)) throw error;
      const minds = tools.length > 0 ? mindsTools(error) : undefined;
      if (isBegun) {
        if (!minds) throw error;
        // What was said before the call stays.
        yield { type: 'misread', error };
        return;
      }
      const isSecond = refused !== undefined;
      refused = minds ?? refused;
      if (minds === 'all' || (minds && isSecond)) {
        tools = [];
        continue;
      }
      const pause = RETRY_MS[attempt++];
      if (!(error.passing || minds) || !pause) throw error;
      await wait(Math.min(error.retryAfterMs ?? pause, MAX_RETRY_MS), undefined, { signal });
    }
  }
}
