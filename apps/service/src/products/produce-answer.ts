import { readFile } from 'node:fs/promises';
import { ModelError } from '@varnok/common/model-errors';
import type {
  ChatImageOptions,
  ChatMessage,
  ChatSelection,
  ChatSource,
  ChatVideoOptions,
} from '@varnok/desktop/shared/service-records';
import type { DocumentTexts } from '../files/document-text';
import type { FileRecords, NewFile } from '../files/file-records';
import { writeAnswer } from '../results/answer-text';
import type { Engines } from '../results/engines';
import { EditingMissing } from '../results/picture';
import { NO_SEARCH, SEARCH_GUIDE, searchTools } from '../results/web-search';
import type { Usage } from '../usage';
import type { AnswerTask } from './answers';
import type { ChatRecords } from './chat-records';
import { chooseModel } from './choose-model';
import { hasPictures, modelInput, threadBefore } from './model-input';
import { firstWords } from './titles';

export interface ProducerOptions {
  records: ChatRecords;
  files: FileRecords;
  texts: DocumentTexts;
  engines: Engines;
  usage: Usage;
}

export const DEFAULT_SELECTION: ChatSelection = { model: 'auto', effort: 'default', profile: 'balanced', search: true };

/** Tokens of models whose server doesn't tell. */
const USUAL_CONTEXT = 32_000;
const BYTES_A_TOKEN = 4;
/** The rest is for instructions, tools and the answer itself. */
const SHARE_OF_CONTEXT = 0.6;
const SMALLEST_ROOM = 4000;

const introduction = () =>
  `You are the assistant in Varnok’s chat. Today is ${new Date().toDateString()}. Answer in the language of the user, ` +
  'to the point, in Markdown where it helps.';

