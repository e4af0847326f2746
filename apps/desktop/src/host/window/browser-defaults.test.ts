import { expect, test } from 'vitest';
import { chordOf, isBrowserKey } from './browser-defaults';

/** "Ctrl+Shift+T" as a key event. */
function press(chord: string) {
  const parts = chord.split('+');
  const key = parts.pop() ?? '';
  const held = (name: string) => parts.includes(name);
  return {
    key: held('Shift') || key.length > 1 ? key : key.toLowerCase(),
    ctrlKey: held('Ctrl'),
    metaKey: held('Meta'),
    altKey: held('Alt'),
    shiftKey: held('Shift'),
    getModifierState: (name: string) => name === 'AltGraph' && held('AltGr'),
  };
}

test('the browser gets none of its own keys', () => {
  const own =
    'Ctrl+N Ctrl+T Ctrl+W Ctrl+P Ctrl+R Ctrl+0 Ctrl+- Ctrl+Tab Ctrl+Shift+C Ctrl+Shift+Delete F5 F11 Alt+ArrowLeft';
  expect(own.split(' ').filter((chord) => !isBrowserKey(press(chord), false))).toEqual([]);
});

test('text fields, the window manager and typed characters keep theirs', () => {
  const others =
    'A Enter Ctrl+A Ctrl+V Ctrl+Shift+V Ctrl+Shift+Z Ctrl+ArrowLeft Ctrl+Backspace Alt+F4 Shift+F10 Ctrl+Alt+AltGr+Q';
  expect(others.split(' ').filter((chord) => isBrowserKey(press(chord), false))).toEqual([]);
});

test('on a Mac, Ctrl edits and Command commands', () => {
  expect(['Ctrl+N', 'Alt+N', 'Meta+N'].map((chord) => isBrowserKey(press(chord), true))).toEqual([false, false, true]);
});

test.each(['Ctrl+R', 'Ctrl+Shift+I', 'F12'])('%s is named as menus name it', (chord) => {
  expect(chordOf(press(chord))).toBe(chord);
});
