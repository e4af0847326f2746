import { setTimeout as wait } from 'node:timers/promises';
import type { ChatMessage } from '@varnok/common/model-client';
import type { ServerModels } from '@varnok/common/server-models';
import { GUIDE } from '@varnok/desktop/shared/built-in-guide';

const PACE_MS = 18;

const FIRST = `**I’m the guide that comes with Varnok.** I can’t answer questions; a model can, and you choose which.

Set these and start Varnok again. This chat goes on where it is:

- \`VARNOK_MODEL_URL\`: a server that speaks the chat completions protocol, on this computer or elsewhere
- \`VARNOK_MODEL\`: the name of the model
- \`VARNOK_MODEL_KEY\`: the key, if the server wants one

Your message is kept. Once a model is connected, “Retry response” below has it answered.`;

const AGAIN =
  'This takes a model. Connect one as described above, then choose “Retry response”: your messages are kept.';

/** What answers until a model is connected: it says so, and how to change that. */
export const guide: ServerModels = {
  list: async () => [GUIDE],
  async *reply({ messages }, signal) {
    const isKnown = messages.some((message) => message.role === 'assistant' && isTold(message));
    for (const word of (isKnown ? AGAIN : FIRST).match(/\s*\S+/g) ?? []) {
      await wait(PACE_MS, undefined, { signal });
      yield { type: 'text', text: word };
    }
    yield { type: 'end', finish: 'stop', tokens: { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } } };
  },
};

const isTold = ({ content }: ChatMessage) => typeof content === 'string' && content.includes('VARNOK_MODEL_URL');
