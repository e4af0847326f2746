import { expect, test } from 'vitest';
import { indentUnitOf } from './indent-unit';

test.each([
  ['cart.ts', '/**\n * Adds.\n */\nfunction add() {\n    return 1;\n}\n', '    '],
  ['cart.go', '/*\n Adds.\n*/\nfunc add() {\n\t\treturn\n}\n', '\t'],
  ['deploy.py', '# Usage:\n#   deploy\ndef deploy():\n  # Now\n   \n    go()\n', '    '],
  ['usage.py', '"""Tides.\n\nUsage:\n  tides\n"""\ndef main():\n    go()\n', '    '],
  ['help.py', 'HELP = """\nUsage:\n  tides\n"""\ndef main():\n   """Goes.\n\n     Now."""\n', '   '],
  ['aligned.c', 'int add(int one,\n            int two) {\n  return 1;\n}\n', '  '],
  ['wrapped.py', 'def add(\n        one, two):\n    return one\n', '    '],
  ['query.ts', 'const query = `\n  select 1\n`;\nfunction ask() {\n    return query;\n}\n', '    '],
  ['tokens.css', ':root {\n    --ink: #000;\n}\n', '    '],
  ['new.py', '"""Tides."""\n', '    '],
  ['notes.txt', 'one\ntwo\n', undefined],
  ['Makefile', 'all: app\n', '\t'],
  ['rules.mk', '  FLAGS = -O2\n', '\t'],
])('%s is indented as it was, or as its language is', (name, text, unit) => {
  expect(indentUnitOf(name, text)).toBe(unit);
});
