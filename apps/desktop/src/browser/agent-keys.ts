import { Failure, short } from './agent-failures';
import type { AgentPage } from './agent-tabs';

/** As the DevTools protocol counts them. */
export const MODIFIER_BITS: Readonly<Record<string, number>> = { Alt: 1, Control: 2, Meta: 4, Shift: 8 };
const SHORT_NAMES: Readonly<Record<string, string>> = { Ctrl: 'Control', Cmd: 'Meta' };

interface Key {
  key: string;
  code: string;
  windowsVirtualKeyCode: number;
  text?: string;
}

const named = (name: string, windowsVirtualKeyCode: number, text?: string, key = name): [string, Key] => [
  name,
  { key, code: name, windowsVirtualKeyCode, text },
];
const KEYS = new Map<string, Key>([
  named('Enter', 13, '\r'),
  named('Tab', 9),
  named('Escape', 27),
  named('Backspace', 8),
  named('Delete', 46),
  named('Space', 32, ' ', ' '),
  named('ArrowUp', 38),
  named('ArrowDown', 40),
  named('ArrowLeft', 37),
  named('ArrowRight', 39),
  named('Home', 36),
  named('End', 35),
  named('PageUp', 33),
  named('PageDown', 34),
]);

/** What a chord such as "Control+a" presses. */
export function readChord(chord: string): { key: Key; modifiers: number } {
  const parts = chord
    .split('+')
    .map((part) => part.trim())
    .filter(Boolean);
  const name = parts.pop() ?? '';
  let modifiers = 0;
  for (const part of parts) {
    const bit = MODIFIER_BITS[SHORT_NAMES[part] ?? part];
    if (!bit) throw new Failure('invalid_key', `Unknown modifier ${short(part)}. Use Alt, Control, Meta or Shift.`);
    modifiers |= bit;
  }
  const key = KEYS.get(name) ?? characterKey(name);
  if (!key) {
    const hint = 'Use a named key such as Enter or ArrowDown, or one character.';
    throw new Failure('invalid_key', `Unknown key ${short(name)}. ${hint}`);
  }
  const commands = (modifiers & ((MODIFIER_BITS.Control ?? 0) | (MODIFIER_BITS.Meta ?? 0))) !== 0;
  return { key: commands ? { ...key, text: undefined } : key, modifiers };
}

function characterKey(character: string): Key | undefined {
  if (Array.from(character).length !== 1) return undefined;
  const upper = character.toUpperCase();
  const code = /[a-z]/i.test(character) ? `Key${upper}` : /\d/.test(character) ? `Digit${character}` : '';
  return { key: character, code, windowsVirtualKeyCode: upper.charCodeAt(0), text: character };
}

export async function pressChord(page: AgentPage, chord: string): Promise<void> {
  const { key: pressed, modifiers } = readChord(chord);
  const { text, ...key } = pressed;
  const typed = text === undefined ? { type: 'rawKeyDown' } : { type: 'keyDown', text, unmodifiedText: text };
  await page.send('Input.dispatchKeyEvent', { ...typed, ...key, modifiers });
  await page.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key, modifiers });
}
