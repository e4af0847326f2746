import { utils, write } from '@e965/xlsx';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { articleText } from './article-text';
import { isDocument, isLocked } from './file-types';
import { pdfText } from './pdf-text';
import { sheetText } from './sheet-text';
import { wordText } from './word-text';

/** A Word document with this body and further parts beside it, each related to the main one by its name. */
function word(body: string, parts: Record<string, string> = {}, main = 'word/document.xml'): Uint8Array {
  const relation = (type: string, target: string) =>
    `<Relationship Id="${type}" Type="http://o/${type.replace(/\d/, '')}" Target="${target}"/>`;
  const markup = (text: string) => strToU8(`<w:x xmlns:w="w" xmlns:mc="mc">${text}</w:x>`);
  const [, folder = '', name = ''] = /^(.*\/)(.+)$/.exec(main) ?? [];
  return zipSync({
    '[Content_Types].xml': strToU8(
      `<Types><Override PartName="/${main}" ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml"/></Types>`,
    ),
    '_rels/.rels': strToU8(`<Relationships>${relation('officeDocument', main)}</Relationships>`),
    [main]: markup(body),
    [`${folder}_rels/${name}.rels`]: strToU8(
      `<Relationships>${Object.keys(parts).map((part) => relation(part, `${part}.xml`))}</Relationships>`,
    ),
    ...Object.fromEntries(Object.entries(parts).map(([part, text]) => [`${folder}${part}.xml`, markup(text)])),
  });
}
const p = (text: string, settings = '') =>
  `<w:p><w:pPr>${settings}</w:pPr><w:r><w:t xml:space="preserve">${text}</w:t></w:r></w:p>`;
const listed = (level: number) => `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="1"/></w:numPr>`;

test('clauses of a Word document have the numbers that are seen, also those that its styles give', () => {
  const level = (at: number, text: string, more = '') =>
    `<w:lvl w:ilvl="${at}"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="${text}"/>${more}</w:lvl>`;
  const numbering = `<w:abstractNum w:abstractNumId="7"><w:styleLink w:val="Clauses"/>${level(0, '%1.', '<w:pStyle w:val="Titel"/>')}${level(1, '%1.%2')}</w:abstractNum>
    <w:abstractNum w:abstractNumId="8"><w:numStyleLink w:val="Clauses"/></w:abstractNum>
    <w:num w:numId="1"><w:abstractNumId w:val="8"/></w:num><w:num w:numId="2"><w:abstractNumId w:val="7"/></w:num>`;
  const styles = `<w:style w:styleId="Titel"><w:name w:val="heading 1"/><w:pPr><w:numPr><w:numId w:val="2"/></w:numPr></w:pPr></w:style>`;
  const title = '<w:pStyle w:val="Titel"/>';
  const body = [
    p('Rent', title),
    p('900 a month', listed(1)),
    p('Pets', title),
    p('None', listed(1)),
    p('But one', listed(1)),
  ];
  expect(wordText(word(body.join(''), { numbering, styles })).text).toBe(
    '# 1. Rent\n  1.1 900 a month\n# 2. Pets\n  2.1 None\n  2.2 But one',
  );
});

test('what stands around the words of a Word document is told once', () => {
  const box =
    '<mc:AlternateContent><mc:Choice><w:t>Box</w:t></mc:Choice><mc:Fallback><w:t>Box</w:t></mc:Fallback></mc:AlternateContent>';
  const remarked = `<w:p><w:commentRangeStart w:id="3"/><w:t>900 a month</w:t><w:commentRangeEnd w:id="3"/><w:t>, pre</w:t><w:noBreakHyphen/><w:t>paid </w:t><w:checkBox><w:default w:val="0"/><w:checked/></w:checkBox></w:p>`;
  const body = `<w:p>${box}</w:p>${remarked}`;
  const comment = `<w:comment w:id="3" w:author="Ada">${p('Too dear')}</w:comment>`;
  const parts = { header1: p('Quay & Co.'.replace('&', '&amp;')), header2: p('Quay &amp; Co.'), comments: comment };
  const document = word(body, parts, 'word/document2.xml');
  expect(isDocument(Buffer.from(document), 'docx')).toBe(true);
  expect(wordText(document).text).toBe(
    'Box\n900 a month, pre-paid ☒\n\nHeader:\nQuay & Co.\n\nComments:\nAda on “900 a month”: Too dear',
  );
});

