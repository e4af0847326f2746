/*
 * Takes chosen files through upload and into the editor. When the message already asks for a
 * picture or video, uploaded images are merged into that request's references, and attachFiles
 * writes both in one editor update.
 */
import { useNewest } from '@varnok/shell/lib/newest';
import type { LexicalEditor } from 'lexical';
import { imageReferenceLimitText, isCreation, mergeReferences, referencesOf } from '../conversation/creation-options';
import { isImage } from '../conversation/model-fit';
import type { ChatComposerProps } from './chat-composer';
import { attachFiles } from './editor-parts';

type Upload = Pick<ChatComposerProps, 'parts' | 'upload' | 'onError'>;

/** Uploads files and attaches them; a request for a picture or video refers to the pictures among them. */
export function useAddedFiles(editor: LexicalEditor | undefined, upload: Upload) {
  const newest = useNewest(upload);
  return async (files: readonly File[]) => {
    if (files.length === 0 || !editor) return;
    const uploads = await upload.upload(files);
    if (uploads.length === 0) return;
    // Read after the upload, since the message may have changed while it ran.
    const asked = newest().parts.find(isCreation);
    const pictures = uploads.filter(isImage).map(({ id }) => id);
    // Undefined leaves the request's references as they are; the files are attached even when the
    // limit was exceeded.
    const references = asked && pictures.length > 0 ? mergeReferences(referencesOf(asked), pictures) : undefined;
    if (asked && pictures.length > 0 && !references) upload.onError(imageReferenceLimitText);
    attachFiles(
      editor,
      uploads.map(({ id }) => id),
      references,
    );
    editor.focus();
  };
}
