/*
 * Checks which family and mark a model id leads to, and how effort labels read. The icon is
 * rendered to static markup, so no browser is needed.
 */
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { effortLabel } from './efforts';
import { ModelFamilyIcon, modelFamilyName } from './families';

/**
 * Only the paths are used, so a mark that is named in the code but has no file fails the test.
 */
const marks = Object.keys(import.meta.glob('../public/model-families/*.svg'));
const drawn = (model: string) => renderToStaticMarkup(createElement(ModelFamilyIcon, { model }));

// The whole run of leading lowercase letters has to match: "openai9" stops at the digit, while
// "gptx" is no known name and "Claude" yields no letters.
test.each([
  ['gpt-5', 'GPT', 'openai'],
  ['openai9', 'GPT', 'openai'],
  ['glm-4', 'GLM', 'zai'],
  ['mimo', 'MiMo', 'xiaomimimo'],
  ['gptx-1', 'Other models', undefined],
  ['Claude', 'Other models', undefined],
])('%s belongs to %s', (id, family, mark) => {
  expect(modelFamilyName(id)).toBe(family);
  if (!mark) return expect(drawn(id)).toBe('');
  expect(drawn(id)).toContain(`/model-families/${mark}.svg`);
  expect(marks).toContain(`../public/model-families/${mark}.svg`);
});

test('Auto has the mark of the product', () => {
  expect(drawn('auto')).toContain('/brand/varnok-black.svg');
});

test.each([
  ['xhigh', 'XHigh'],
  ['balanced', 'Balanced'],
])('%s reads %s', (value, label) => {
  expect(effortLabel(value)).toBe(label);
});
