import type { ChatPart, ChatUpload } from '@varnok/desktop/shared/service-records';
import { maxImageReferences, readTemporaryChat } from '@varnok/shell/lib/chat-session';
import { RequestError } from '@varnok/shell/lib/request-json';
import { documentKindOf, sizeProblem, uploadFile } from '@varnok/shell/lib/upload-file';
import type { Chat } from './chat';
import { requestFailure } from './chat-requests';
import type { DraftPlace } from './chat-state';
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

  /** Where the files are wanted by now: nowhere once their chat was deleted, or left as a temporary one. */
  const placeOf = (id: string): DraftPlace | undefined =>
    store.getState().uploading.find((each) => each.id === id && !chat.temporary.isFinished(each.conversation));

  const uploadAll = async (id: string, files: readonly File[]): Promise<ChatUpload[]> => {
    const temporary = readTemporaryChat(chat.user)?.id;
    const conversation = temporary === placeOf(id)?.conversation ? temporary : undefined;
    const uploads: ChatUpload[] = [];
    const problems: string[] = [];
    for (const file of files) {
      if (!placeOf(id)) return [];
      const problem = sizeProblem(file);
      if (problem) {
        problems.push(`${file.name || 'Pasted image'} can’t be attached. ${problem}`);
        continue;
      }
      try {
        const upload = await uploadFile(file, { conversation });
        chat.unsent.add(upload.id);
        uploads.push(upload);
      } catch (error) {
        if (!isAboutFile(error)) {
          problems.push(requestFailure(error));
          break;
        }
        problems.push(error.message);
      }
    }
    if (!placeOf(id)) return [];
    if (problems.length > 0) chat.showError(problems.join('\n'));
    return uploads;
  };

  /** `editor`: the one that takes them, unless the user is elsewhere by then. */
  const uploadTo = async (id: string, files: readonly File[], editor: unknown): Promise<ChatUpload[]> => {
    const chosen = placeOf(id);
    if (!chosen) return [];
    const { composer } = store.getState();
    const draft = drafts.isInComposer(chosen)
      ? composer
      : draftOf(drafts.readRecord(chosen.conversation), chosen.context);
    const problem = countProblem(draft, files);
    if (problem) {
      chat.showError(problem);
      return [];
    }
    chat.temporary.touchTemporaryChat();
    const uploads = await uploadAll(id, files);
    const place = placeOf(id);
    if (!place || uploads.length === 0) return [];
    if (drafts.isInComposer(place) && editor && editor === chat.surroundings?.editor()) {
      uploads.forEach(drafts.know);
      return uploads;
    }
    // The user is elsewhere by now, or was in Code; the files wait where they were dropped.
    drafts.changeDraft(place, (before) => withUploads(before, uploads));
    return [];
  };

  /** Answers those that the editor may now name. What is dropped while others are on their way comes after them. */
  return (files: readonly File[]): Promise<ChatUpload[]> => {
    const { busy, composer } = store.getState();
    if (busy || composer.pending) return Promise.resolve([]);
    const id = crypto.randomUUID();
    const editor = chat.surroundings?.editor();
    const upload = { id, names: files.map(({ name }) => name), ...drafts.composerPlace() };
    store.setState(({ uploading }) => ({ uploading: [...uploading, upload], error: '' }));
    const task = running
      .then(() => uploadTo(id, files, editor))
      .finally(() => {
        store.setState(({ uploading }) => ({ uploading: uploading.filter((each) => each.id !== id) }));
        chat.unsent.sweep();
      });
    running = task;
    return task;
  };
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
