/*
 * Draws a sent message: the file it was written about, its text, previews of attached pictures and
 * warnings on attachments. Parts are drawn in their order, words as they are and the rest as
 * inline tokens or buttons. Files and pictures open through the chat context, which is handed the
 * control that was clicked.
 */
import type { ChatMessage, ChatUpload, FileReference } from '@varnok/desktop/shared/service-records';
import { Icon } from '@varnok/shell/kit/icon';
import { memo } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { FunctionToken } from '../composer/function-token';
import { useChat, useChatState } from '../conversation/chat';
import { imageActionLabel } from '../conversation/creation-options';
import { findFile, isImage } from '../conversation/model-fit';
import { FileReferenceChip } from '../files/file-reference-chip';

/** What the user sent. */
export const UserMessage = memo(function UserMessage({ message }: { message: ChatMessage }) {
  const { files } = useChat();
  const { attachments, file_context, parts, text } = message;
  const open = ({ id }: ChatUpload, control: HTMLElement) =>
    void files.openChatFile({ id, kind: 'attachment' }, control);
  const images = attachments.filter(isImage);
  // A picture shows below, and needs no name in the text.
  const shown = parts?.filter((part) => part.type !== 'file' || !images.some(({ id }) => id === part.id));
  // Without parts, shown is undefined, so the paragraph stays and falls back to the plain text. An
  // empty list, as when the only part is an attached picture, leaves the paragraph out.
  return (
    <article className="request" data-role="user">
      {file_context && <SentFile reference={file_context} />}
      {shown?.length !== 0 && (
        <p>
          {shown?.map((part, at) => {
            if (part.type === 'text') return part.text;
            if (part.type === 'image') {
              return <FunctionToken key={at} label={imageActionLabel(part.options.references)} />;
            }
            if (part.type === 'video') return <FunctionToken key={at} label="Create video" />;
            // A part may name an id that no attachment has. Its button is then disabled and reads
            // "File".
            const file = attachments.find(({ id }) => id === part.id);
            return (
              <button
                key={at}
                type="button"
                className="chat-inline-token sent-file"
                disabled={!file}
                onClick={({ currentTarget }) => file && open(file, currentTarget)}
              >
                <Icon name="file" />
                <span className="cut">{file?.name ?? 'File'}</span>
              </button>
            );
          }) ?? text}
        </p>
      )}
      {images.length > 0 && (
        <div className="pictures">
          {images.map((image) => (
            <button
              key={image.id}
              type="button"
              className="picture"
              aria-label={`Preview ${image.name}`}
              onClick={({ currentTarget }) => open(image, currentTarget)}
            >
              <img src={`/api/chat/images/${encodeURIComponent(image.id)}`} alt={image.name} decoding="async" />
            </button>
          ))}
        </div>
      )}
      {attachments.map(
        ({ id, kind, name, warning }) =>
          warning &&
          kind !== 'pdf' && (
            <p key={id} className="file-warning">
              {name}: {warning}
            </p>
          ),
      )}
    </article>
  );
});

/** The file that a message was written about. */
function SentFile({ reference }: { reference: FileReference }) {
  const { files } = useChat();
  const isGenerated = reference.kind === 'generated';
  // The selector builds a new object on each run. useShallow compares the fields, so this draws
  // again for the store only when one of the three values differs.
  const { conversation, name, image } = useChatState(
    useShallow(({ id, snapshot }) => {
      // A generated image keeps its fixed name and counts as a picture whatever is found here.
      // Another file that is not found is called "Attached file" and is not treated as a picture.
      const file = findFile(snapshot, reference);
      return {
        conversation: id ?? '',
        name: isGenerated ? 'Generated image' : (file?.name ?? 'Attached file'),
        image: isGenerated || (file !== undefined && isImage(file)),
      };
    }),
  );
  return (
    <FileReferenceChip
      conversation={conversation}
      reference={reference}
      name={name}
      image={image}
      sent
      open={(control) => void files.openChatFile(reference, control)}
    />
  );
}