test('tracked changes of a Word document are told with their authors, beside the words as they are now', () => {
  const run = (text: string, element = 't') => `<w:r><w:${element} xml:space="preserve">${text}</w:${element}></w:r>`;
  const gone = (text: string) => `<w:del w:author="Ada">${run(text, 'delText')}</w:del>`;
  const cell = (text: string, settings = '') => `<w:tc><w:tcPr>${settings}</w:tcPr>${p(text)}</w:tc>`;
  const paragraphs = [
    `${run('Rent ')}${gone('9')}${gone('00')}<w:ins w:author="Bo">${run('800')}${gone('.50')}</w:ins>${run(' a month')}`,
    `<w:pPr>${listed(0)}<w:rPr><w:del w:author="Ada"/></w:rPr></w:pPr>${gone('No pets')}`,
    `<w:moveFrom>${run('Keys')}</w:moveFrom>`,
    `<w:moveTo>${run('Keys')}</w:moveTo>${run(' are handed over')}`,
  ];
  const rows = [
    `<w:tr><w:trPr><w:del w:author="Ada"/></w:trPr>${cell('Lift')}${cell('240')}</w:tr>`,
    `<w:tr>${cell('Water')}${cell('300', '<w:cellIns w:author="Bo"/>')}</w:tr>`,
  ];
  const body = `${paragraphs.map((each) => `<w:p>${each}</w:p>`).join('')}<w:tbl>${rows.join('')}</w:tbl>${p('End')}`;
  expect(wordText(word(body)).text.split('\n')).toEqual([
    'Rent [deleted by Ada: 900][inserted by Bo: 800][deleted by Ada: .50] a month',
    '[deleted by Ada: No pets]',
    '[moved away: Keys]',
    '[moved here: Keys] are handed over',
    '[deleted by Ada: Lift] | [deleted by Ada: 240] |',
    'Water | [inserted by Bo: 300] |',
    'End',
  ]);
});

test('crossed-out words of a Word document are marked, and ticked boxes told from empty ones', () => {
  const run = (text: string, look = '') => `<w:r><w:rPr>${look}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`;
  const sign = (font: string, code: string) => `<w:r><w:sym w:font="${font}" w:char="${code}"/></w:r>`;
  const price = [
    run('Rent '),
    run('90', '<w:strike/>'),
    run('0', '<w:dstrike/>'),
    run(' 800', '<w:strike w:val="0"/>'),
  ];
  const boxes = [
    sign('Wingdings', 'F0FE'),
    run(' clean '),
    sign('Wingdings', 'F0A8'),
    run(' damaged '),
    sign('Symbol', 'F0A3'),
  ];
  const body = [
    ...price,
    '</w:p><w:p>',
    run('No pets', '<w:strike/>'),
    '</w:p><w:p>',
    ...boxes,
    sign('MS Gothic', '2612'),
  ];
  expect(wordText(word(`<w:p>${body.join('')}</w:p>`)).text).toBe(
    'Rent ~~900~~ 800\n~~No pets~~\n☒ clean ☐ damaged ≤☒',
  );
});

