import type { FileReference } from '@varnok/desktop/shared/service-records';

/** What the service tells of a file; without one it is the file's record. */
export type FilePart = '' | 'content' | 'preview' | 'status' | 'render';

/** Address of a conversation's file. */
export function chatFileUrl(conversation: string, { id, kind }: FileReference, part: FilePart = ''): string {
  const path = `/api/chat/files/${encodeURIComponent(id)}${part && `/${part}`}`;
  return `${path}?kind=${encodeURIComponent(kind)}&conversation=${encodeURIComponent(conversation)}`;
}
