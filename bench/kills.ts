import { killAtRandom, PROCESSES } from '../tests/support/random-kills';
import { startService } from '../tests/support/service';
import { atMost, type Figure } from './measure';

/** Of each process; takes about an hour. */
const KILLS = Number(process.env.VARNOK_KILLS) || 100;

/** What is missing after many kills, by the process that was killed. */
export async function measureKills(): Promise<Figure[]> {
  const service = await startService();
  const figures: Figure[] = [];
  for (const victim of PROCESSES) {
    const problems = await killAtRandom(service, { victim, kills: KILLS, seed: Date.now() % 1e6 });
    for (const problem of problems) console.log(problem);
    figures.push(atMost(`Lost in ${KILLS} kills of the ${victim}`, problems.length, 0, ''));
  }
  await service.close();
  return figures;
}
