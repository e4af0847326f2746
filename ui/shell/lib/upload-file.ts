import { type ChatUpload, type DocumentKind, documentKinds } from '@varnok/desktop/shared/service-records';
import { isRecord, oneOf } from '@varnok/desktop/shared/values';
import { requestJson } from './request-json';

const MEBIBYTE = 1024 * 1024;

/** By the ending of its name; every other file goes out as a picture. */
export function documentKindOf(name: string): DocumentKind | undefined {
  return oneOf(documentKinds, name.split('.').slice(1).at(-1)?.toLowerCase());
}

/** What the service would refuse, said before anything is sent. */
export function sizeProblem({ name, size }: File): string | undefined {
  if (documentKindOf(name)) return size > 10 * MEBIBYTE ? 'Documents must be no larger than 10 MiB.' : undefined;
  return size > 5 * MEBIBYTE ? 'Images must be no larger than 5 MiB.' : undefined;
}

interface UploadOptions {
  /** The temporary chat or Create session that the file belongs to, and ends with. */
  conversation?: string;
  /** Said when the service refuses without a sentence of its own. */
  failure?: string;
}

/** Hands one file to the service; messages and bubbles then name it by its id. */
export async function uploadFile(file: File, options: UploadOptions = {}): Promise<ChatUpload> {
  const { conversation, failure = 'The file could not be uploaded.' } = options;
  const kind = documentKindOf(file.name);
  const headers = new Headers({
    'content-type': 'application/octet-stream',
    'x-file-name': encodeURIComponent(file.name || 'Pasted image'),
  });
  if (kind) headers.set('x-document-kind', kind);
  if (conversation) headers.set('x-chat-conversation', conversation);
  const address = kind ? '/api/chat/documents' : '/api/chat/images';
  const answer = await requestJson(address, { method: 'POST', headers, body: file, failure });
  if (!isRecord(answer) || typeof answer.id !== 'string') throw new Error(failure);
  return {
    id: answer.id,
    name: typeof answer.name === 'string' ? answer.name : file.name,
    kind: kind ?? 'image',
    ...(typeof answer.warning === 'string' ? { warning: answer.warning } : {}),
  };
}
