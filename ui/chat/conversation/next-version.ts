import { buildThread } from '@varnok/desktop/shared/chat-thread';
import type { ChatMessage, FileReference } from '@varnok/desktop/shared/service-records';
import { watch } from '@varnok/shell/lib/watch';
import { requestFileRecord } from '@varnok/shell/viewers/use-file-record';
import type { Chat } from './chat';
import type { ChatState } from './chat-state';

const madeBy = ({ files = [], generated }: Partial<ChatMessage>) =>
  [...files, generated].flatMap((file) => file?.id ?? []);

/** Ids of what the newest answer has made so far. */
const made = ({ snapshot }: ChatState) => madeBy(snapshot?.messages.at(-1) ?? {});

/** Ids of all files that the shown messages hold. */
const shownFiles = ({ snapshot }: ChatState) =>
  buildThread(snapshot?.messages ?? []).flatMap((message) => [
    ...message.attachments.map(({ id }) => id),
    ...madeBy(message),
  ]);

/** The newest version of the open file that the shown messages have. */
function newestShown(state: ChatState): FileReference | undefined {
  const shown = shownFiles(state);
  return state.file?.record?.history?.findLast(({ id }) => shown.includes(id))?.reference;
}

/** The version that takes the open one's place, now that another answer is shown than `before`. */
export function versionOfAnswer(before: ChatState, now: ChatState): FileReference | undefined {
  const open = now.file?.reference.id ?? '';
  // Whoever went back to an older one wants to see that.
  const isChosen = newestShown(before)?.id !== open && shownFiles(now).includes(open);
  const newest = newestShown(now);
  return isChosen || newest?.id === open ? undefined : newest;
}

/** With what may bring a next version, unless somebody speaks about the file as it is. */
function occasion(state: ChatState) {
  const { dictating, file } = state;
  // Whoever comes back to a conversation finds the answer there before the file is read.
  return dictating ? [] : [file?.isAsked && file.record?.id, ...made(state)];
}

/** When an answer writes the next version of the open file, that one shows. Answers the function that ends it. */
export function followNextVersion(chat: Chat): () => void {
  const { store, drafts } = chat;
  const look = async () => {
    const { id, file, dictating } = store.getState();
    if (!id || !file?.record || dictating) return;
    const { reference, record, isAsked } = file;
    const isNewest = (record.history?.at(-1)?.id ?? reference.id) === reference.id;
    // Whoever went back to an older one wants to see that, until they ask for something about it.
    if (!isNewest && !isAsked) return;
    const { history = [] } = await requestFileRecord(id, reference);
    const now = store.getState();
    const next = history.findLast((version) => isNewest || made(now).includes(version.id))?.reference;
    if (!next || next.id === reference.id || now.composer.pending || now.dictating) return;
    if (now.id !== id || now.file?.reference !== reference) return;
    drafts.moveToVersion(reference, next);
    store.setState({ file: { ...now.file, reference: next } });
  };
  return watch(store, occasion, () => void look().catch(() => undefined));
}
