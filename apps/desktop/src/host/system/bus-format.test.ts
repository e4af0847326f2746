import { expect, test } from 'vitest';
import { readValues, writeValues } from './bus-format';

test('values lie where the bus expects them', () => {
  const bytes = writeValues('sa{sv}u', ['a', { b: { signature: 'u', value: 1 } }, 2]);
  const expected = [
    '010000006100', // text, ended by a zero
    '0000', // numbers begin at multiples of 4
    '10000000', // length of the dictionary
    '00000000', // entries begin at multiples of 8
    '010000006200',
    '017500', // signature of the value
    '000000',
    '01000000',
    '02000000',
  ];
  expect(bytes.toString('hex')).toBe(expected.join(''));
});

test('what was written is read again, wherever it lies', () => {
  const values = ['ü', [['x', 1]], [], { a: -1, b: 2 }, true, 7, ['one', '']];
  const signature = 'sa(su)asa{si}byas';
  const bytes = Buffer.concat([Buffer.alloc(3), writeValues(signature, values, 3)]);
  expect(readValues(signature, bytes, 3)).toEqual(values);
});
