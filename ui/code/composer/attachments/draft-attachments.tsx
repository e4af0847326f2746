/*
 * Lays out the appshots, browser comments, pictures and documents of a draft, and sends each
 * removal to the place that holds the item. A picture or document that stands in the text as a
 * token is removed through the editor; one without a token leaves the draft directly.
 */
import type { ShownDraft } from '../../drafts/use-draft';
import { documentKey } from '../../message/composer-value';
import { BrowserCommentChips } from '../editor/token-view';
import { AppshotStrip } from './appshot-strip';
import { AttachmentStrip } from './attachment-strip';

/** All that goes with the message. What also stands in its text leaves it there. */
export function DraftAttachments({ draft }: { draft: ShownDraft }) {
  const { editor, blocks, images, documents, shots, comments } = draft;
  return (
    <>
      <AppshotStrip shots={shots} remove={draft.removeShot} />
      <BrowserCommentChips notes={comments} remove={draft.removeComment} />
      <AttachmentStrip
        images={images}
        documents={documents}
        remove={(id) => {
          const isToken = blocks.some((block) => block.kind === 'attachment-image' && block.id === id);
          if (isToken) editor()?.removeAttachment(id);
          else draft.removeImage(id);
        }}
        removeDocument={(document) => {
          // The editor knows a file token by this key, so the same function must build it for the
          // search and for the removal.
          const key = documentKey(document);
          const isToken = blocks.some((block) => block.kind === 'attachment-file' && documentKey(block.file) === key);
          if (isToken) editor()?.removeAttachment(key);
          else draft.removeDocument(document);
        }}
        mark={draft.mark}
        insertText={(text) => editor()?.insertText(text)}
      />
    </>
  );
}
