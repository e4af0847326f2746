import { expect, test } from 'vitest';
import { chartText } from './chart-text';

test('a chart’s figures stay with their categories when a cell is empty, and its axes are no series', () => {
  const points = (values: object) =>
    Object.entries(values).map(([at, value]) => `<c:pt idx="${at}"><c:v>${value}</c:v></c:pt>`);
  const title = (text: string) => `<c:title><c:tx><c:rich><a:t>${text}</a:t></c:rich></c:tx></c:title>`;
  const xml = `<c:chart xmlns:c="c" xmlns:a="a">${title('Sales')}<c:ser><c:tx>${points({ 0: 2026 })}</c:tx>
    <c:cat>${points({ 0: 'Q1', 1: 'Q2', 2: 'Q3' }).join('')}</c:cat><c:val>${points({ 0: 1, 2: 8.1999999999999993 }).join('')}</c:val>
    </c:ser><c:valAx>${title('Millions')}</c:valAx></c:chart>`;
  expect(chartText(xml)).toBe('Sales Millions\n2026: Q1 1, Q3 8.2');
});

test.each([
  ['<c:date1904/>', 46034 - 1462],
  ['<c:date1904 val="false"/>', 46034],
])('a plan’s dates and times are told as they are seen, and sizes of bubbles are no titles: %s', (first, day) => {
  const numbers = (format: string, value: number) =>
    `<c:numCache><c:formatCode>${format}</c:formatCode><c:pt idx="0"><c:v>${value}</c:v></c:pt></c:numCache>`;
  const tasks = '<c:cat><c:strCache><c:pt idx="0"><c:v>Paint</c:v></c:pt></c:strCache></c:cat>';
  const begins = `<c:ser>${tasks}<c:val>${numbers('dd.mm.yyyy', day)}</c:val></c:ser>`;
  const lasts = `<c:ser>${tasks}<c:val>${numbers('[h]:mm', 1.5)}</c:val><c:bubbleSize>${numbers('General', 7)}</c:bubbleSize></c:ser>`;
  const xml = `<c:chartSpace xmlns:c="c">${first}${begins}${lasts}</c:chartSpace>`;
  expect(chartText(xml)).toBe('Paint 12.01.2026\nPaint 36:00');
});
