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