test('charts and diagrams are told where they stand', () => {
  const point = (at: number, value: string | number) => `<w:pt idx="${at}"><w:v>${value}</w:v></w:pt>`;
  const cached = (format: string, values: number[]) =>
    `<w:numCache><w:formatCode>${format}</w:formatCode>${values.map((value, at) => point(at, value)).join('')}</w:numCache>`;
  const chart = `<w:ser><w:tx>${point(0, 'Depth')}</w:tx><w:cat>${cached('m/d/yyyy', [46034, 46054])}</w:cat>
    <w:val>${cached('General', [1.5, 2])}</w:val></w:ser>`;
  const diagram = ['Ebb', 'Flow'].map((text) => `<w:pt><w:t>${p(text)}</w:t></w:pt>`).join('');
  const body = `${p('Before')}<w:p><w:chart r:id="chart"/></w:p><w:p><w:relIds r:dm="diagramData"/></w:p>${p('After')}`;
  const { text } = wordText(word(body, { chart, diagramData: diagram }));
  expect(text.replace(/\n+/g, '\n')).toBe(
    'Before\nChart: Depth: 2026-01-12 1.5, 2026-02-01 2\nDiagram: Ebb\nFlow\nAfter',
  );
});

test.each([false, true])(
  'dates and times of a workbook that counts from 1904 (%s) are told as they are seen',
  (date1904) => {
    const day = date1904 ? 46034 - 1462 : 46034;
    const cells: [value: number, format: string, text: string][] = [
      [day, 'dd.mm.yyyy', '12.01.2026'],
      [day, 'd. mmmm yyyy', '12. January 2026'],
      // Shown as 12.01.2026 in one country and as 1/12/2026 in another.
      [day, 'm/d/yy', '2026-01-12'],
      [day + 0.75, 'm/d/yy h:mm', '2026-01-12 18:00'],
      [0.75, 'hh:mm', '18:00'],
      [1.5, '[h]:mm', '36:00'],
      [0.125, '0.0%', '12.5%'],
    ];
    const sheet = utils.aoa_to_sheet([cells.map(([v, z]) => ({ t: 'n', v, z }))]);
    const book = { SheetNames: ['A'], Sheets: { A: sheet }, Workbook: { WBProps: { date1904 } } };
    const { text } = sheetText(new Uint8Array(write(book, { type: 'array', bookType: 'xlsx' })));
    expect(text).toBe(`[Sheet “A”]\n${cells.map(([, , seen]) => seen).join(',')}`);
  },
);

