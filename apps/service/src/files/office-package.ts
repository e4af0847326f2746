import { unpackWithin } from '@varnok/desktop/shared/bounded-archive';
import { SaxesParser } from 'saxes';

/** Words beyond this many bytes of markup are no document that anybody wrote. */
const MOST_BYTES = 150 * 1024 * 1024;

export interface Relation {
  id: string;
  /** The last word of the address that stands for it, such as "footnotes". */
  type: string;
  /** A whole name in the archive. */
  part: string;
}

/** An office document is an archive whose parts refer to each other; none has a fixed name. */
export interface OfficePackage {
  main: string;
  hasPictures: boolean;
  relations(part: string): Relation[];
  /** The markup of the parts that exist, by their names. */
  read(parts: readonly string[]): Map<string, string>;
}

const decoder = new TextDecoder();

/** `usual` is the name of the main part in documents that don't tell. */
export function openPackage(archive: Uint8Array, usual: string): OfficePackage {
  let hasPictures = false;
  const tables = unpackWithin(archive, {
    mostBytes: MOST_BYTES,
    wanted(name) {
      hasPictures ||= name.includes('/media/');
      return name.endsWith('.rels');
    },
  });
  const relations = (part: string): Relation[] => {
    const [, folder = '', name = ''] = /^(.*\/)?([^/]*)$/.exec(part) ?? [];
    const table = tables[`${folder}_rels/${name}.rels`];
    if (!table) return [];
    return attributesOf(decoder.decode(table), 'Relationship').flatMap(
      ({ Id: id = '', Type: type = '', Target: target = '', TargetMode: mode }) =>
        mode === 'External' ? [] : [{ id, type: type.slice(type.lastIndexOf('/') + 1), part: partAt(target, folder) }],
    );
  };
  return {
    hasPictures,
    relations,
    main: relations('').find(({ type }) => type === 'officeDocument')?.part ?? usual,
    read(parts) {
      const wanted = new Set(parts);
      const found = unpackWithin(archive, { mostBytes: MOST_BYTES, wanted: (name) => wanted.has(name) });
      return new Map(Object.entries(found).map(([name, bytes]) => [name, decoder.decode(bytes)]));
    },
  };
}

function partAt(target: string, folder: string): string {
  const { pathname } = new URL(target, `x:///${folder}`);
  try {
    return decodeURIComponent(pathname).slice(1);
  } catch {
    return pathname.slice(1);
  }
}

/** Attributes of all elements with this name, whatever their prefix. */
export function attributesOf(xml: string, name: string): Record<string, string>[] {
  const found: Record<string, string>[] = [];
  parseMarkup(xml, (parser) => {
    parser.on('opentag', ({ name: full, attributes }) => {
      if (localName(full) === name) found.push({ ...attributes });
    });
  });
  return found;
}

/** Whether an attribute says no; one that is missing says yes. */
export const isOff = (value: unknown) => /^(0|false)$/.test(String(value));

export const localName = (name: string) => name.slice(name.indexOf(':') + 1);

/** What is there is read, also of a document that is damaged further on. */
export function parseMarkup(xml: string, listen: (parser: SaxesParser) => void): void {
  const parser = new SaxesParser();
  let failed = false;
  parser.on('error', () => {
    failed = true;
  });
  listen(parser);
  for (let at = 0; at < xml.length && !failed; at += PIECE) parser.write(xml.slice(at, at + PIECE));
}
const PIECE = 64 * 1024;
