import { readdirSync, readFileSync, readlinkSync } from 'node:fs';

interface RunningProgram {
  id: number;
  parent: number;
  /** Where it was started. */
  folder: string;
  /** Its arguments, the program's name first. */
  command: string[];
}

/** What runs on this computer, as the system itself tells: `ps` cuts lines to the width of a terminal. */
export const runningPrograms = (): RunningProgram[] =>
  readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((id) => {
      try {
        const command = readFileSync(`/proc/${id}/cmdline`, 'utf8').split('\0').slice(0, -1);
        const parent = /\) \S (\d+)[^)]*$/.exec(readFileSync(`/proc/${id}/stat`, 'utf8'))?.[1];
        return [{ id: Number(id), parent: Number(parent), folder: readlinkSync(`/proc/${id}/cwd`), command }];
      } catch {
        // Ended meanwhile.
        return [];
      }
    });

/** Where the application that keeps its data in this folder serves its pages; any program can find it just as well. */
export function serverPort(folder: string): number {
  for (const { command } of runningPrograms()) {
    const line = command.join(' ');
    const port = line.includes(folder) && /host-resolver-rules=MAP \S+ 127\.0\.0\.1:(\d+)/.exec(line)?.[1];
    if (port) return Number(port);
  }
  throw new Error('The server was not found');
}

/** How many processes with exactly this command line were started in the folder. */
export const running = (line: string, folder: string): number =>
  runningPrograms().filter((program) => program.folder === folder && program.command.join(' ') === line).length;
