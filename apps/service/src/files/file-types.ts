import { encodingOf } from '@varnok/common/text-encoding';
import { unpackWithin } from '@varnok/desktop/shared/bounded-archive';
import type { DocumentKind } from '@varnok/desktop/shared/service-records';

/** First bytes; where null stands, files differ. */
const PICTURES = [
  { type: 'image/png', bytes: [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a] },
  { type: 'image/jpeg', bytes: [0xff, 0xd8, 0xff] },
  { type: 'image/webp', bytes: [0x52, 0x49, 0x46, 0x46, null, null, null, null, 0x57, 0x45, 0x42, 0x50] },
];

/**
 * Media type of a PNG, JPEG or WebP picture, told by its content alone. A drawing must never
 * pass for one: while it is drawn it can load files that lie beside it.
 */
export function pictureType(content: Uint8Array): string | undefined {
  return PICTURES.find(({ bytes }) => bytes.every((byte, index) => byte === null || content[index] === byte))?.type;
}

const DOCUMENT_TYPES: Record<DocumentKind, string> = {
  pdf: 'application/pdf',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  md: 'text/markdown',
  csv: 'text/csv',
  txt: 'text/plain',
};

/** Media type of a document; a text's names its encoding, by which it is shown. */
export function documentType(content: Buffer, kind: DocumentKind): string {
  const type = DOCUMENT_TYPES[kind];
  return type.startsWith('text/') ? `${type}; charset=${encodingOf(content)}` : type;
}

/** Each kind of office document says so in the list of its parts, else by the folder of its main one. */
const OFFICE_KINDS = {
  docx: { part: /(wordprocessingml|ms-word)[^"]*\.main\+xml/, folder: 'word/' },
  xlsx: { part: /(spreadsheetml|ms-excel)[^"]*\.main(\+xml)?"/, folder: 'xl/' },
  pptx: { part: /(presentationml|ms-powerpoint)[^"]*\.main\+xml/, folder: 'ppt/' },
};
const PARTS = '[Content_Types].xml';
/** Bytes of that list in the longest documents. */
const MOST_PARTS = 5 * 1024 * 1024;

/** Whether the content is a document of this kind, whatever its name says. */
export function isDocument(content: Buffer, kind: DocumentKind): boolean {
  // Some programs put a few lines before the header.
  if (kind === 'pdf') return content.subarray(0, 1024).includes('%PDF-');
  if (kind === 'md' || kind === 'csv' || kind === 'txt') return encodingOf(content) !== undefined;
  const { part, folder } = OFFICE_KINDS[kind];
  let inFolder = false;
  try {
    const { [PARTS]: list } = unpackWithin(content, {
      mostBytes: MOST_PARTS,
      wanted(name) {
        inFolder ||= name.startsWith(folder);
        return name === PARTS;
      },
    });
    return inFolder || part.test(new TextDecoder().decode(list));
  } catch {
    return false;
  }
}

/** Office documents with a password are in a container, as are those of older programs, which aren't locked by that. */
export const isLocked = (content: Buffer) =>
  content.subarray(0, 8).equals(Buffer.from([0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1])) &&
  content.includes('EncryptedPackage', 0, 'utf16le');
