import type { ChatPart, ChatUpload } from '@varnok/desktop/shared/service-records';
import { maxImageReferences, readTemporaryChat } from '@varnok/shell/lib/chat-session';
import { RequestError } from '@varnok/shell/lib/request-json';
import { documentKindOf, sizeProblem, uploadFile } from '@varnok/shell/lib/upload-file';
import type { Chat } from './chat';
import { requestFailure } from './chat-requests';
import type { DraftPlace } from './composer-drafts';
import { imageReferenceLimitText, isCreation, mergeReferences, referencesOf, withReferences } from './creation-options';
import { type ChatDraft, draftOf } from './drafts';
import { isImage } from './model-fit';

/** A message takes no more. */
export const mostAttachments = 4;

/** It is too large, of no known kind or damaged, and the sentence names it. */
const isAboutFile = (error: unknown): error is RequestError =>
  error instanceof RequestError && [413, 415, 422].includes(error.status);

/** Uploads one file after another. One that can't be taken keeps no other back; any other failure ends it. */
export function createUploads(chat: Chat) {
  const { store, drafts } = chat;
  let running: Promise<unknown> = Promise.resolve();

  const uploadAll = async (files: readonly File[], conversation: string | undefined): Promise<ChatUpload[]> => {
    const uploads: ChatUpload[] = [];
    const problems: string[] = [];
    for (const file of files) {
      const problem = sizeProblem(file);
      if (problem) {
        problems.push(`${file.name || 'Pasted image'} can’t be attached. ${problem}`);
        continue;
      }
      try {
        uploads.push(await uploadFile(file, { conversation }));
      } catch (error) {
        if (!isAboutFile(error)) {
          problems.push(requestFailure(error));
          break;
        }
        problems.push(error.message);
      }
    }
    if (problems.length > 0) chat.showError(problems.join('\n'));
    return uploads;
  };

  const uploadTo = async (place: DraftPlace, files: readonly File[]): Promise<ChatUpload[]> => {
    const { busy, composer } = store.getState();
    if (busy || composer.pending) return [];
    const draft = drafts.isInComposer(place) ? composer : draftOf(drafts.readRecord(place.conversation), place.context);
    const problem = countProblem(draft, files);
    if (problem) {
      chat.showError(problem);
      return [];
    }
    chat.temporary.touchTemporaryChat();
    store.setState({ uploading: true, error: '' });
    const isTemporary = place.conversation === readTemporaryChat(chat.user)?.id;
    const uploads = await uploadAll(files, isTemporary ? (place.conversation ?? undefined) : undefined);
    store.setState({ uploading: false });
    if (drafts.isInComposer(place) && chat.surroundings?.editor()) {
      uploads.forEach(drafts.know);
      return uploads;
    }
    // The user is elsewhere by now, perhaps in Code; the files wait where they were dropped.
    if (uploads.length > 0) drafts.changeDraft(place, (before) => withUploads(before, uploads));
    return [];
  };

  /** Answers those that the editor may now name. What is dropped while others are on their way comes after them. */
  const uploadChatFiles = (files: readonly File[]): Promise<ChatUpload[]> => {
    const place = drafts.composerPlace();
    const task = running.then(() => uploadTo(place, files));
    running = task;
    return task;
  };

  return { uploadChatFiles, settled: () => running };
}

function countProblem(
  { attachments, parts }: Pick<ChatDraft, 'attachments' | 'parts'>,
  files: readonly File[],
): string | undefined {
  if (attachments.length + files.length > mostAttachments) return 'Attach up to four files per message.';
  const asked = parts.find(isCreation);
  const pictures = files.filter(({ name }) => !documentKindOf(name)).length;
  const slots = maxImageReferences - new Set(asked && referencesOf(asked)).size;
  return asked?.type === 'image' && pictures > slots ? imageReferenceLimitText : undefined;
}

/** A draft that isn't in the editor, with more files; what it asks for refers to the pictures among them. */
export function withUploads(draft: ChatDraft, uploads: readonly ChatUpload[]): ChatDraft {
  const added = uploads.filter(({ id }) => !draft.attachments.some((one) => one.id === id));
  const pictures = added.filter(isImage).map(({ id }) => id);
  const parts = draft.parts.map((part): ChatPart => {
    const references = isCreation(part) && mergeReferences(referencesOf(part), pictures);
    return isCreation(part) && references ? withReferences(part, references) : part;
  });
  return {
    ...draft,
    attachments: [...draft.attachments, ...added],
    parts: [...parts, ...added.map(({ id }): ChatPart => ({ type: 'file', id }))],
  };
}
