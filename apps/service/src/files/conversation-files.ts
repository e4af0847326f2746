import type { FileRecord } from '@varnok/desktop/shared/service-records';
import { type Asked, type Caller, json, Refusal, type SignedInRoutes } from '../http/answer';
import { sendFile } from '../http/send-bytes';
import type { Conversions } from './conversions';
import type { FileRecords, FileRow } from './file-records';
import { smallPicture } from './small-picture';

/** Files of conversations and Create sessions, by their own addresses and by their conversation's. */
export function fileRoutes(files: FileRecords, conversions: Conversions): SignedInRoutes {
  const sendAs = (kinds: (file: FileRow) => boolean) => {
    return ({ account, params, headers }: Asked & Caller) => {
      const file = files.get(account, params.id ?? '');
      if (!kinds(file)) throw new Refusal(404, 'The file is unavailable.', 'NOT_FOUND');
      return sendFile(files.stored.path(file.id), safeType(file), headers);
    };
  };

  /** An upload may be looked at before any conversation has it. */
  const find = ({ account, params, url }: Asked & Caller): FileRow => {
    const file = files.get(account, params.id ?? '', url.searchParams.get('kind') ?? undefined);
    const isElsewhere = file.used && file.owner !== url.searchParams.get('conversation');
    if (isElsewhere) throw new Refusal(404, 'The file is unavailable.', 'NOT_FOUND');
    return file;
  };

  return {
    'GET /api/chat/images/:id': sendAs(({ reference, kind }) => reference === 'attachment' && kind === 'image'),
    'GET /api/chat/documents/:id': sendAs(({ reference, kind }) => reference === 'attachment' && kind !== 'image'),
    'GET /api/chat/generated/:id': sendAs(({ reference }) => reference === 'generated'),

    'GET /api/chat/files/:id': (asked) => {
      const file = find(asked);
      const { id, name, mime, kind } = file;
      const versions = files.versions(file);
      const record: FileRecord = { id, name, mime, kind };
      if (versions.length > 1) {
        record.history = versions.map((version) => ({
          id: version.id,
          kind: version.kind,
          reference: { id: version.id, kind: version.reference },
        }));
      }
      return json(record);
    },

    'GET /api/chat/files/:id/content': async (asked) => {
      const file = find(asked);
      const { searchParams } = asked.url;
      if (searchParams.get('small') === '1' && file.kind === 'image') {
        // A picture that can't be scaled is at least sent as it is.
        const small = await smallPicture(files.stored, file).catch(() => undefined);
        if (small) return sendFile(small, 'image/webp', asked.headers);
      }
      const name = searchParams.get('download') === '1' ? file.name : undefined;
      return sendFile(files.stored.path(file.id), safeType(file), asked.headers, name);
    },

    'POST /api/chat/files/:id/preview': async (asked) => json(await conversions.start(find(asked))),
    'GET /api/chat/files/:id/status': (asked) => json(conversions.status(find(asked))),
    'GET /api/chat/files/:id/render': (asked) =>
      sendFile(files.stored.path(find(asked).id, 'pdf'), 'application/pdf', asked.headers),
  };
}

/** The page trusts its own origin, from which these are served: markup must never be taken for a page there. */
function safeType({ mime }: FileRow): string {
  if (!/^text\/|xml|json|javascript|yaml/i.test(mime) || mime.includes('officedocument')) return mime;
  return `text/plain; ${/charset=[\w-]+$/.exec(mime)?.[0] ?? 'charset=utf-8'}`;
}