test('a workbook is read by its cells, however far apart, with formulas that nobody calculated', () => {
  const book = utils.book_new();
  const sheet = utils.aoa_to_sheet([['Rent, “cold”', 900], ['Total']]);
  utils.cell_add_comment(sheet.B1, 'Too dear', 'Ada');
  Object.assign(sheet, { B2: { t: 'z', f: 'SUM(B1:B1)' }, Z9: { t: 's', v: 'Far' }, '!ref': 'A1:Z9' });
  utils.book_append_sheet(book, sheet, 'Costs');
  const parts = unzipSync(new Uint8Array(write(book, { type: 'array', bookType: 'xlsx', sheetStubs: true })));
  const name = 'xl/worksheets/sheet1.xml';
  const far = strFromU8(parts[name] ?? new Uint8Array())
    .replace(/Z9"/g, 'Z4000000000"')
    .replace('r="9"', 'r="4000000000"');
  expect(sheetText(zipSync({ ...parts, [name]: strToU8(far) })).text).toBe(
    `[Sheet “Costs”]\n"Rent, “cold”",900\nTotal,=SUM(B1:B1)\n(A4000000000) ${','.repeat(25)}Far\n\nComments:\nB1, Ada: Too dear`,
  );
});

test('formulas of a workbook stand behind their values, and one that fills many cells is told once', () => {
  const row = (at: number) => [`Item ${at}`, at, { t: 'n', v: at * 2, f: `B${at}*$B$1&"B${at > 3 ? 3 : at}"` }];
  const sheet = utils.aoa_to_sheet([
    ['Factor', 2],
    ...[2, 3, 4, 5].map(row),
    [],
    ['Sum', { t: 'n', v: 14, f: 'SUM(B2:B4)' }, { t: 'n', v: 28, f: 'SUM(C2:C4)' }],
  ]);
  const book = { SheetNames: ['A'], Sheets: { A: sheet } };
  expect(sheetText(new Uint8Array(write(book, { type: 'array', bookType: 'xlsx' }))).text.split('\n')).toEqual([
    '[Sheet “A”]',
    'Factor,2',
    'Item 2,2,"4 (C2: =B2*$B$1&""B2"")"',
    'Item 3,3,"6 (C3:C5: =B3*$B$1&""B3"")"',
    'Item 4,4,8',
    'Item 5,5,10',
    '(A7) Sum,14 (B7: =SUM(B2:B4)),28 (C7: as B7)',
  ]);
});

test('crossed-out cells of a workbook are marked, and crossed-out words within one', () => {
  const book = utils.book_new();
  utils.book_append_sheet(
    book,
    utils.aoa_to_sheet([
      ['Lift', 240],
      ['Rent', 900],
    ]),
    'A & B',
  );
  const parts = unzipSync(new Uint8Array(write(book, { type: 'array', bookType: 'xlsx', bookSST: true })));
  const change = (name: string, from: RegExp | string, to: string) => {
    parts[name] = strToU8(strFromU8(parts[name] ?? new Uint8Array()).replace(from, to));
  };
  change('xl/styles.xml', '</fonts>', '<font><strike/></font></fonts>');
  change('xl/styles.xml', '</cellXfs>', '<xf fontId="1"/><xf fontId="0"/></cellXfs>');
  change('xl/worksheets/sheet1.xml', /r="B1"( s="\d")?/, 'r="B1" s="1"');
  change('xl/worksheets/sheet1.xml', /r="B2"( s="\d")?/, 'r="B2" s="2"');
  change('xl/sharedStrings.xml', '<t>Rent</t>', '<r><rPr><strike/></rPr><t>Rent</t></r><r><t>, heating</t></r>');
  expect(sheetText(zipSync(parts)).text).toBe('[Sheet “A & B”]\nLift,~~240~~\n"~~Rent~~, heating",900');
});

/** Two pages; on the first lie the given annotations, the second leads in a circle. */
function pdf(annotations: readonly string[], page = 'BT /F1 12 Tf 10 50 Td (Total) Tj ET'): Uint8Array {
  const letters = 'BT /F1 12 Tf 5 4 Td (1) Tj 30 0 Td (2) Tj ET';
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [] >> >>',
    '<< /Type /Pages /Kids [3 0 R 2 0 R] /Count 2 >>',
    `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 300 99] /Contents 4 0 R /Resources << /Font << /F1 5 0 R >> >> /Annots [${annotations.map((each) => `<< /Type /Annot ${each} >>`).join(' ')}] >>`,
    `<< /Length ${page.length} >> stream\n${page}\nendstream`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
    // How a field with a box for each letter looks.
    `<< /Subtype /Form /BBox [0 0 99 20] /Resources << /Font << /F1 5 0 R >> >> /Length ${letters.length} >> stream\n${letters}\nendstream`,
  ];
  const body = objects.map((object, index) => `${index + 1} 0 obj ${object} endobj\n`).join('');
  return new Uint8Array(Buffer.from(`%PDF-1.4\n${body}trailer << /Root 1 0 R >>\n%%EOF`));
}

