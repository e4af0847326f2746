import { newestAnswer } from '@varnok/shell/lib/newest-answer';
import { RequestError } from '@varnok/shell/lib/request-json';
import { requestWeeklyUsage } from '@varnok/shell/lib/weekly-usage';
import type { Chat } from './chat';
import { deleteConversation, listConversations, readModels, renameConversation, requestFailure } from './chat-requests';
import { type ChatState, emptyComposer } from './chat-state';
import { withFirstPage, withNextPage } from './history-list';

/** What the service knows besides the open conversation: the others, its models, the account's usage. */
export function createHistory(chat: Chat) {
  const { store, drafts, conversations } = chat;
  const reloads = newestAnswer();

  const loadConversations = async (more = false): Promise<void> => {
    const isNewest = more ? () => true : reloads.begin();
    const page = await listConversations(more ? store.getState().list.length : 0);
    if (!isNewest()) return;
    store.setState((held) => (more ? withNextPage(held, page) : withFirstPage(held, page)));
  };
  const reloadConversations = () => loadConversations().catch((error) => chat.showError(requestFailure(error)));

  const loadUsage = async (): Promise<void> => {
    try {
      store.setState({ usage: await requestWeeklyUsage() });
    } catch (error) {
      if (error instanceof RequestError && error.status === 401) {
        chat.showError('Sign in to Varnok again to continue.');
      }
    }
  };

  const loadModels = async (): Promise<void> => {
    const { models, searchAvailable, imageAvailable, videoAvailable, dictationAvailable } = await readModels();
    store.setState({
      models,
      searchAvailable,
      imageAvailable: imageAvailable === true,
      videoAvailable: videoAvailable === true,
    });
    chat.surroundings?.dictation.setAvailable(dictationAvailable === true);
  };

  const changeRow = (id: string, change: Partial<ChatState['list'][number]>) =>
    store.setState(({ list, snapshot }) => ({
      list: list.map((row) => (row.id === id ? { ...row, ...change } : row)),
      snapshot:
        snapshot?.conversation.id === id
          ? { ...snapshot, conversation: { ...snapshot.conversation, ...change } }
          : snapshot,
    }));

  const rename = (id: string, title: string) =>
    conversations.runExclusive(async () => {
      await renameConversation(id, title);
      changeRow(id, { title, title_state: 'manual' });
      void reloadConversations();
    });

  const remove = (id: string) =>
    conversations.runExclusive(async () => {
      await deleteConversation(id);
      store.setState(({ list, uploading }) => ({
        list: list.filter((row) => row.id !== id),
        uploading: uploading.filter(({ conversation }) => conversation !== id),
      }));
      if (store.getState().id === id) {
        store.setState(({ composer }) => ({ composer: { ...composer, ...emptyComposer } }));
        await conversations.openConversation(null, 'replace');
      }
      drafts.removeRecord(id);
      void reloadConversations();
    });

  return { loadConversations, reloadConversations, loadUsage, loadModels, rename, remove };
}
