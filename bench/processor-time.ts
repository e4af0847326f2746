import { readFileSync } from 'node:fs';
import { runningPrograms } from '../tests/support/running-programs';

/** Of a second; the same on every Linux. */
const TICKS = 100;

/** Processor time that this process and all that it has started have taken so far. */
export function processorSeconds(): number {
  const programs = runningPrograms();
  const ours = new Set([process.pid]);
  // Children may be listed before their parents.
  for (let known = 0; known < ours.size; ) {
    known = ours.size;
    for (const { id, parent } of programs) if (ours.has(parent)) ours.add(id);
  }
  return [...ours].reduce((sum, id) => sum + secondsOf(id), 0);
}

function secondsOf(id: number): number {
  try {
    const fields = readFileSync(`/proc/${id}/stat`, 'utf8').split(') ').at(-1)?.split(' ') ?? [];
    return (Number(fields[11]) + Number(fields[12])) / TICKS;
  } catch {
    // Ended meanwhile.
    return 0;
  }
}
