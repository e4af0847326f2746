import type { ChatMessage, ChatPiece, ChatRequest } from './model-client';
import { ModelError } from './model-errors';
import type { Reply } from './server-models';

/*
 * Replies as an agent needs them, whatever the server gives: a text that was cut off
 * at the model's length limit goes on, a reply without a word is asked for again, and
 * a model that can't see gets no pictures.
 */

/** In how many parts a reply may come. */
const MAX_PARTS = 4;
const asUser = (content: string): ChatMessage => ({ role: 'user', content });
const GO_ON = asUser('You were cut off at the length limit. Go on exactly where you stopped, and repeat nothing.');
const SPEAK = asUser('Your reply was empty. Go on with the task, or tell the user how it stands.');

export function wholeReplies(reply: Reply): Reply {
  return async function* (request, signal) {
    let written = '';
    for (let part = 1; ; part++) {
      const further = written ? [{ role: 'assistant' as const, content: written }, GO_ON] : part > 1 ? [SPEAK] : [];
      const next = { ...request, messages: [...request.messages, ...further] };
      const { text, calls, end } = yield* untilEnd(reply(next, signal));
      written += text;
      const isEmpty = !calls && written.trim() === '';
      const isCut = !calls && end?.finish === 'length' && text.trim() !== '';
      if (part < MAX_PARTS && (isEmpty || isCut)) continue;
      if (isEmpty) {
        throw new ModelError('The model gave no answer. Try again, or choose another model.', {
          type: 'provider.invalid-output',
          message: 'The model response did not complete',
        });
      }
      if (end) yield end;
      return;
    }
  };
}

async function* untilEnd(pieces: AsyncIterable<ChatPiece>) {
  let [text, calls] = ['', false];
  for await (const piece of pieces) {
    if (piece.type === 'end') return { text, calls, end: piece };
    if (piece.type === 'text') text += piece.text;
    calls ||= piece.type === 'call';
    yield piece;
  }
  return { text, calls };
}

/** What servers say of a single picture. */
const UNFIT = /large|size|exceed|valid image|process|decod|load|format|media.?type|corrupt/i;

/** `sightless` gets the ids of models that turn out to take no pictures. */
export function withSight(reply: Reply, sightless: Set<string>): Reply {
  return async function* (request, signal) {
    const vision = request.vision && !sightless.has(request.model);
    let begun = false;
    try {
      for await (const piece of reply({ ...request, vision }, signal)) {
        begun = true;
        yield piece;
      }
    } catch (error) {
      if (begun || !mindsPictures(error, { ...request, vision })) throw error;
      yield* reply({ ...request, vision: false }, signal);
      // One that was too large or damaged says nothing about others.
      if (!UNFIT.test(error.message)) sightless.add(request.model);
    }
  };
}

function mindsPictures(error: unknown, { messages, vision }: ChatRequest): error is ModelError {
  const sent = vision && messages.some(({ content }) => Array.isArray(content));
  return (
    Boolean(sent) &&
    error instanceof ModelError &&
    error.failure.type !== 'provider.context-overflow' &&
    (/image|vision|modal/i.test(error.message) || [400, 415, 422].includes(error.failure.status ?? 0))
  );
}
