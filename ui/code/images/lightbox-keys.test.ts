/*
 * Checks the meaning of single keys in a table. A row gives a chord, what differs from the usual
 * situation and the expected kind of action, or undefined when the key is not for the viewer.
 */
import { expect, test } from 'vitest';
import { type LightboxKeySituation, lightboxAction } from './lightbox-keys';

/**
 * Here marking and viewing keys all apply, so a row shows what one change takes away.
 */
const drawing: LightboxKeySituation = {
  isImage: true,
  isEditable: true,
  isDrawing: true,
  isTyping: false,
  isChoosing: false,
  isOnButton: false,
};

test.each<[string, Partial<LightboxKeySituation>, string | undefined]>([
  ['2', {}, 'mode'],
  ['2', { isTyping: true }, undefined],
  ['2', { isEditable: false }, undefined],
  ['b', {}, 'tool'],
  ['B', { isDrawing: false }, undefined],
  ['Control+z', {}, 'undo'],
  ['Control+Shift+Z', {}, 'redo'],
  ['Control+z', { isTyping: true }, undefined],
  ['Control+я', {}, 'undo'],
  ['Control+0', {}, undefined],
  ['0', {}, 'actualSize'],
  ['ArrowLeft', {}, 'previous'],
  ['ArrowLeft', { isChoosing: true }, undefined],
  ['Alt+ArrowLeft', {}, undefined],
  [' ', {}, 'hold'],
  [' ', { isOnButton: true }, undefined],
  ['ArrowLeft', { isImage: false }, undefined],
  ['Escape', { isImage: false, isTyping: true }, 'close'],
])('%s %o: %s', (chord, situation, kind) => {
  // The last part is the key, those before it are modifiers. The plus key itself can't be written
  // this way.
  const keys = chord.split('+');
  const event = {
    key: keys.at(-1) ?? '',
    code: keys.includes('я') ? 'KeyZ' : '',
    ctrlKey: keys.includes('Control'),
    shiftKey: keys.includes('Shift'),
    altKey: keys.includes('Alt'),
    metaKey: false,
  };
  expect(lightboxAction(event, { ...drawing, ...situation })?.kind).toBe(kind);
});
