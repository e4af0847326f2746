import { setTimeout as wait } from 'node:timers/promises';
import type { ChatMessage, ChatRequest } from '@varnok/common/model-client';
import type { ModelEntry } from '@varnok/desktop/shared/code-records';
import type { AssistantMessage } from '@varnok/desktop/shared/session-records';
import type { Session } from '../sessions/session';
import type { Turn } from './agent-loop';
import { conversation } from './conversation';
import { isOverflow, retryPause } from './failures';
import type { ChosenModel } from './models';
import { transcript } from './transcript';

/** Share of a model's context after which the next step might not fit. */
const FULL = 0.8;

const WRITER =
  'You write the notes with which an agent goes on after its conversation grew too long. It will see your notes and ' +
  'nothing of what came before, so whatever you leave out is lost to it. You take no part in the conversation.';

const REQUEST = `Write the notes now, under these headings:

## Wishes
What the user asked for and decided, newest last. Quote their words where the wording matters, and everything they forbade.
## Done
What was changed, with paths, and how it was checked.
## Known
What was found out and is still needed: paths with lines, names, commands that work, causes of faults, what failed and why.
## Next
What was being done at the end, what comes next, and what is left after that.

Copy names, paths, commands and errors exactly. Leave out what no longer matters. Write in short points, about 1000 words at most.`;

/** Characters of a conversation that are read for its notes, unless the model’s context tells. */
const ROOM = 400_000;
/** How often less is tried when it was still too much. */
const MAX_CUTS = 4;

/** The newest reply tells how much the conversation takes, unless it is digested already. */
export function isNearlyFull(session: Session, model: ModelEntry | undefined): boolean {
  const messages = session.visible();
  const place = messages.findLastIndex((message) => message.type === 'assistant');
  const newest = messages[place];
  if (newest?.type !== 'assistant' || !newest.tokens || !model?.context) return false;
  if (messages.findLastIndex(({ id }) => id === session.records.digest?.after) >= place) return false;
  const { input, output, reasoning, cache } = newest.tokens;
  return input + output + reasoning + cache.read + cache.write > FULL * model.context;
}

/**
 * Puts a digest in the place of everything so far, except half a text that is about to be finished. What the
 * user sees stays as it is.
 */
export async function compact(
  turn: Omit<Turn, 'checkpoints'>,
  model: ChosenModel,
  half?: AssistantMessage,
): Promise<void> {
  const { host, session, signal } = turn;
  const last = session.visible().findLast(({ id }) => id !== turn.id && id !== half?.id);
  if (!last) return;
  session.show({ compacting: true, compactionFailed: false });
  try {
    const said = await conversation({ host, session }, model.entry?.context);
    if (half) said.pop();
    const text = await writeNotes(turn, model, said);
    signal.throwIfAborted();
    if (!text.trim()) throw new Error('The model gave no summary. Try again or choose another model.');
    session.keep({ set: { digest: { after: last.id, text } } });
  } catch (error) {
    if (!signal.aborted) session.show({ compactionFailed: true });
    throw error;
  } finally {
    session.show({ compacting: false });
  }
}

async function writeNotes(
  { host, session, task, signal }: Omit<Turn, 'checkpoints'>,
  { id, entry }: ChosenModel,
  messages: ChatMessage[],
): Promise<string> {
  // About four characters a token, with room for the notes.
  let room = entry?.context ? entry.context * 2 : ROOM;
  let cuts = 0;
  for (let attempt = 0; ; attempt++) {
    const content = `<conversation>\n${transcript(messages, room)}\n</conversation>\n\n${REQUEST}`;
    const request: ChatRequest = {
      model: id,
      vision: false,
      messages: [
        { role: 'system', content: WRITER },
        { role: 'user', content },
      ],
    };
    try {
      let text = '';
      const pieces = host.models.reply(request, { ...task, kind: 'compaction', step: 0 }, signal);
      for await (const piece of pieces) if (piece.type === 'text') text += piece.text;
      return text;
    } catch (error) {
      if (signal.aborted) throw error;
      if (isOverflow(error) && cuts++ < MAX_CUTS) {
        room = Math.min(room, content.length) / 2;
        continue;
      }
      const pause = retryPause(error, attempt, session);
      if (pause === undefined) throw error;
      await wait(pause, undefined, { signal });
    }
  }
}
