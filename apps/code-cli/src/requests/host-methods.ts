import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { CODE_VERSION } from '@varnok/common/code-versions';
import { MAX_FILE_MATCHES } from '@varnok/desktop/shared/code-requests';
import * as v from 'valibot';
import { namedFile, projectFiles, rankFiles } from '../files/project-files';
import { type CodeHost, perHost } from '../host/code-host';
import { mustBeFolder } from '../host/folders';
import { directory, list, type MethodGroup, method, none, optional } from '../host/method';
import { settingsChange } from '../host/settings';
import { userSaves } from '../sessions/command-changes';
import { firstAnswer } from '../tools/tool';

/** While someone types, each letter asks again. */
const LIST_AGE_MS = 3000;

const fileLists = perHost(() => new Map<string, { at: number; files: Promise<string[]> }>());

function listedFiles(host: CodeHost, directory: string, fresh = false): Promise<string[]> {
  const lists = fileLists(host);
  const known = lists.get(directory);
  if (!fresh && known && Date.now() - known.at < LIST_AGE_MS) return known.files;
  lists.clear();
  const files = projectFiles(directory);
  lists.set(directory, { at: Date.now(), files });
  return files;
}

const search = v.object({ directory, query: v.string(), fresh: optional(v.boolean()) });

/** The host itself, its settings, folders and the list of conversations. */
export const hostMethods = {
  'host.info': method(none, () => ({ version: CODE_VERSION })),
  'settings.read': method(none, (_, { settings }) => settings.read()),
  'settings.write': method(settingsChange, (change, { settings }) => settings.write(change)),
  'permissions.saved': method(none, (_, { rules }) => rules.list()),
  'permissions.forget': method(v.object({ id: v.string() }), ({ id }, { rules }) => rules.forget(id)),
  'models.catalog': method(none, (_, { models }) => models.list()),

  'projects.known': method(none, (_, { folders }) => folders.known()),
  'project.open': method(
    v.object({ directory, session: optional(v.string()) }),
    ({ directory, session }, { folders }) => folders.open(directory, session),
  ),
  'project.execution': method(
    v.object({ directory, session: optional(v.string()) }),
    ({ directory, session }, { folders }) => folders.execution(directory, session),
  ),
  'files.find': method(search, async ({ directory, query, fresh }, host) => {
    await mustBeFolder(directory);
    const ranked = rankFiles(await listedFiles(host, directory, fresh), query, MAX_FILE_MATCHES);
    const named = await namedFile(directory, query);
    const found = named === undefined || ranked.includes(named) ? ranked : [named, ...ranked];
    return found.map((path) => ({ path, uri: pathToFileURL(join(directory, path)).href }));
  }),
  'files.saving': method(v.object({ path: v.string(), text: v.string() }), ({ path, text }, { paths }) =>
    userSaves(paths.cache, path, text),
  ),

  'conversations.list': method(none, (_, { conversations }) => conversations.list()),
  'conversations.views': method(none, (_, { conversations, waitingSends, work, views }) => {
    // A page that was loaded anew knows of none, and one that waits for the user changes no more.
    for (const session of work.running()) views.changed(session, []);
    return { queued: waitingSends.list(), unread: conversations.unread() };
  }),
  'conversations.visible': method(v.object({ session: optional(v.string()) }), ({ session }, { conversations }) =>
    conversations.visible(session ?? null),
  ),
  'conversations.draft': method(none, (_, { workspaces }) => workspaces.prepareDraft()),
  'conversations.create': method(none, (_, { workspaces }) => workspaces.create()),
  'conversations.checkDraftApp': method(v.object({ apps: list(v.string()) }), async ({ apps }, host) => {
    const scope = { host, directory: host.workspaces.draft };
    const appIssue =
      apps.length > 0 ? await firstAnswer(host, (provider) => provider.appIssue?.(scope, apps)) : undefined;
    return appIssue ? { appIssue } : null;
  }),
} satisfies MethodGroup;
