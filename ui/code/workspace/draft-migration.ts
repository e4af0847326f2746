import { persistent } from '@varnok/shell/lib/storage';
import { readDraftImages, writeDraftImages } from '../drafts/image-drafts';
import { DRAFT_KEY } from '../drafts/stored-draft';
import type { ActiveConversation } from './current-session';

const DONE_KEY = 'varnok-code-thread-drafts';

/**
 * Drafts once belonged to folders and now to conversations. The draft of the
 * open conversation moves, once for each installation; it never takes the place
 * of one that is already there. Fails when the pictures can't be moved, and is
 * then tried again at the next start.
 */
export async function migrateFolderDrafts({ folder, session }: Pick<ActiveConversation, 'folder' | 'session'>) {
  if (persistent.readJson(DONE_KEY) === true) return;
  if (folder !== null && session !== null) {
    const text = persistent.read(DRAFT_KEY + folder);
    const isFree = persistent.read(DRAFT_KEY + session) === null;
    // The old copy goes only once the new one is stored.
    if (text !== null && isFree && persistent.write(DRAFT_KEY + session, text)) persistent.remove(DRAFT_KEY + folder);

    const [images, own] = await Promise.all([readDraftImages(folder), readDraftImages(session)]);
    if (images.length > 0 && own.length === 0) {
      await writeDraftImages(session, images);
      await writeDraftImages(folder, []);
    }
  }
  persistent.writeJson(DONE_KEY, true);
}
