import type { ChatMessage as ModelMessage } from '@varnok/common/model-client';
import { ModelError } from '@varnok/common/model-errors';
import { withSourceAddresses } from '@varnok/desktop/shared/chat-thread';
import type { ChatMessage, ChatSelection, ChatSource } from '@varnok/desktop/shared/service-records';
import type { FileRow } from '../files/file-records';
import { type AnswerTool, writeAnswer } from '../results/answer-text';
import { changePicture, fileTools } from '../results/file-tools';
import { takesTools } from '../results/reply-with-tools';
import { NO_SEARCH, SEARCH_GUIDE, searchTools } from '../results/web-search';
import { chooseModel } from './choose-model';
import { cite } from './cited-sources';
import { keepResult, showPicture } from './make-media';
import { hasPictures, modelInput } from './model-input';
import type { AnswerWork, Workshop } from './produce-answer';
import { TOO_LARGE } from './send-request';

/** Tokens of models whose server doesn't tell. */
const USUAL_CONTEXT = 32_000;
const BYTES_A_TOKEN = 4;
/** The rest is for instructions, tools and the answer itself. */
const SHARE_OF_CONTEXT = 0.6;
const SMALLEST_ROOM = 500;

const introduction = (canChangePicture: boolean) =>
  `You are the assistant in Varnok’s chat. Today is ${new Date().toDateString()}. Answer in the language of the user, ` +
  'to the point, in Markdown where it helps. Formulas aren’t typeset: write them in plain characters (x², √, ½), and ' +
  'TeX only in a code block, for a user who wants TeX. ' +
  `You can’t make pictures or clips here${canChangePicture ? ', except by change_picture' : ''}: for a new one the ` +
  'user chooses Create image or Create video in the + menu, for a change they open the picture and say what to change.';

/** Has the model answer in words, with the tools it needs. */
export async function write(work: AnswerWork, workshop: Workshop, selection: ChatSelection): Promise<void> {
  const { thread, account, answer, signal, show } = work;
  const { files, texts, engines } = workshop;
  show({ state: 'selecting' });
  const chosen = await chooseModel(engines.models, engines.preferredModel, selection, hasPictures(thread));
  show({ model: chosen.id, effort: chosen.effort ?? 'default' });

  const search = selection.search ? engines.search : undefined;
  const sources: ChatSource[] = [];
  const earlier = thread.flatMap((message) => message.sources);
  const say = (words: string) => {
    const text = answer.text + words;
    show({ text: words.includes(')') ? cite(text, sources, earlier) : text, state: 'responding', sources });
  };
  const searching = search ? searchTools(search, engines.readPage, sources) : [];
  let room = (chosen.entry?.context ?? USUAL_CONTEXT) * BYTES_A_TOKEN * SHARE_OF_CONTEXT;
  for (;;) {
    const { messages, documents, hasManyPictures } = await modelInput(thread, room, { account, files, texts });
    const hasTools = chosen.entry?.tools !== false && takesTools(chosen.id);
    const tools = hasTools ? [...searching, ...toolsForFiles(work, workshop, documents, sources)] : [];
    const canChangePicture = tools.some(({ name }) => name === 'change_picture');
    const system = [introduction(canChangePicture), search && hasTools ? SEARCH_GUIDE : NO_SEARCH].join('\n\n');
    const request = {
      models: engines.models,
      model: chosen.id,
      effort: chosen.effort,
      vision: chosen.entry?.vision !== false,
      messages: [{ role: 'system' as const, content: system }, ...messages, ...alreadyMade(answer)],
      tools,
      say,
      show: (activity: AnswerTool['activity']) => show({ ...activity, sources }),
    };
    try {
      return await writeAnswer(request, signal);
    } catch (error) {
      const refused = error instanceof ModelError ? error.failure.type : '';
      const isTooMuch =
        refused === 'provider.context-overflow' || (hasManyPictures && refused === 'provider.invalid-request');
      if (!isTooMuch || answer.text) throw error;
      // Not every server tells how much its model takes, and how many pictures.
      room /= 2;
      if (room > SMALLEST_ROOM) continue;
      if (thread.length > 1) throw error;
      throw new Error(TOO_LARGE);
    }
  }
}

/** An answer that grew too long begins anew, but what it has made is there. */
function alreadyMade({ files = [], generated }: ChatMessage): ModelMessage[] {
  const made = [...files.map(({ name }) => `“${name}”`), ...(generated ? ['the picture'] : [])];
  if (made.length === 0) return [];
  return [{ role: 'user', content: `(You have already made ${made.join(', ')} for this. Only finish your answer.)` }];
}

function toolsForFiles(
  work: AnswerWork,
  { files, texts, engines }: Workshop,
  documents: ReadonlyMap<string, FileRow>,
  sources: ChatSource[],
): AnswerTool[] {
  const { account, conversation, thread, answer, signal, show } = work;
  const context = thread.at(-1)?.file_context;
  const open = context ? files.find(account, context.id) : undefined;
  const tools = fileTools({
    account,
    conversation,
    files,
    texts,
    documents,
    open,
    store: (file, text) => keepResult(files, file, withSourceAddresses({ text, sources }), signal),
    written: (file) => show({ files: [...(answer.files ?? []), file] }),
  });
  if (open?.kind !== 'image') return tools;
  const change = changePicture({
    files,
    open,
    make: engines.picture,
    begin: (image) => show({ image, generated: undefined }),
    finish: (picture) => showPicture(work, files, picture, open),
  });
  return [...tools, change];
}