/** Makes an answer: words, a picture or a clip, as its message asks. */
export function createProducer({ records, files, texts, engines, usage }: ProducerOptions) {
  async function write(task: AnswerTask, thread: readonly ChatMessage[], account: string, selection: ChatSelection) {
    const { answer, signal, show } = task;
    show({ state: 'selecting' });
    const chosen = await chooseModel(engines.models, engines.preferredModel, selection, hasPictures(thread));
    show({ model: chosen.id, effort: chosen.effort ?? 'default' });
    const sources: ChatSource[] = [];
    const search = selection.search ? engines.search : undefined;
    const tools = search ? searchTools(search, engines.readPage, sources) : [];
    const system = [introduction(), search ? SEARCH_GUIDE : NO_SEARCH].join('\n\n');
    let room = (chosen.entry?.context ?? USUAL_CONTEXT) * BYTES_A_TOKEN * SHARE_OF_CONTEXT;
    for (;;) {
      const { messages } = await modelInput(thread, room, { account, files, texts });
      try {
        return await writeAnswer(
          {
            models: engines.models,
            model: chosen.id,
            effort: chosen.effort,
            vision: chosen.entry?.vision !== false,
            messages: [{ role: 'system', content: system }, ...messages],
            tools,
            say: (text) => show({ text: answer.text + text, state: 'responding' }),
            show: (activity) => show({ ...activity, sources }),
          },
          signal,
        );
      } catch (error) {
        const isTooLong = error instanceof ModelError && error.failure.type === 'provider.context-overflow';
        if (!isTooLong || answer.text) throw error;
        // Not every server tells how much its model takes.
        room /= 2;
        if (room > SMALLEST_ROOM) continue;
        if (thread.length > 1) throw error;
        throw new Error('This message is too large. Shorten it or remove some attachments.');
      }
    }
  }

  /** Stores a result, unless nobody waits for it any more. */
  async function keep(file: NewFile, content: Buffer, signal: AbortSignal, forms?: Record<string, Buffer>) {
    const stored = await files.add(file, content, forms);
    if (signal.aborted) await files.remove(stored);
    signal.throwIfAborted();
    return stored;
  }

  const contentsOf = (account: string, ids: readonly string[]) =>
    Promise.all(ids.map((id) => readFile(files.stored.path(files.get(account, id).id))));

  /** What the picture should show, where the request leans on what was said before ("the same at night"). */
  async function describe(thread: readonly ChatMessage[], account: string, signal: AbortSignal): Promise<string> {
    const asked = thread.at(-1)?.text.trim() ?? '';
    if (thread.length < 2) return asked;
    const chosen = await chooseModel(engines.models, engines.preferredModel, DEFAULT_SELECTION, false);
    if (chosen.id === 'guide') return asked;
    const { messages } = await modelInput(thread, USUAL_CONTEXT, { account, files, texts });
    let text = '';
    try {
      const request = {
        model: chosen.id,
        vision: false,
        messages: [...messages, { role: 'user' as const, content: DESCRIBE }],
      };
      for await (const piece of engines.models.reply(request, signal)) if (piece.type === 'text') text += piece.text;
    } catch (error) {
      signal.throwIfAborted();
      console.error(error);
    }
    return text.trim() || asked;
  }

  async function draw(
    { conversation, answer, signal, show }: AnswerTask,
    prompt: string,
    account: string,
    options: ChatImageOptions,
  ) {
    show({ state: 'responding' });
    const request = { prompt, settings: options, references: await contentsOf(account, options.references) };
    const picture = await engines.picture(request, signal).catch((error: unknown) => {
      if (!(error instanceof EditingMissing)) throw error;
      show({ text: `${error.message} This one was made from the words alone.` });
      return engines.picture({ ...request, references: [] }, signal);
    });
    const { content, mime, width, height } = picture;
    const name = `${firstWords(prompt) || 'Picture'}.${mime.slice(6)}`;
    const file = {
      account,
      owner: conversation,
      reference: 'generated',
      name,
      mime,
      kind: 'image',
      width,
      height,
      used: 1,
    } as const;
    const { id } = await keep(file, content, signal);
    show({ generated: { id, width, height }, text: answer.text });
  }

  async function film(
    { conversation, answer, signal, show }: AnswerTask,
    prompt: string,
    account: string,
    options: ChatVideoOptions,
  ) {
    const { video } = answer;
    show({ state: 'responding', video: { ...video, provider_state: 'running' } });
    const references = await contentsOf(account, options.reference_ids);
    const clip = await engines.video({ prompt, settings: options, references }, signal);
    show({ video: { ...video, provider_state: 'running', state: 'downloading' } });
    const { mime, width, height } = clip;
    const name = `${firstWords(prompt) || 'Clip'}.${mime.slice(6)}`;
    const frames = Object.fromEntries(clip.frames.map((frame, index) => [`frame-${index}`, frame]));
    const file = {
      account,
      owner: conversation,
      reference: 'video',
      name,
      mime,
      kind: 'video',
      width,
      height,
      used: 1,
    } as const;
    const { id, bytes } = await keep(file, clip.content, signal, frames);
    const reference = { id, kind: 'video' };
    show({ video: { ...video, result: { id, name, kind: 'video', bytes, reference, width, height } } });
  }

  return async (task: AnswerTask): Promise<void> => {
    const { conversation, answer, signal } = task;
    const row = records.find(conversation);
    if (!row) return;
    const { account } = row;
    const resetsAt = await usage.take(account);
    if (resetsAt) throw new Error(`Weekly limit reached. Resets at ${resetsAt}.`);
    const thread = threadBefore(records.messages(conversation), answer);
    const parts = thread.at(-1)?.parts ?? [];
    const image = parts.find((part) => part.type === 'image');
    const video = parts.find((part) => part.type === 'video');
    if (image) return draw(task, await describe(thread, account, signal), account, image.options);
    if (video) return film(task, await describe(thread, account, signal), account, video.options);
    const selection: ChatSelection = row.selection ? JSON.parse(row.selection) : DEFAULT_SELECTION;
    return write(task, thread, account, selection);
  };
}

const DESCRIBE =
  'My last message asks for a picture or clip. Write the description that its maker gets, in one paragraph: all that ' +
  'has to be seen, also what we said before. Answer with the description alone.';
