/*
 * Takes a file as the bare body of a request, with its name in a header, and stores it as an
 * attachment. The name is read first because refusals mention it; then come the body within its
 * limit, the check of its kind, and the record, which goes back to the page. Both kinds of upload
 * end in the same step, which removes the file again if the connection has closed meanwhile. A
 * file can be taken back until it is used in a conversation.
 */
import type { IncomingHttpHeaders, IncomingMessage } from 'node:http';
import { type ChatUpload, documentKinds } from '@varnok/desktop/shared/service-records';
import { oneOf } from '@varnok/desktop/shared/values';
import { json, Refusal, type SignedInRoutes } from '../http/answer';
import { readBytes } from '../http/request-body';
import type { Endings } from '../products/endings';
import type { DocumentTexts } from './document-text';
import type { FileRecords, FileRow } from './file-records';
import { documentType, isDocument, isLocked, pictureType } from './file-types';
import { openPicture } from './open-picture';
import { scaleDown } from './small-picture';

/**
 * The sentences in the routes below name these limits too, so both have to change together.
 */
const PICTURE_LIMIT = 5 * 1024 * 1024;
const DOCUMENT_LIMIT = 10 * 1024 * 1024;
const LONGEST_NAME = 255;
const wrongKind = (name: string) =>
  new Refusal(
    415,
    `${name} can’t be attached. Use a PNG, JPEG or WebP image, or a PDF, DOCX, XLSX, PPTX, MD, CSV or TXT document.`,
  );
const tooLarge = (name: string, limit: string) => `${name} can’t be attached. ${limit}`;

export const uploadRecord = ({ id, name, kind, warning }: FileRow): ChatUpload => ({
  id,
  name,
  kind: kind as ChatUpload['kind'],
  ...(warning ? { warning } : {}),
});

/** Takes pictures and documents before a message or bubble names them. */
export function uploadRoutes(files: FileRecords, texts: DocumentTexts, endings: Endings): SignedInRoutes {
  const handOver = async ({ socket }: IncomingMessage, file: FileRow) => {
    // Nobody learns its id any more, to send it or to remove it.
    if (socket.destroyed) await files.remove(file);
    return json(uploadRecord(file));
  };

  return {
    'POST /api/chat/images': async ({ account, headers, request }) => {
      const name = nameOf(headers, 'Picture');
      const limit = tooLarge(name, 'Images must be no larger than 5 MiB.');
      const content = await readBytes(request, PICTURE_LIMIT, limit);
      // Told by the bytes alone; unlike a document, a picture has no header that names its kind.
      const mime = pictureType(content);
      if (!mime) throw wrongKind(name);
      const owner = endings.named(headers);
      // The right type at the beginning doesn't prove that the rest can be drawn. Whatever fails
      // in decoding is told as damage, and nothing has been stored by then.
      const { small, ...size } = await decode(content).catch(() => {
        throw new Refusal(422, `${name} is damaged.`);
      });
      const file = { account, owner, reference: 'attachment', name, mime, kind: 'image', ...size } as const;
      return handOver(request, await files.add(file, content, { small }));
    },

    'POST /api/chat/documents': async ({ account, headers, request }) => {
      const name = nameOf(headers, 'Document');
      const limit = tooLarge(name, 'Documents must be no larger than 10 MiB.');
      const content = await readBytes(request, DOCUMENT_LIMIT, limit);
      // The page names the kind, but it counts only if it is in the list and the content agrees.
      const kind = oneOf(documentKinds, headers['x-document-kind']);
      if (!kind) throw wrongKind(name);
      if (!isDocument(content, kind)) {
        // A locked file doesn't look like its kind, so this is asked only after the check has
        // failed, and never for a PDF.
        if (kind === 'pdf' || !isLocked(content)) throw wrongKind(name);
        throw new Refusal(415, `${name} is locked with a password. Remove it, then attach it again.`);
      }
      const mime = documentType(content, kind);
      const file = { account, owner: endings.named(headers), reference: 'attachment', name, mime, kind } as const;
      return handOver(request, await files.add(file, content, {}, (stored) => texts.prepare(stored, content)));
    },

    // Of either kind. One that is gone already needs no second answer.
    'DELETE /api/chat/images/:id': async ({ account, params }) => {
      const found = files.find(account, params.id ?? '');
      if (found?.used) throw new Refusal(409, 'This file is part of a conversation.');
      if (found) await files.remove(found);
      return json();
    },
  };
}

/** The size in which a picture is shown, and its small form: what can't be drawn is found out now. */
async function decode(content: Buffer) {
  const small = await scaleDown(content);
  // The size after the picture is turned upright: one stored as 4000 by 3000 with a quarter turn
  // counts as 3000 by 4000.
  const { autoOrient } = await openPicture(content).metadata();
  return { small, width: autoOrient.width, height: autoOrient.height };
}

function nameOf(headers: IncomingHttpHeaders, otherwise: string): string {
  const given = headers['x-file-name'];
  let name = typeof given === 'string' ? given : '';
  try {
    // Headers can't carry every character, so names come percent-encoded. A name such as
    // "100%.png" can't be decoded and keeps the form it came in.
    name = decodeURIComponent(name);
  } catch {
    // Sent as it is.
  }
  const plain = name.replace(/[\p{Cc}\u2028\u2029]+/gu, ' ').trim();
  // Spread into code points first, so the cut at 255 can't split an emoji in two. A name of which
  // nothing is left becomes the general word.
  return [...plain].slice(0, LONGEST_NAME).join('') || otherwise;
}
