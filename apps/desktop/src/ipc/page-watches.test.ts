/*
 * Checks the numbering and ending of watches against a fake `files` whose open set shows which are
 * still running.
 */
import { expect, test } from 'vitest';
import { createPageWatches } from './page-watches';

test('watches end one by one, or all with their page; a refused one uses up its number', () => {
  const open = new Set<unknown>();
  const watches = createPageWatches(
    {
      watch(file) {
        if (file === '/secret') throw new Error('This file is not open in Varnok');
        open.add(file);
        return () => void open.delete(file);
      },
    },
    () => {},
  );
  const first = watches.watch('/a');
  expect(() => watches.watch('/secret')).toThrow('not open');
  // The refused watch took `first + 1`, so the next one gets the number after it.
  expect(watches.watch('/b')).toBe(first + 2);
  watches.watch('/c');
  watches.unwatch(first);
  watches.unwatch(first);
  // Watches are kept under numbers, so the text '1' matches none.
  watches.unwatch('1');
  expect([...open]).toEqual(['/b', '/c']);
  watches.release();
  expect([...open]).toEqual([]);
});
