import type { IncomingHttpHeaders } from 'node:http';
import type { ChatUpload, DocumentKind } from '@varnok/desktop/shared/service-records';
import { oneOf } from '@varnok/desktop/shared/values';
import sharp from 'sharp';
import type { Database } from '../database';
import { json, Refusal, type SignedInRoutes } from '../http/answer';
import { readBytes } from '../http/request-body';
import type { Endings } from '../products/endings';
import type { Size } from '../results/picture-size';
import type { DocumentTexts } from './document-text';
import type { FileRecords, FileRow } from './file-records';
import { DOCUMENT_TYPES, isDocument, isLocked, pictureType } from './file-types';

const PICTURE_LIMIT = 5 * 1024 * 1024;
const DOCUMENT_LIMIT = 10 * 1024 * 1024;
const LONGEST_NAME = 255;
const WRONG_KIND = 'Use a PNG, JPEG or WebP image, or a PDF, DOCX, XLSX or PPTX document.';

export const uploadRecord = ({ id, name, kind, warning }: FileRow): ChatUpload => ({
  id,
  name,
  kind: kind as ChatUpload['kind'],
  ...(warning ? { warning } : {}),
});

/** Takes pictures and documents before a message or bubble names them. */
export function uploadRoutes(
  database: Database,
  files: FileRecords,
  texts: DocumentTexts,
  endings: Endings,
): SignedInRoutes {
  return {
    'POST /api/chat/images': async ({ account, headers, request }) => {
      const content = await readBytes(request, PICTURE_LIMIT, 'Images must be no larger than 5 MiB.');
      const mime = pictureType(content);
      if (!mime) throw new Refusal(415, WRONG_KIND);
      const name = nameOf(headers, 'Picture');
      const owner = endings.named(headers);
      const size = await sizeOf(content);
      const file = { account, owner, reference: 'attachment', name, mime, kind: 'image', ...size } as const;
      return json(uploadRecord(await files.add(file, content)));
    },

    'POST /api/chat/documents': async ({ account, headers, request }) => {
      const content = await readBytes(request, DOCUMENT_LIMIT, 'Documents must be no larger than 10 MiB.');
      const kind = oneOf(Object.keys(DOCUMENT_TYPES) as DocumentKind[], headers['x-document-kind']);
      if (!kind) throw new Refusal(415, WRONG_KIND);
      if (!isDocument(content, kind)) {
        const isOffice = kind !== 'pdf' && isLocked(content);
        throw new Refusal(
          415,
          isOffice ? 'This document is locked with a password. Remove it, then attach it again.' : WRONG_KIND,
        );
      }
      const mime = DOCUMENT_TYPES[kind];
      const name = nameOf(headers, 'Document');
      const file = { account, owner: endings.named(headers), reference: 'attachment', name, mime, kind } as const;
      const stored = await files.add(file, content);
      const warning = await texts.prepare(stored, content);
      if (warning) database.update('files', stored.id, { warning });
      return json(uploadRecord({ ...stored, warning: warning ?? null }));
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

/** As it is shown; nothing for a damaged picture. */
async function sizeOf(content: Buffer): Promise<Partial<Size>> {
  const read = await sharp(content)
    .metadata()
    .catch(() => undefined);
  return read ? { width: read.autoOrient.width, height: read.autoOrient.height } : {};
}

function nameOf(headers: IncomingHttpHeaders, otherwise: string): string {
  const given = headers['x-file-name'];
  let name = typeof given === 'string' ? given : '';
  try {
    name = decodeURIComponent(name);
  } catch {
    // Sent as it is.
  }
  const plain = name.replace(/[\p{Cc}\u2028\u2029]+/gu, ' ').trim();
  return [...plain].slice(0, LONGEST_NAME).join('') || otherwise;
}
