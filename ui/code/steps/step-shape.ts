/*
 * Chooses how a tool call is presented and gathers the fields for that presentation. `stepShape`
 * branches on the tool's name; texts from the input are first freed of terminal codes, and paths
 * are made relative to the project folder where they lie in it. Tools it doesn't know, and calls
 * that lack the text their shape depends on, come back without a shape. Shell commands take a
 * longer way: failure and working folder are settled first, since both decide whether the command
 * may pass as the reading of a file.
 */
import type { DiffFile } from '@varnok/desktop/shared/code-records';
import { readLikeCommandPath } from './read-command';
import { cleanOutput, createdFileDiff, type StepEdit, stripTerminalCodes } from './step-texts';

/** How a row presents its step, with what that needs. */
export interface StepShape {
  shape?: 'read' | 'list' | 'search' | 'edit' | 'shell' | 'fetch' | 'skill';
  /** From the project folder when it lies there. Of a command it is the folder that it ran in, if not that one. */
  path?: string;
  query?: string;
  edits?: StepEdit[];
  command?: string;
  output?: string;
  /** How a command ended that failed. */
  failure?: string;
  url?: string;
}

interface ShapeInput {
  tool: string;
  input: Record<string, unknown>;
  metadata: Record<string, unknown>;
  output: string;
  diffs: readonly DiffFile[];
  folder: string;
  done: boolean;
  failed: boolean;
}

export function stepShape({ tool, input, metadata, output, diffs, folder, done, failed }: ShapeInput): StepShape {
  const path = cleanText(input.path);
  const local = path === undefined ? undefined : folderRelative(path, folder);
  switch (tool) {
    case 'read':
      if (local === undefined) return {};
      // The same tool reads files and folders, and only the beginning of its output tells which.
      // Until there is output, the step counts as a file.
      return { shape: output.startsWith('Read directory ') ? 'list' : 'read', path: local };
    case 'grep':
    case 'glob': {
      const query = cleanText(input.pattern);
      return query === undefined ? {} : { shape: 'search', query, path: local };
    }
    case 'edit':
    case 'write':
    case 'patch': {
      const edits = diffs.map(({ file, additions, deletions, patch, status }): StepEdit => {
        const [created, deleted] = [status === 'added', status === 'deleted'];
        return { path: folderRelative(file, folder), additions, deletions, patch, created, deleted };
      });
      // A finished write without diffs still has its content in the input, so the change is built
      // from that: `a` and `b` on two lines become 2 additions and the patch lines `+a` and `+b`.
      if (edits.length === 0 && tool === 'write' && done && local !== undefined && typeof input.content === 'string') {
        edits.push({ created: false, ...createdFileDiff(local, input.content, output.startsWith('Created file')) });
      }
      return { shape: 'edit', path: local, edits: edits.length > 0 ? edits : undefined };
    }
    case 'shell':
    case 'bash': {
      const command = cleanText(input.command);
      if (command === undefined) return {};
      const failure = commandFailure(metadata);
      const place = commandFolder(cleanText(input.folder), folder);
      // A failed command keeps the shell shape, because the read shape carries neither its output
      // nor its failure.
      const shown = !failed && !failure ? readLikeCommandPath(command) : undefined;
      // A path in a command counts from where the command ran: `cat a.ts` run in `src` becomes
      // `src/a.ts`.
      if (shown !== undefined) return { shape: 'read', path: folderRelative(pathFrom(place, shown), folder), command };
      return { shape: 'shell', path: place, command, output: cleanOutput(output) || undefined, failure };
    }
    case 'webfetch': {
      const url = cleanText(input.url);
      return url === undefined ? {} : { shape: 'fetch', url };
    }
    case 'skill':
      return { shape: 'skill' };
    default:
      return {};
  }
}

/** Nothing for the project folder itself. */
function commandFolder(given: string | undefined, folder: string): string | undefined {
  // The added slash lets the folder match its own prefix: `/p` becomes `/p/`, and nothing remains
  // after cutting. Without it `/p` would come back whole and be shown as a place of its own.
  if (given === undefined || /^\.[\\/]?$/.test(given) || folderRelative(`${given}/`, folder) === '') return undefined;
  return folderRelative(given, folder) || undefined;
}

function pathFrom(place: string | undefined, path: string): string {
  // Paths that start with a slash, a backslash, `~` or a drive letter don't depend on the folder
  // and are left as they are.
  const isWhole = place === undefined || /^(?:[\\/~]|[a-z]:)/i.test(path);
  return isWhole ? path : `${place.replace(/[\\/]+$/, '')}/${path}`;
}

function commandFailure({ exit, stoppedAfter }: Record<string, unknown>): string | undefined {
  // A numeric `stoppedAfter` is told in preference to an exit code; exit 0 or no exit code means
  // no failure.
  if (typeof stoppedAfter === 'number') return `stopped after ${stoppedAfter} s`;
  return typeof exit === 'number' && exit !== 0 ? `exit ${exit}` : undefined;
}

function cleanText(value: unknown): string | undefined {
  // Text that is blank after cleaning turns into undefined, so callers have a single case to test
  // for.
  return typeof value === 'string' ? stripTerminalCodes(value).trim() || undefined : undefined;
}

/** Paths inside the folder read from there; letter case and the kind of slash don't count. */
export function folderRelative(path: string, folder: string): string {
  if (folder === '') return path;
  // Ending the prefix in one slash keeps `/p/app2/x` from counting as inside `/p/app`. A path
  // inside comes back with forward slashes, one outside exactly as given.
  const prefix = `${folder.replaceAll('\\', '/').replace(/\/$/, '')}/`;
  const plain = path.replaceAll('\\', '/');
  return plain.toLowerCase().startsWith(prefix.toLowerCase()) ? plain.slice(prefix.length) : path;
}
