import { readFile } from 'node:fs/promises';
import type { ChatContent, ChatMessage as ModelMessage } from '@varnok/common/model-client';
import { buildThread, withSourceAddresses } from '@varnok/desktop/shared/chat-thread';
import type { ChatMessage } from '@varnok/desktop/shared/service-records';
import type { DocumentTexts } from '../files/document-text';
import type { FileRecords, FileRow } from '../files/file-records';
import { openPicture } from '../files/open-picture';
import { type KnownFile, nameFiles } from './file-names';

export interface ModelInput {
  messages: ModelMessage[];
  /** Documents of the conversation, for reading on, by the names that the model knows. */
  documents: ReadonlyMap<string, FileRow>;
  /** Whether it holds more pictures than every server takes. */
  hasManyPictures: boolean;
}
export interface InputSource {
  account: string;
  files: FileRecords;
  texts: DocumentTexts;
}

/** Pictures that every server takes at once, and how many go to a model with much room. Those further back are only named. */
const SURE_PICTURES = 8;
const MOST_PICTURES = 16;
/** Room, in bytes, for each of them: they are far larger, but a model reads one like a few pages. */
const ROOM_A_PICTURE = 30_000;
/** Models look at pictures in about this size, in pixels of the longer side. */
const PICTURE_PIXELS = 2048;
const LARGE_PICTURE = 1024 * 1024;
/** A part of the room that one document may fill. */
const DOCUMENT_SHARE = 0.7;

/** The conversation up to the message that is to be answered. */
export function threadBefore(messages: readonly ChatMessage[], answer: ChatMessage): ChatMessage[] {
  const thread = buildThread(messages);
  const end = thread.findIndex(({ id }) => id === answer.parent_id);
  return thread.slice(0, end + 1);
}

/** Whether anything in it is to be looked at. */
export const hasPictures = (thread: readonly ChatMessage[]) =>
  thread.some(
    ({ attachments, generated, file_context: context }) =>
      generated || context?.kind === 'generated' || attachments.some(({ kind = 'image' }) => kind === 'image'),
  );

/** Those that a message is about, brought along or made; the open one comes before the others. */
const filesOf = ({ file_context: context, attachments, generated, files = [] }: ChatMessage): string[] => {
  const all = [context, ...attachments, generated, ...files];
  return [...new Set(all.flatMap((file) => file?.id ?? []))];
};

/**
 * As much of the conversation's end as `room` holds, in bytes: pictures as pictures, documents as
 * text before the message they came with.
 */
