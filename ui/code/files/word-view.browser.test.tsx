import { show } from '@varnok/shell/testing/show';
import { strToU8, zipSync } from 'fflate';
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { WordFileView } from './word-view';
import './file-tab.css';

afterEach(() => void vi.restoreAllMocks());

const NS = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006';
const DOCUMENT = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const relations = (...targets: [type: string, target: string][]) =>
  `<Relationships xmlns="${PACKAGE}/relationships">${targets
    .map(([type, target], at) => `<Relationship Id="r${at}" Type="${DOCUMENT}/${type}" Target="${target}"/>`)
    .join('')}</Relationships>`;

/** A document whose text has a font of this name. */
const wordFile = (font: string) =>
  zipSync({
    '[Content_Types].xml': strToU8(`<Types xmlns="${PACKAGE}/content-types"/>`),
    '_rels/.rels': strToU8(relations(['officeDocument', 'word/document.xml'])),
    'word/_rels/document.xml.rels': strToU8(relations(['styles', 'styles.xml'])),
    'word/document.xml': strToU8(
      `<w:document ${NS}><w:body><w:p><w:r><w:t>Hello</w:t></w:r></w:p></w:body></w:document>`,
    ),
    'word/styles.xml': strToU8(
      `<w:styles ${NS}><w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/><w:rPr><w:rFonts w:ascii="${font}"/></w:rPr></w:style></w:styles>`,
    ),
  });

test('a document stays in its place, whatever its styles say', async () => {
  const font = 'x;}:host{position:fixed!important;inset:0!important;contain:none!important;background:red!important';
  const bytes = wordFile(font);
  vi.spyOn(window, 'fetch').mockImplementation(async () => new Response(bytes));
  await show(
    <div style={{ position: 'absolute', inset: '100px 0 0 100px', display: 'flex', flexDirection: 'column' }}>
      <WordFileView file="/a.docx" size={bytes.length} modified={1} zoom={1} active openURL={vi.fn()} />
    </div>,
  );
  await expect.element(page.getByText('Hello')).toBeVisible();
  expect(document.elementFromPoint(10, 10)?.closest('.file-desk')).toBeNull();
});
