import { settled, show } from '@varnok/shell/testing/show';
import { strToU8, zipSync } from 'fflate';
import { useState } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { ZipFileView } from './archive-view';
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

/** A document with one point of a list, whose text has a font of this name. */
const wordFile = (font: string) =>
  zipSync({
    '[Content_Types].xml': strToU8(`<Types xmlns="${PACKAGE}/content-types"/>`),
    '_rels/.rels': strToU8(relations(['officeDocument', 'word/document.xml'])),
    'word/_rels/document.xml.rels': strToU8(relations(['styles', 'styles.xml'], ['numbering', 'numbering.xml'])),
    'word/document.xml': strToU8(
      `<w:document ${NS}><w:body><w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr></w:pPr><w:r><w:t>Hello</w:t></w:r></w:p></w:body></w:document>`,
    ),
    // As Word writes its usual bullet.
    'word/numbering.xml': strToU8(
      `<w:numbering ${NS}><w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:numFmt w:val="bullet"/><w:lvlText w:val="\uf0b7"/><w:rPr><w:rFonts w:ascii="Symbol"/></w:rPr></w:lvl></w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`,
    ),
    'word/styles.xml': strToU8(
      `<w:styles ${NS}><w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/><w:rPr><w:rFonts w:ascii="${font}"/></w:rPr></w:style></w:styles>`,
    ),
  });

test('the bullets of a list are signs that every computer has', async () => {
  const bytes = wordFile('Arial');
  vi.spyOn(window, 'fetch').mockImplementation(async () => new Response(bytes));
  await show(<WordFileView file="/b.docx" size={bytes.length} modified={1} zoom={1} active openURL={vi.fn()} />);
  const point = page.getByText('Hello');
  await expect.element(point).toBeVisible();
  const sign = getComputedStyle(point.element().closest('p') ?? document.body, '::before').content;
  expect(sign).toContain('•');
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

test.each([
  ['document', WordFileView, 'Hello'],
  ['archive', ZipFileView, 'word'],
])('a broken %s is shown once it has been mended', async (_, View, shown) => {
  let bytes = strToU8('no archive');
  vi.spyOn(window, 'fetch').mockImplementation(async () => new Response(bytes, { status: 206 }));
  let change = () => {};
  const Changing = () => {
    const [modified, setModified] = useState(1);
    change = () => setModified(2);
    const props = { modified, zoom: 1, active: true, openURL: vi.fn(), openCopy: vi.fn() };
    return <View file="/c.docx" size={bytes.length} {...props} />;
  };
  await show(<Changing />);
  await expect.element(page.getByRole('alert')).toBeVisible();
  bytes = wordFile('Arial');
  await settled(change);
  await expect.element(page.getByText(shown, { exact: true })).toBeVisible();
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
});
