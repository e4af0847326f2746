import { watch } from '@varnok/shell/lib/watch';
import { requestFileRecord } from '@varnok/shell/viewers/use-file-record';
import type { Chat } from './chat';
import type { ChatState } from './chat-state';
import { withNextVersion } from './drafts';

/** What the newest answer has made so far, unless somebody speaks about the file as it is. */
function made({ snapshot, dictating }: ChatState) {
  const { files, generated } = snapshot?.messages.at(-1) ?? {};
  return dictating ? [] : [files?.at(-1)?.id, generated?.id];
}

/** When an answer writes the next version of the open file, that one shows. Answers the function that ends it. */
export function followNextVersion(chat: Chat): () => void {
  const { store, drafts } = chat;
  const look = async () => {
    const { id, file, dictating } = store.getState();
    if (!id || !file?.record || dictating) return;
    const { reference, record } = file;
    const isNewest = (record.history?.at(-1)?.id ?? reference.id) === reference.id;
    // Whoever went back to an older one wants to see that.
    if (!isNewest) return;
    const next = (await requestFileRecord(id, reference)).history?.at(-1)?.reference;
    const now = store.getState();
    if (!next || next.id === reference.id || now.composer.pending || now.dictating) return;
    if (now.id !== id || now.file?.reference !== reference) return;
    drafts.storeDraft();
    drafts.changeRecord(id, (before) => withNextVersion(before, reference, next));
    // The editor keeps its words, and the user goes on writing them.
    store.setState({ file: { ...now.file, reference: next }, composer: { ...now.composer, context: next } });
  };
  return watch(store, made, () => void look().catch(() => undefined));
}
