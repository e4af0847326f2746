import { unpackWithin } from '@varnok/desktop/shared/bounded-archive';
import { SaxesParser } from 'saxes';

/* The words of Word documents and slides, in the order in which people read them. */

export interface DocumentText {
  text: string;
  /** What of the document is not in the text. */
  warning?: string;
}

/** Words beyond this many bytes of markup are no document that anybody wrote. */
const MOST_BYTES = 150 * 1024 * 1024;

const decoder = new TextDecoder();
type Parts = Record<string, Uint8Array>;
const read = (parts: Parts, name: string) => decoder.decode(parts[name]);

export function wordText(document: Uint8Array): DocumentText {
  let hasPictures = false;
  const parts = unpackWithin(document, {
    mostBytes: MOST_BYTES,
    wanted(name) {
      hasPictures ||= name.startsWith('word/media/');
      return /^word\/(document|footnotes|endnotes)\.xml$/.test(name);
    },
  });
  const notes = ['word/footnotes.xml', 'word/endnotes.xml'].flatMap((name) => {
    const text = parts[name] ? wordsOf(read(parts, name)) : '';
    return text ? [`Notes:\n${text}`] : [];
  });
  return {
    text: [wordsOf(read(parts, 'word/document.xml')), ...notes].join('\n\n'),
    ...(hasPictures ? { warning: 'Its pictures are left out, only the text is read.' } : {}),
  };
}

export function slidesText(document: Uint8Array): DocumentText {
  let hasPictures = false;
  const parts = unpackWithin(document, {
    mostBytes: MOST_BYTES,
    wanted(name) {
      hasPictures ||= name.startsWith('ppt/media/');
      return /^ppt\/(presentation\.xml|_rels\/presentation|slides\/|notesSlides\/)/.test(name);
    },
  });
  const targets = relationsOf(parts, 'ppt/presentation.xml');
  const slides = attributesOf(read(parts, 'ppt/presentation.xml'), 'sldId').flatMap(({ 'r:id': id = '' }) =>
    parts[targets.get(id) ?? ''] ? [targets.get(id) ?? ''] : [],
  );
  const texts = slides.map((slide, index) => {
    const notes = [...relationsOf(parts, slide).values()].find((name) => name.includes('notesSlides/'));
    const said = notes && parts[notes] ? wordsOf(read(parts, notes)) : '';
    return [`[Slide ${index + 1}]`, wordsOf(read(parts, slide)), ...(said ? [`Notes: ${said}`] : [])].join('\n');
  });
  return {
    text: texts.join('\n\n'),
    ...(hasPictures ? { warning: 'Its pictures are left out, only the text is read.' } : {}),
  };
}

/** Where the ids in a part lead to, as whole names in the archive. */
function relationsOf(parts: Parts, part: string): Map<string, string> {
  const [, folder = '', name = ''] = /^(.*\/)([^/]+)$/.exec(part) ?? [];
  const rows = attributesOf(read(parts, `${folder}_rels/${name}.rels`), 'Relationship');
  return new Map(
    rows.map(({ Id: id = '', Target: target = '' }) => [id, new URL(target, `x:///${folder}`).pathname.slice(1)]),
  );
}

/** Attributes of all elements with this name, whatever their prefix. */
function attributesOf(xml: string, name: string): Record<string, string>[] {
  const found: Record<string, string>[] = [];
  parse(xml, (parser) => {
    parser.on('opentag', ({ name: full, attributes }) => {
      if (localName(full) === name) found.push({ ...attributes });
    });
  });
  return found;
}

/** Paragraphs as lines; headings, list points and the cells of tables are told apart. */
function wordsOf(xml: string): string {
  const out: string[] = [];
  let isText = false;
  /** Rows and cells that are open. */
  let cells = 0;
  parse(xml, (parser) => {
    parser.on('opentag', ({ name: full, attributes }) => {
      const name = localName(full);
      if (name === 't') isText = true;
      else if (name === 'tab') out.push('\t');
      else if (name === 'br' || name === 'cr') out.push('\n');
      else if (name === 'tc') cells++;
      else if (name === 'numPr') out.push('- ');
      else if (name === 'pStyle') {
        const [, level] = /^heading\s?([1-6])$/i.exec(String(attributes['w:val'])) ?? [];
        if (level) out.push(`${'#'.repeat(Number(level))} `);
      }
    });
    parser.on('text', (text) => {
      if (isText) out.push(text);
    });
    parser.on('closetag', ({ name: full }) => {
      const name = localName(full);
      if (name === 't') isText = false;
      // Inside a table the row is the line.
      else if (name === 'p') out.push(cells > 0 ? ' ' : '\n');
      else if (name === 'tc') {
        cells--;
        out.push('| ');
      } else if (name === 'tr') out.push('\n');
    });
  });
  return out
    .join('')
    .replace(/[ \t]+\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

const localName = (name: string) => name.slice(name.indexOf(':') + 1);

function parse(xml: string, listen: (parser: SaxesParser) => void): void {
  const parser = new SaxesParser();
  // What is there is read, also of a document that is damaged further on.
  let failed = false;
  parser.on('error', () => {
    failed = true;
  });
  listen(parser);
  for (let at = 0; at < xml.length && !failed; at += PIECE) parser.write(xml.slice(at, at + PIECE));
}
const PIECE = 64 * 1024;