test('what is filled in, typed and noted on a PDF is read; a damaged page costs only itself', async () => {
  const field = '/Subtype /Widget /FT /Tx /Rect [60 45 120 65]';
  const box = '/Subtype /Widget /FT /Btn /Rect [200 45 210 55] /AP << /N << /Yes null /Off null >> >>';
  const annotations = [
    `${field} /T (t1) /V (900)`,
    `${field} /T (t2) /V (hidden) /F 2`,
    `${field} /T (t3) /V (secret) /Ff 8192`,
    `${box} /T (pets) /TU (Pets allowed) /V /Yes /AS /Yes`,
    '/Subtype /Widget /FT /Ch /Ff 131072 /TU (Heating) /Opt [[(1) (Gas)]] /V (1) /Rect [0 0 50 20]',
    '/Subtype /Widget /FT /Tx /Ff 16777216 /MaxLen 2 /TU (Flat) /V (12) /Rect [0 0 99 20] /AP << /N 6 0 R >>',
    '/Subtype /FreeText /Rect [0 0 50 20] /Contents (Paid) /DA (/F1 9 Tf)',
    '/Subtype /Text /Rect [0 0 20 20] /Contents (Too dear)',
    '/Subtype /Highlight /Rect [10 48 40 62] /QuadPoints [10 62 40 62 10 48 40 48] /Contents (With tax?)',
    '/Subtype /StrikeOut /Rect [10 48 40 62] /QuadPoints [10 62 40 62 10 48 40 48]',
  ];
  const { text } = await pdfText(pdf(annotations));
  expect(text).toBe(
    "[Page 1]\nTotal\nPaid\nComment: Too dear\nComment: With tax? (about “Total”)\nCrossed out: “Total”\nTotal: 900\nPets allowed: Yes\nHeating: Gas\nFlat: 12\n\n[Page 2]\n(This page can't be read.)",
  );
});

test('words of neighbouring columns stay apart, whichever was printed first', async () => {
  const { text } = await pdfText(pdf([], 'BT /F1 12 Tf 150 50 Td (Price) Tj -140 0 Td (Boat) Tj ET'));
  expect(text).toContain('Price Boat');
});

test('values of a table in a PDF stand under their headings, and text around it stays as it is', async () => {
  const row = (...cells: [at: number, text: string][]) => {
    const shown = cells.map(([at, text]) => `1 0 0 1 ${at} 0 Tm (${text}) Tj`);
    return shown.join(' ');
  };
  const lines = [
    row([10, 'Bill 2025 of the whole house']),
    row([10, 'Item'], [80, 'Paid'], [150, 'Owed']),
    row([10, 'Lift'], [150, '240']),
    row([10, 'Water,'], [80, '300']),
    row([10, 'warm']),
    row([153, '20']),
    row([10, '1.'], [40, 'All of it is due within a month, and no later than in May']),
  ];
  const page = lines.map((line, at) => line.replaceAll(' 0 Tm', ` ${90 - 12 * at} Tm`)).join(' ');
  const { text } = await pdfText(pdf([], `BT /F1 9 Tf ${page} ET`));
  expect(text.split('\n\n')[0]?.split('\n')).toEqual([
    '[Page 1]',
    'Bill 2025 of the whole house',
    'Item    Paid  Owed',
    'Lift          240',
    'Water,  300',
    'warm',
    '              20',
    '1. All of it is due within a month, and no later than in May',
  ]);
});

test('a page without text is told among others', async () => {
  const { text } = await pdfText(pdf(['/Subtype /Text /Rect [0 0 20 20] /Contents (Signed?)'], ''));
  expect(text).toContain(
    '[Page 1]\n(This page has no text of its own. It may be a scan, a picture or empty.)\nComment: Signed?',
  );
});

test.each([
  ['<p>High at <b>five</b>', 'High at five'],
  ['<!doctype html><title>Tides</title><h1>High</h1><p>At five', '# High\n\nAt five'],
  ['High at five', 'High at five'],
  ['<html><body></body></html>', ''],
])('a web page may leave out what HTML allows to leave out: %s', (html, text) => {
  expect(articleText(Buffer.from(html))).toEqual({ text });
});

test('a document of an older program is not locked by that', () => {
  const container = Buffer.from('d0cf11e0a1b11ae1', 'hex');
  const holding = (name: string) => isLocked(Buffer.concat([container, Buffer.from(name, 'utf16le')]));
  expect([holding('EncryptedPackage'), holding('Workbook')]).toEqual([true, false]);
});
