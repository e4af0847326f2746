import { expect, test } from 'vitest';
import { segmentsToValue, type TokenBlock } from '../message/composer-value';
import { draftFacts, maySend, type SendSituation } from './send-rule';

const ready: SendSituation = {
  pending: false,
  permissionSync: false,
  rewinding: false,
  computerBusy: false,
  computerAvailable: true,
  hasAttachments: false,
};
const goal: TokenBlock = { kind: 'goal' };
const computer: TokenBlock = { kind: 'computer' };
const app: TokenBlock = { kind: 'app', app: { id: 'linear', name: 'Linear' } };
const skill: TokenBlock = { kind: 'skill', skill: { id: 't', name: 'testing' } };

test.each<[string, boolean, (string | TokenBlock)[], Partial<SendSituation>?]>([
  ['words', true, ['go']],
  ['blanks', false, [' \n']],
  ['blanks with a picture', true, [' '], { hasAttachments: true }],
  ['a goal without an objective', false, [goal, '  ']],
  ['a goal with one', true, [goal, ' ship']],
  ['the Computer without a task', false, [computer, ' '], { hasAttachments: true }],
  ['the Computer where there is none', false, [computer, ' go'], { computerAvailable: false }],
  ['an app alone', false, [app]],
  ['a skill alone', true, [skill]],
  ['words while a message is on its way', false, ['go'], { pending: true }],
  ['words while permissions settle', false, ['go'], { permissionSync: true }],
  ['words during an undo', false, ['go'], { rewinding: true }],
  ['words while the Computer works here', false, ['go'], { computerBusy: true }],
])('%s: %s', (_, allowed, pieces, situation) => {
  const value = segmentsToValue(
    pieces.map((piece) =>
      typeof piece === 'string' ? { kind: 'text', text: piece } : { kind: 'block', block: piece },
    ),
  );
  expect(maySend(draftFacts(value), { ...ready, ...situation })).toBe(allowed);
});
