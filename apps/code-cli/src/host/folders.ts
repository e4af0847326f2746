import { readFileSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { saveJson } from '@varnok/common/atomic-file';
import { errorCode } from '@varnok/common/error-code';
import { createSerialQueue } from '@varnok/common/serial-queue';
import type { ProjectState } from '@varnok/desktop/shared/code-records';
import * as v from 'valibot';
import { findRepository, isCommitted } from '../files/git';
import type { Session } from '../sessions/session';
import { draftEvent } from '../sessions/session-view';
import type { CodeHost } from './code-host';
import { permissionProfile } from './settings';

/** What the next new session of a folder starts with. */
const storedDraft = v.object({ mode: v.picklist(['build', 'plan']), permissions: v.optional(permissionProfile) });
type Draft = v.InferOutput<typeof storedDraft>;

/** Words that were written for such a session outlive a restart, so what was chosen for them does, too. */
function readDrafts(file: string): [string, Draft][] {
  try {
    return v.parse(v.array(v.tuple([v.string(), storedDraft])), JSON.parse(readFileSync(file, 'utf8')));
  } catch {
    return [];
  }
}

/** Folders as the workspace opens them. */
export interface Folders {
  open(directory: string, session?: string): Promise<ProjectState>;
  /** Shows a session as the folder's current one. */
  show(session: Session): void;
  /** Back to the folder's unsent draft. */
  showDraft(directory: string): void;
  changeDraft(directory: string, change: Partial<Draft>): void;
  /** Makes the session that a folder's draft turns into. */
  createSession(directory: string, title: string): Session;
  /** Whether another task uses the folder, and whether a worktree would help. */
  execution(directory: string, session?: string): Promise<{ blocked: boolean; worktree: boolean }>;
  isBusy(directory: string, except?: string): boolean;
  /** What a folder's draft was to start with, for a session that begins elsewhere. The next one here starts afresh. */
  takeDraft(directory: string): Draft;
  /** A worktree was made for a project; a session given moves there. */
  useWorktree(directory: string, project: string, session?: Session): void;
  /** The project that a worktree belongs to; any other folder stands for itself. */
  projectOf(directory: string): string;
  known(): { directory: string }[];
}

/** Equal for two names of one folder. */
export function folderKey(directory: string): string {
  const path = resolve(directory);
  return process.platform === 'win32' ? path.toLowerCase() : path;
}

export function createFolders(host: CodeHost): Folders {
  const draftsFile = join(host.paths.data, 'next-sessions.json');
  const drafts = new Map(readDrafts(draftsFile));
  const writes = createSerialQueue();
  const saveDrafts = () => void writes.run('', () => saveJson(draftsFile, [...drafts])).catch(() => {});
  const current = new Map<string, string>();
  const projects = new Map<string, string>();

  const draft = (directory: string) => drafts.get(folderKey(directory)) ?? { mode: 'build' as const };
  const permissions = (directory: string) => draft(directory).permissions ?? host.settings.current.permissions;
  const tellDraft = (directory: string) =>
    host.emit('view', draftEvent(directory, draft(directory).mode, permissions(directory)));
  const projectOfWorktree = (directory: string) =>
    projects.get(folderKey(directory)) ??
    host.sessions.summaries().find((row) => row.project && folderKey(row.directory) === folderKey(directory))?.project;

  const folders: Folders = {
    async open(directory, id) {
      const wanted = id ?? current.get(folderKey(directory));
      const row = wanted === undefined ? undefined : host.sessions.summary(wanted);
      const isHere = row && !row.archived && !row.parent && folderKey(row.directory) === folderKey(directory);
      // What was said in a folder can be read when that is gone, too.
      if (id === undefined || !isHere) await mustBeFolder(directory);
      const session = isHere ? await host.sessions.open(row.id) : undefined;
      if (session) folders.show(session);
      else tellDraft(directory);
      return {
        models: await host.models.list(),
        mode: session?.records.mode ?? draft(directory).mode,
        permissions: session?.records.permissions ?? permissions(directory),
        goal: true,
        current: session?.id ?? null,
      };
    },
    show(session) {
      current.set(folderKey(session.directory), session.id);
      host.views.send(session);
    },
    showDraft(directory) {
      current.delete(folderKey(directory));
      tellDraft(directory);
    },
    changeDraft(directory, change) {
      drafts.set(folderKey(directory), { ...draft(directory), ...change });
      saveDrafts();
      tellDraft(directory);
    },
    createSession(directory, title) {
      const project = projectOfWorktree(directory);
      const session = host.sessions.create({
        directory,
        title,
        ...(project ? { project } : {}),
        ...(host.workspaces.isInternal(directory) ? { standalone: true as const } : {}),
        mode: draft(directory).mode,
        permissions: permissions(directory),
        choice: { kind: 'auto', profile: 'balanced' },
      });
      // The next one starts afresh, and the user may be there already.
      const wasChosen = drafts.has(folderKey(directory));
      folders.takeDraft(directory);
      if (session.records.standalone) folders.takeDraft(host.workspaces.draft);
      folders.show(session);
      if (wasChosen) tellDraft(directory);
      return session;
    },
    async execution(directory, session) {
      if (!folders.isBusy(directory, session)) return { blocked: false, worktree: false };
      return {
        blocked: true,
        worktree: (await findRepository(directory)) !== undefined && (await isCommitted(directory)),
      };
    },
    isBusy: (directory, except) =>
      host.work
        .running()
        .some(
          ({ id, records }) =>
            !records.parent && id !== except && folderKey(records.directory) === folderKey(directory),
        ),
    takeDraft(directory) {
      const taken = draft(directory);
      if (drafts.delete(folderKey(directory))) saveDrafts();
      return taken;
    },
    useWorktree(directory, project, session) {
      projects.set(folderKey(directory), project);
      if (!session) return;
      const left = folderKey(session.directory);
      if (current.get(left) === session.id) current.delete(left);
      session.keep({ set: { directory, project } });
    },
    projectOf: (directory) => projectOfWorktree(directory) ?? directory,
    known() {
      const own = host.sessions.summaries().filter((row) => !row.parent && !row.standalone && !row.archived);
      const found = new Map(own.map((row) => [folderKey(row.project ?? row.directory), row.project ?? row.directory]));
      return [...found.values()].map((directory) => ({ directory }));
    },
  };
  return folders;
}

/** Fails with what to do when the folder can't be worked in. */
export async function mustBeFolder(directory: string): Promise<void> {
  try {
    await readdir(directory);
  } catch (error) {
    const code = errorCode(error);
    if (code === 'EACCES' || code === 'EPERM') {
      throw new Error(
        `Varnok has no permission to open ${directory}. Change the folder’s permissions or choose another one.`,
      );
    }
    if (code === 'ENOTDIR') throw new Error(`${directory} is not a folder. Choose a folder.`);
    throw new Error(`The folder ${directory} no longer exists. Choose another one.`);
  }
}