export async function modelInput(
  thread: readonly ChatMessage[],
  room: number,
  { account, files, texts }: InputSource,
): Promise<ModelInput> {
  const messages: ModelMessage[] = [];
  const documents = new Map<string, FileRow>();
  let pictures = 0;
  const mostPictures = Math.min(Math.max(Math.floor(room / ROOM_A_PICTURE), SURE_PICTURES), MOST_PICTURES);
  const spokenOf = thread.flatMap((message) => filesOf(message).flatMap((id) => files.find(account, id) ?? []));
  const known = nameFiles(spokenOf, files.versions);

  async function pictureOf(file: FileRow, name: string): Promise<Exclude<ChatContent, string>> {
    if (++pictures > mostPictures) {
      const text = `(“${name}”, a picture too far back for you to see. If you need it, ask the user to send it again.)`;
      return [{ type: 'text', text }];
    }
    const content = await readFile(files.stored.path(file.id));
    const isLarge = content.length > LARGE_PICTURE;
    const limit = { width: PICTURE_PIXELS, height: PICTURE_PIXELS, fit: 'inside', withoutEnlargement: true } as const;
    const shown = isLarge ? await openPicture(content).resize(limit).flatten().jpeg().toBuffer() : content;
    const url = `data:${isLarge ? 'image/jpeg' : file.mime};base64,${shown.toString('base64')}`;
    return [
      { type: 'text', text: `Picture “${name}”:` },
      { type: 'image_url', image_url: { url } },
    ];
  }

  async function documentOf(file: FileRow, name: string): Promise<string> {
    documents.set(name, file);
    const { text, problem } = await texts.textOf(file);
    const title = `Document “${name}”`;
    if (problem) return `${title}: ${problem} Tell the user so if it matters.`;
    const most = Math.max(0, Math.floor(room * DOCUMENT_SHARE));
    const shown =
      Buffer.byteLength(text) <= most ? text : text.slice(0, most / (Buffer.byteLength(text) / text.length));
    room -= Buffer.byteLength(shown);
    const isWhole = shown.length === text.length;
    const rest = `(The document goes on, ${text.length} characters in all. Read on with read_document from ${shown.length}.)`;
    return `${title}:\n<document>\n${shown}\n</document>${isWhole ? '' : `\n${rest}`}`;
  }

  /** The same file needn't be told twice, and earlier versions only when the user has them open. */
  const told = new Set<string>();
  const open = thread.at(-1)?.file_context?.id;
  const partOf = async (one: KnownFile | undefined): Promise<Exclude<ChatContent, string>> => {
    if (!one) return [{ type: 'text', text: '(A file that was deleted)' }];
    const { file, name, isNewest } = one;
    if (!isNewest && file.id !== open) {
      if (file.kind === 'image') return [{ type: 'text', text: `(“${name}”, an earlier version)` }];
      documents.set(name, file);
      return [{ type: 'text', text: `(“${name}”, an earlier version; read_document gives it)` }];
    }
    if (told.has(file.id)) return [{ type: 'text', text: `(“${name}”, which comes again below)` }];
    told.add(file.id);
    if (file.kind === 'image')
      return pictureOf(file, name).catch(() => [{ type: 'text', text: '(A damaged picture)' }]);
    if (file.reference === 'video') return [{ type: 'text', text: `(The clip “${name}”)` }];
    return [{ type: 'text', text: await documentOf(file, name) }];
  };

  /** Its documents can still be read, or the model would say that there are none. */
  function leftOut(earlier: readonly ChatMessage[]): string {
    const ids = new Set(earlier.flatMap(filesOf));
    const left = [...ids]
      .flatMap((id) => known.get(id) ?? [])
      .filter(({ file, isNewest }) => {
        return isNewest && !told.has(file.id) && file.kind !== 'image' && file.reference !== 'video';
      });
    for (const { file, name } of left) documents.set(name, file);
    const names = left.map(({ name }) => `“${name}”`).join(', ');
    const note = 'The beginning of this conversation is left out; it was too long.';
    return names ? `(${note} Documents from there, which read_document gives: ${names}.)` : `(${note})`;
  }

  // From the end: what is closest to the question matters most.
  for (const [place, message] of thread.toReversed().entries()) {
    const words = withSourceAddresses(message);
    const size = Buffer.byteLength(words);
    if (place > 0 && size > room) {
      messages.push({ role: 'user', content: leftOut(thread.slice(0, thread.length - place)) });
      break;
    }
    room -= size;
    const content: Exclude<ChatContent, string> = [];
    const isAnswer = message.role === 'assistant';
    for (const id of filesOf(message)) {
      const one = known.get(id);
      // What the user sends next may stand right below.
      if (isAnswer && one) content.push({ type: 'text', text: `You made “${one.name}”.` });
      content.push(...(await partOf(one)));
    }
    if (isAnswer) {
      // A model takes files from the user only.
      if (content.length > 0) messages.push({ role: 'user', content });
      messages.push({ role: 'assistant', content: words || (content.length > 0 ? 'Here it is.' : '(No answer)') });
      continue;
    }
    const context = known.get(message.file_context?.id ?? '');
    if (context) content.push({ type: 'text', text: `The user has “${context.name}” open and speaks about it.` });
    const text = words || '(Without words)';
    const onlyWords = content.every((part) => part.type === 'text');
    if (onlyWords) messages.push({ role: 'user', content: [...content.map((part) => part.text), text].join('\n\n') });
    else messages.push({ role: 'user', content: [...content, { type: 'text', text }] });
  }
  return { messages: messages.reverse(), documents, hasManyPictures: Math.min(pictures, mostPictures) > SURE_PICTURES };
}
