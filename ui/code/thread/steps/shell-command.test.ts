import { expect, it } from 'vitest';
import { shellTokens } from './shell-command';

it.each([
  ['git status && make test > log.txt', 'cmd:git arg:status op:&& cmd:make arg:test op:> arg:log.txt'],
  ['ls -la --all "$HOME dir" $HOME', 'cmd:ls flag:-la flag:--all str:"$HOME dir" var:$HOME'],
  ['a && -x', 'cmd:a op:&& cmd:-x'],
  [`say "it's`, `cmd:say ?:" arg:it ?:' arg:s`],
])('colours %s', (command, expected) => {
  const tokens = shellTokens(command);
  const shown = tokens.filter(({ text }) => text.trim() !== '').map(({ kind = '?', text }) => `${kind}:${text}`);
  expect(shown.join(' ')).toBe(expected);
  expect(tokens.map(({ text }) => text).join('')).toBe(command);
});
