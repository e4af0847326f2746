import { readFile } from 'node:fs/promises';
import { GUIDE } from '@varnok/desktop/shared/built-in-guide';
import type { ChatImageOptions, ChatVideoOptions } from '@varnok/desktop/shared/service-records';
import type { FileRecords, FileRow, NewFile } from '../files/file-records';
import { scaleDown } from '../files/small-picture';
import { EditingMissing, type Picture } from '../results/picture';
import { type Clip, FRAME_OFFSETS } from '../results/video';
import { chooseModel, DEFAULT_SELECTION } from './choose-model';
import { modelInput } from './model-input';
import type { AnswerWork, Workshop } from './produce-answer';
import { fileTitle } from './titles';

/** In bytes: the last few messages tell what a picture should show. */
const ROOM = 40_000;
const DESCRIBE =
  'My last message asks for a picture or clip. Write the description that its maker gets, in one paragraph: all that ' +
  'has to be seen, also what we said before. Answer with the description alone.';

/** Makes the picture that a message asks for. */
export async function draw(work: AnswerWork, workshop: Workshop, options: ChatImageOptions): Promise<void> {
  const { signal, show } = work;
  const { files, engines } = workshop;
  show({ state: 'responding' });
  const prompt = await describe(work, workshop);
  const references = await contentsOf(files, work.account, options.references);
  const request = { prompt, settings: options, references };
  signal.throwIfAborted();
  const picture = await engines.picture(request, signal).catch((error: unknown) => {
    if (!(error instanceof EditingMissing)) throw error;
    show({ text: `${error.message} This one was made from the words alone.` });
    return engines.picture({ ...request, references: [] }, signal);
  });
  await showPicture(work, files, picture, { name: fileTitle(prompt, 'Picture') });
}

/** Stores a picture and shows it in the answer; with the series of another one it is the next version of that. */
export async function showPicture(
  { account, conversation, signal, show }: AnswerWork,
  files: FileRecords,
  picture: Picture,
  { name, series }: Pick<NewFile, 'name' | 'series'>,
): Promise<void> {
  const { id } = await keepPicture(
    files,
    picture,
    { name, ...(series ? { series } : {}), account, owner: conversation },
    signal,
  );
  show({ generated: { id, width: picture.width, height: picture.height } });
}

/** Makes the clip that a message asks for. */
export async function film(work: AnswerWork, workshop: Workshop, options: ChatVideoOptions): Promise<void> {
  const { account, conversation, answer, signal, show } = work;
  const { files, engines } = workshop;
  const { video } = answer;
  show({ state: 'responding', video: { ...video, provider_state: 'running' } });
  const prompt = await describe(work, workshop);
  const references = await contentsOf(files, account, options.reference_ids);
  signal.throwIfAborted();
  const clip = await engines.video({ prompt, settings: options, references }, signal);
  show({ video: { ...video, provider_state: 'running', state: 'downloading' } });
  const stored = await keepClip(files, clip, { account, owner: conversation, name: fileTitle(prompt, 'Clip') }, signal);
  const { id, name, bytes } = stored;
  const { width, height } = clip;
  show({
    video: { ...video, result: { id, name, kind: 'video', bytes, reference: { id, kind: 'video' }, width, height } },
  });
}

export const contentsOf = (files: FileRecords, account: string, ids: readonly string[]) =>
  Promise.all(ids.map((id) => readFile(files.stored.path(files.get(account, id).id))));

/** Stores a result, unless nobody waits for it any more. */
export async function keepResult(
  files: FileRecords,
  file: NewFile,
  content: Buffer | string,
  signal: AbortSignal,
  forms?: Record<string, Buffer>,
): Promise<FileRow> {
  const stored = await files.add({ ...file, used: 1 }, content, forms);
  if (signal.aborted) await files.remove(stored);
  signal.throwIfAborted();
  return stored;
}

export async function keepPicture(
  files: FileRecords,
  { content, mime, width, height }: Picture,
  { name, ...about }: Pick<NewFile, 'account' | 'owner' | 'name' | 'series'>,
  signal: AbortSignal,
): Promise<FileRow> {
  const whole = `${name.replace(/\.(png|jpe?g|webp)$/i, '')}.${mime.slice(6)}`;
  const file = { ...about, reference: 'generated', name: whole, mime, kind: 'image', width, height } as const;
  return keepResult(files, file, content, signal, { small: await scaleDown(content) });
}

export function keepClip(
  files: FileRecords,
  { content, mime, width, height, frames }: Clip,
  { name, ...owner }: Pick<NewFile, 'account' | 'owner' | 'name' | 'series'>,
  signal: AbortSignal,
): Promise<FileRow> {
  const forms = Object.fromEntries(frames.map((frame, index) => [`frame-${index}`, frame]));
  const file = {
    ...owner,
    reference: 'video',
    name: `${name}.${mime.slice(6)}`,
    mime,
    kind: 'video',
    width,
    height,
  } as const;
  return keepResult(files, file, content, signal, forms);
}

/** The stored frame that lies closest to so many seconds before the end. */
export function frameAt(offset: number) {
  const distance = (index: number) => Math.abs((FRAME_OFFSETS[index] ?? 0) - (offset || 0));
  const closest = ([0, 1, 2, 3] as const).toSorted((a, b) => distance(a) - distance(b))[0] ?? 0;
  return `frame-${closest}` as const;
}

/** What it should show, where the request leans on what was said before ("the same at night"). */
async function describe({ account, thread, signal }: AnswerWork, { files, texts, engines }: Workshop): Promise<string> {
  const asked = thread.at(-1)?.text.trim() ?? '';
  if (thread.length < 2) return asked;
  let text = '';
  try {
    const chosen = await chooseModel(engines.models, engines.preferredModel, DEFAULT_SELECTION, false);
    if (chosen.id === GUIDE.id) return asked;
    const { messages } = await modelInput(thread, ROOM, { account, files, texts });
    const question = { role: 'user' as const, content: DESCRIBE };
    const request = { model: chosen.id, vision: false, messages: [...messages, question] };
    for await (const piece of engines.models.reply(request, signal)) if (piece.type === 'text') text += piece.text;
  } catch (error) {
    signal.throwIfAborted();
    console.error(error);
  }
  return text.trim() || asked;
}
