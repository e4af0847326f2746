import type { FileRecord } from '@varnok/desktop/shared/service-records';
import { type Asked, type Caller, json, Refusal, type SignedInRoutes } from '../http/answer';
import { sendFile } from '../http/send-bytes';
import type { FileRecords, FileRow } from './file-records';

/** Files of conversations and Create sessions, by their own addresses and by their conversation's. */
export function fileRoutes(files: FileRecords): SignedInRoutes {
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

    'GET /api/chat/files/:id/content': (asked) => {
      const file = find(asked);
      const isDownload = asked.url.searchParams.get('download') === '1';
      return sendFile(files.stored.path(file.id), safeType(file), asked.headers, isDownload ? file.name : undefined);
    },
  };
}

/** The page trusts its own origin, from which these are served: markup must never be taken for a page there. */
function safeType({ mime }: FileRow): string {
  return /^text\/|xml|json|javascript|yaml/i.test(mime) && !mime.includes('officedocument')
    ? 'text/plain; charset=utf-8'
    : mime;
}
