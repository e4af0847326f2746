/*
 * Checks how warning texts are shortened for agents, and how attempts that mend nothing are
 * counted. The second test sends all its attempts to one tracker under one root id, so the order
 * of its calls matters.
 */
import { expect, test } from 'vitest';
import { CritiqueTracker } from './stalled-defects';
import { summarizeAgentRenderWarnings } from './warning-texts';

test('of each kind of warning the first five are told, and how many more there are', () => {
  const outside = Array.from({ length: 6 }, (_, at) => `[out-of-frame] Layer ${at}`);
  const fonts = Array.from({ length: 7 }, (_, at) => `Font ${at} came from elsewhere.`);
  const summary = summarizeAgentRenderWarnings([...outside, '[small-text] One', ...fonts]);
  // Six frame texts become five and a summary, the small text stays alone, and seven font texts
  // become five and a summary: 6 + 1 + 6 = 13.
  expect(summary).toHaveLength(13);
  expect(summary[5]).toMatch(/^\[out-of-frame\] \.\.\. and 1 more out-of-frame warning\(s\)\. Fix: /);
  expect(summary[6]).toBe('[small-text] One');
  expect(summary[12]).toBe('[__other__] ... and 2 more __other__ warning(s).');
});

test('the third attempt with the same defects stops; another defect starts the count anew', () => {
  const tracker = new CritiqueTracker();
  const defect = (metric: string) => [
    { code: 'text-clip', severity: 'error' as const, layerId: 'a', message: 'Clipped.', metric },
  ];
  const attempt = (metric: string) => tracker.recordAttempt('frm', defect(metric)).consecutiveNoImprovement;
  // Going from metric '1' to '2' changes the signature, so the second attempt counts as 1 again.
  expect([attempt('1'), attempt('2'), attempt('2')]).toEqual([1, 1, 2]);
  expect(tracker.recordAttempt('frm', defect('2'))).toMatchObject({
    attempt: 4,
    shouldStop: true,
    stalledDefectSignature: 'text-clip:a:2',
    consecutiveNoImprovement: 3,
  });
  // Having no defects left also means stop, but with another reason.
  expect(tracker.recordAttempt('frm', [])).toMatchObject({ shouldStop: true, reason: 'All render defects resolved.' });
});
