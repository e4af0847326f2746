import type { ShownDraft } from '../../drafts/use-draft';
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
          const { path } = document;
          const isToken = blocks.some((block) => block.kind === 'attachment-file' && block.file.path === path);
          if (isToken) editor()?.removeAttachment(path);
          else draft.removeDocument(document);
        }}
        mark={draft.mark}
        insertText={(text) => editor()?.insertText(text)}
      />
    </>
  );
}
