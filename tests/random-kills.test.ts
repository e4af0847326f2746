import { expect, test } from 'vitest';
import { killAtRandom, PROCESSES } from './support/random-kills';
import { startService } from './support/service';

test.each(PROCESSES)('a kill of the %s at any moment costs at most the last second of typing', async (victim) => {
  const service = await startService();
  try {
    expect(await killAtRandom(service, { victim, kills: 2, seed: 1 })).toEqual([]);
  } finally {
    await service.close();
  }
});
