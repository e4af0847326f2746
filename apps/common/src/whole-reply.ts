import type { ChatContent, ChatMessage, ChatPiece, ChatRequest } from './model-client';
import { ModelError } from './model-errors';
import type { Reply } from './server-models';

/*
 * Replies as an agent needs them, whatever the server gives: a text that was cut off
 * at the model's length limit goes on, a reply without a word is asked for again, and
 * a model that can't see gets no pictures. Calls that a model writes as text are asked for
 * again as real ones.
 */

/** In how many parts a reply may come. */
const MAX_PARTS = 4;
/** Some servers cut every few hundred words, so that a text of usual length takes more of them; in characters. */
const MAX_CUTS = 40;
const LONG_TEXT = 60_000;
const asUser = (content: string): ChatMessage => ({ role: 'user', content });
const GO_ON = asUser('You were cut off at the length limit. Go on exactly where you stopped, and repeat nothing.');
const SPEAK = asUser('Your reply was empty. Go on with the task, or tell the user how it stands.');
const CALL = asUser('You wrote a tool call as text, so nothing was done. Make it as a real tool call.');

const invalid = (message: string) =>
  new ModelError(message, { type: 'provider.invalid-output', message: 'The model response did not complete' });

export function wholeReplies(reply: Reply): Reply {
  return async function* (request, signal) {
    let written = '';
    let further: ChatMessage[] = [];
    for (let part = 1; ; part++) {
      const next = { ...request, messages: [...request.messages, ...further] };
      const { text, calls, written: block, end } = yield* untilEnd(reply(next, signal), request);
      written += text;
      const isEmpty = !calls && !block && written.trim() === '';
      const isCut = !calls && !block && end?.finish === 'length' && written.trim() !== '';
      const goesOn = isCut && text.trim() !== '' && part < MAX_CUTS && written.length < LONG_TEXT;
      if (goesOn || (part < MAX_PARTS && (isEmpty || isCut || block))) {
        const said = written + block;
        further = [
          ...(said ? [{ role: 'assistant' as const, content: said }] : []),
          block ? CALL : isCut ? GO_ON : SPEAK,
        ];
        continue;
      }
      if (isEmpty) throw invalid('The model gave no answer. Try again, or choose another model.');
      if (block) throw invalid('The model writes its tool calls as text, so nothing is done. Choose another model.');
      if (end) yield end;
      return;
    }
  };
}

async function* untilEnd(pieces: AsyncIterable<ChatPiece>, { tools = [] }: ChatRequest) {
  let [text, held, calls] = ['', '', false];
  const names = new Set(tools.map((tool) => tool.function.name));
  const tell = function* (length: number): Generator<ChatPiece> {
    const told = held.slice(0, length);
    held = held.slice(length);
    text += told;
    if (told) yield { type: 'text', text: told };
  };
  for await (const piece of pieces) {
    if (piece.type === 'text') {
      held += piece.text;
      // Nobody shall see a call grow that will be taken back.
      yield* tell(names.size > 0 ? startOfCall(held) : held.length);
      continue;
    }
    calls ||= piece.type === 'call';
    if (piece.type !== 'end') {
      yield piece;
      continue;
    }
    const block = !calls && isCallOf(names, held) ? held : '';
    if (!block) yield* tell(held.length);
    return { text, calls, written: block, end: piece };
  }
  yield* tell(held.length);
  return { text, calls, written: '' };
}

/** How models begin a call that their server should have understood, at the beginning of a line. */
const OPENINGS = ['<tool_call', '<|tool_call', '<function_call', '<function=', '[TOOL_CALLS]'];

/** Where such a call begins, or where the text ends in what may become one. */
function startOfCall(text: string): number {
  for (const { index } of text.matchAll(/(?<=^|\n)[<[]/g)) {
    const rest = text.slice(index);
    if (OPENINGS.some((opening) => rest.startsWith(opening) || opening.startsWith(rest))) return index;
  }
  return text.length;
}

/** Whether the text ends with a call of one of the tools; an answer may also speak about such calls. */
function isCallOf(names: ReadonlySet<string>, text: string): boolean {
  if (!/[>}\]]\s*$/.test(text)) return false;
  return [...text.matchAll(/"name"\s*:\s*"([^"]+)"|<function=([^>\s]+)>/g)].some(([, a, b]) => names.has(a ?? b ?? ''));
}

/** What servers say of a model that takes no pictures at all. */
const BLIND =
  /(support|required for) (the )?(images|image (input|content)|vision|multi-?modal)|(images|image_url|image inputs?)\W?( content type| modality)? (is|are) (not|only) (support|enabl)|not a multimodal|vision add-on|variant .?image_url|most 0 image|only .?text.? content|content.{1,20} must be a string/i;
/** Of a single one, or of so many at once: the next may be fine. */
const UNFIT = /\b(larger|bigger|size|exceed|more than|too many|format|resolution|pixel|animated)|\d ?MB/i;
/** Behind the same name the server may have another model by then, or what this one needs to see. */
const BLIND_MS = 10 * 60_000;

/** `sightless` has the ids of models that turned out to take no pictures. */
export function withSight(reply: Reply, sightless: Set<string>): Reply {
  return async function* see(request, signal): AsyncGenerator<ChatPiece> {
    const vision = request.vision && !sightless.has(request.model);
    let begun = false;
    try {
      for await (const piece of reply({ ...request, vision }, signal)) {
        begun = true;
        yield piece;
      }
    } catch (error) {
      if (begun || !mindsPictures(error, { ...request, vision })) throw error;
      const isBlind = BLIND.test(error.message) && !UNFIT.test(error.message);
      if (!isBlind && request.messages.some(isLarge)) {
        yield* see({ ...request, messages: request.messages.map(withoutLarge) }, signal);
        return;
      }
      for await (const piece of reply({ ...request, vision: false }, signal)) {
        // Now, since the reader leaves with the last piece.
        if (isBlind && !sightless.has(request.model)) {
          sightless.add(request.model);
          setTimeout(() => sightless.delete(request.model), BLIND_MS).unref();
        }
        yield piece;
      }
    }
  };
}

/** The least that servers take of one picture, in characters. */
const LARGE_PICTURE = 5 * 1024 * 1024;
const TOO_LARGE = {
  type: 'text' as const,
  text: '(A picture that is too large for you to see. A smaller one will do.)',
};

type Part = Exclude<ChatContent, string>[number];
const isLargePart = (part: Part) => part.type === 'image_url' && part.image_url.url.length > LARGE_PICTURE;
const isLarge = ({ role, content }: ChatMessage) =>
  role === 'user' && Array.isArray(content) && content.some(isLargePart);

function withoutLarge(message: ChatMessage): ChatMessage {
  if (message.role !== 'user' || typeof message.content === 'string') return message;
  return { role: 'user', content: message.content.map((part) => (isLargePart(part) ? TOO_LARGE : part)) };
}

function mindsPictures(error: unknown, { messages, vision }: ChatRequest): error is ModelError {
  const sent = vision && messages.some(({ content }) => Array.isArray(content));
  return (
    Boolean(sent) &&
    error instanceof ModelError &&
    // Shortened words make no room for a large picture.
    (error.failure.type !== 'provider.context-overflow' || (error.failure.status === 413 && messages.some(isLarge))) &&
    // One that the server couldn't read is quoted, and may speak of pictures.
    !/tool.?call/i.test(error.message) &&
    (/image|vision|modal/i.test(error.message) || [400, 413, 415, 422].includes(error.failure.status ?? 0))
  );
}
