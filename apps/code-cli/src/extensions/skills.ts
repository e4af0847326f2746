/*
 * Finds skills in several places, merges them into one list of records, and lets the user's own
 * and the project's be read, edited, added and switched off. Each listing scans the folders anew,
 * reads names and descriptions through a cache, joins in the stored state from skills.json, and
 * drops folders that turn out to be the same on disk. It also remembers the folders of the
 * available skills, which can then be asked for without waiting. The methods at the end check
 * parameters and pass them on to the skills of the host.
 */
import { mkdir, readdir, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { writeFileAtomically } from '@varnok/common/atomic-file';
import { isInside } from '@varnok/common/is-inside';
import { createSerialQueue } from '@varnok/common/serial-queue';
import type { SkillRecord } from '@varnok/desktop/shared/code-records';
import * as v from 'valibot';
import { type CodeHost, perHost } from '../host/code-host';
import { folderKey } from '../host/folders';
import { directory, type MethodGroup, method } from '../host/method';
import { includedSkills } from './catalog/included';
import { readHead, readPicked, readSkillText, SKILL_FILE, type SkillFile, writeSkill } from './skill-files';
import { storedValue } from './stored-value';

/*
 * The skills an agent can use: the user's own, the project's, those that come with
 * the product, and those that other tools keep in the same form.
 */

const INCLUDED = 'Included with Varnok';
type OwnScope = 'personal' | 'project';

export interface Skills {
  list(directory: string): Promise<SkillRecord[]>;
  read(directory: string, scope: OwnScope, id: string): Promise<string>;
  /** A skill that is not managed here, as the list named it. */
  readDetected(directory: string, id: string, path: string): Promise<string>;
  /** Refuses when the text is no longer `previous`. */
  edit(directory: string, scope: OwnScope, id: string, previous: string, next: string): Promise<void>;
  add(directory: string, scope: OwnScope, id: string, files: readonly SkillFile[], source: string): Promise<void>;
  setDisabled(directory: string, scope: OwnScope, id: string, disabled: boolean): Promise<void>;
  /** Folders of the skills that were last listed for the directory. */
  folders(directory: string): string[];
}

const stateFile = v.object({
  disabled: v.array(v.string()),
  /** Where installed and imported skills came from. */
  sources: v.record(v.string(), v.string()),
});

/**
 * One to 64 characters, starting with a letter or digit: "code-review" passes, while "Code", "-x"
 * and "../x" don't. The id becomes a folder name in add, so nothing that could act as a path may
 * get through.
 */
const skillId = v.pipe(v.string(), v.regex(/^[a-z0-9][a-z0-9-]{0,63}$/));

export const skills = perHost((host: CodeHost): Skills => {
  const { paths } = host;
  const state = storedValue(join(paths.config, 'skills.json'), stateFile, { disabled: [], sources: {} });
  const queue = createSerialQueue();
  // Filled by list alone. Until a directory has been listed, folders answers with an empty array
  // for it.
  const lastFolders = new Map<string, string[]>();
  // Keyed by the skill's path. An entry counts only while the stamp of modification time and size
  // still matches its SKILL.md.
  const heads = new Map<string, { stamp: string; record: Pick<SkillRecord, 'name' | 'description'> }>();
  let included: Promise<string> | undefined;

  /** Stands for a skill in a project and all its worktrees. */
  const keyOf = (folder: string, scope: OwnScope, id: string) =>
    `${scope === 'personal' ? scope : folderKey(host.folders.projectOf(folder))}/${id}`;

  /** Folders of the project's own skills; a worktree also has those that aren't committed yet. */
  const projectRoots = (folder: string) =>
    host.workspaces.isInternal(folder)
      ? []
      : [...new Set([folder, host.folders.projectOf(folder)])].map((each) => join(each, '.agents/skills'));
  // For a worktree the first root is the worktree itself, so a new project skill lands there and
  // not in the main folder. An internal workspace has no roots, which is why it can only take
  // personal skills.
  const placeFor = (folder: string, scope: OwnScope) => {
    const root = scope === 'personal' ? paths.skills : projectRoots(folder)[0];
    if (!root) throw new Error('This conversation has no project. Keep the skill for yourself instead.');
    return root;
  };

  // Throws when SKILL.md is missing or can't be read, and scan relies on that to leave out folders
  // that aren't skills. A missing name, or one that merely repeats the id, is replaced by a
  // readable form: "code-review" becomes "Code review".
  const headOf = async (folder: string, id: string) => {
    const { mtimeMs, size } = await stat(join(folder, SKILL_FILE));
    const stamp = `${mtimeMs} ${size}`;
    const known = heads.get(folder);
    if (known?.stamp === stamp) return known.record;
    const { name, description } = readHead(await readSkillText(folder));
    const record = { name: name && name !== id ? name : words(id), ...(description ? { description } : {}) };
    heads.set(folder, { stamp, record });
    return record;
  };
  /** All skills right below a folder. Those that can't be read are left out. */
  const scan = async (root: string, within?: string) => {
    // A root that doesn't exist is normal and counts as empty.
    const names = await readdir(root).catch(() => []);
    const found = await Promise.all(
      names
        .filter((id) => !id.startsWith('.'))
        .map(async (id) => {
          try {
            const path = join(root, id);
            // The resolved path serves twice: here for the check against `within`, and later in
            // list to recognise one folder reached by two ways.
            const real = await realpath(path);
            // What a project brings along may not lead the agent out of it.
            if (within && !isInside(await realpath(within), real)) return [];
            return [{ id, path, real, ...(await headOf(path, id)) }];
          } catch {
            return [];
          }
        }),
    );
    return found.flat().sort((a, b) => a.name.localeCompare(b.name, 'en'));
  };
  // Project roots end in .agents/skills, so two steps up is the project folder, and a skill that
  // links out of it is left out. Personal skills have no such bound.
  const scanOwn = async (folder: string, scope: OwnScope) => {
    const roots = scope === 'personal' ? [paths.skills] : projectRoots(folder);
    const lists = await Promise.all(
      roots.map((root) => scan(root, scope === 'project' ? join(root, '../..') : undefined)),
    );
    // A later entry replaces an earlier one with the same id, so the reversed order lets the first
    // root win. With "tides" in both a worktree and its main project, the worktree's copy stays.
    const byId = new Map(lists.toReversed().flatMap((list) => list.map((skill) => [skill.id, skill])));
    return [...byId.values()];
  };
  /** Any hidden folder of a tool with skills in it: in the user's home, and in the project. */
  const scanOthers = async (folder: string) => {
    const places = [homedir(), ...(host.workspaces.isInternal(folder) ? [] : [folder])];
    const lists = await Promise.all(
      places.map(async (place) => {
        // Takes names with one leading dot followed by letters, digits, underscores or hyphens:
        // ".tool" passes, ".tool.bak" doesn't.
        const names = (await readdir(place).catch(() => [])).filter((name) => /^\.[\w-]+$/.test(name));
        // These hold the skills managed here, which scanOwn or the user's own folder already
        // cover. Scanning them again would list them as another tool's.
        const own = place === folder ? '.agents' : '.varnok';
        const roots = names.filter((name) => name !== own);
        return Promise.all(
          roots.map(async (name) => {
            const within = place === folder ? folder : undefined;
            const source = place === folder ? `${name}/skills` : `~/${name}/skills`;
            return (await scan(join(place, name, 'skills'), within)).map((skill) => ({ ...skill, source }));
          }),
        );
      }),
    );
    return lists.flat(2);
  };
  // Writes the included skills into the cache once and shares that promise, so listings at the
  // same time don't write them twice.
  const includedRoot = () => {
    included ??= (async () => {
      const root = join(paths.cache, 'included-skills');
      for (const { id, files } of includedSkills) {
        await mkdir(join(root, id), { recursive: true });
        for (const { path, content } of files) await writeFileAtomically(join(root, id, path), content);
      }
      return root;
    })();
    // Forgets a failed attempt so that the next call tries again. Callers waiting on this one
    // still see the error, since they hold the original promise.
    included.catch(() => {
      included = undefined;
    });
    return included;
  };

  // Looks the id up among scanned folders and never joins it into a path, so an id like "../x"
  // simply isn't found.
  const find = async (folder: string, scope: OwnScope, id: string) => {
    const found = (await scanOwn(folder, scope)).find((skill) => skill.id === id);
    if (!found) throw new Error('This skill is no longer there.');
    return found.path;
  };

  const list: Skills['list'] = async (folder) => {
    const [{ disabled, sources }, personal, project, ours, others] = await Promise.all([
      state.read(),
      scanOwn(folder, 'personal'),
      scanOwn(folder, 'project'),
      includedRoot().then((root) => scan(root)),
      scanOthers(folder),
    ]);
    const own = (scope: OwnScope, found: typeof personal) =>
      found.map(({ real, ...skill }) => {
        // In a project the key is the same for all worktrees, so switching a skill off in one
        // switches it off in the others.
        const key = keyOf(folder, scope, skill.id);
        const off = disabled.includes(key);
        const source = sources[key] ?? (scope === 'personal' ? 'Your skills folder' : 'This project');
        return { real, record: { ...skill, source, scope, managed: true, disabled: off, available: !off } };
      });
    const detected = [...ours.map((skill) => ({ ...skill, source: INCLUDED })), ...others].map(
      ({ real, ...skill }) => ({
        real,
        record: { ...skill, scope: 'other' as const, managed: false, disabled: false, available: true },
      }),
    );
    // The order decides which record survives below: personal, project, included, then other
    // tools. If another tool's folder links to a personal skill, the managed record stays. When
    // that one is disabled, the link doesn't bring the skill back as available.
    const all = [...own('personal', personal), ...own('project', project), ...detected];
    // Tools often share one folder through links.
    const seen = new Set<string>();
    const records = all.flatMap(({ real, record }) => {
      if (seen.has(real)) return [];
      seen.add(real);
      return [record];
    });
    // Disabled skills are left out, so folders stops naming a skill's path once the list has been
    // read again after switching it off.
    lastFolders.set(
      folderKey(folder),
      records.filter((skill) => skill.available).map((skill) => skill.path),
    );
    return records;
  };

  return {
    list,
    folders: (folder) => lastFolders.get(folderKey(folder)) ?? [],
    read: async (folder, scope, id) => readSkillText(await find(folder, scope, id)),
    // The path is only compared with a fresh listing, so a caller can't have text read from a
    // folder that no scan found.
    async readDetected(folder, id, path) {
      const found = (await list(folder)).find((skill) => skill.id === id && skill.path === path);
      if (!found) throw new Error('This skill is no longer there.');
      return readSkillText(found.path);
    },
    async edit(folder, scope, id, previous, next) {
      const path = await find(folder, scope, id);
      // Comparing and writing are one queued step per skill. If the comparison stood outside, two
      // edits from the same old text could both pass it, and the second would overwrite the first.
      await queue.run(path, async () => {
        if ((await readSkillText(path)) !== previous) {
          throw new Error('This skill was changed elsewhere since you opened it. Copy your text, then open it again.');
        }
        // Resolves a linked SKILL.md to the file behind it, so that the text goes there and the
        // link stays. The read above has already refused links that leave the skill's folder.
        await writeFileAtomically(await realpath(join(path, SKILL_FILE)), next, { usersFile: true });
      });
    },
    async add(folder, scope, id, files, source) {
      if (!v.is(skillId, id)) {
        throw new Error('A skill’s folder is named with letters, digits and hyphens. Rename it, then import it again.');
      }
      // Files come first: if the skill exists already, this throws and the stored state stays as
      // it was.
      await writeSkill(placeFor(folder, scope), id, files);
      const key = keyOf(folder, scope, id);
      // Somebody may have removed a disabled skill's folder by hand, leaving its key behind.
      // Dropping the key lets a new skill of the same id start switched on.
      await state.change(({ disabled, sources }) => ({
        disabled: disabled.filter((each) => each !== key),
        sources: { ...sources, [key]: source },
      }));
    },
    async setDisabled(folder, scope, id, off) {
      // Only a skill that can be found may be switched, so no keys gather for ids that don't
      // exist.
      await find(folder, scope, id);
      const key = keyOf(folder, scope, id);
      // Removing the key before adding it keeps it in the list once, however often the same state
      // is set.
      await state.change(({ disabled, sources }) => ({
        sources,
        disabled: [...disabled.filter((each) => each !== key), ...(off ? [key] : [])],
      }));
    },
  };
});

/** "code-review" as people write it. */
const words = (id: string) => id.charAt(0).toUpperCase() + id.slice(1).replace(/[-_]+/g, ' ');

export const scope = v.picklist(['personal', 'project']);
const own = v.object({ directory, id: v.string(), scope });

/**
 * Toggle receives the state the caller sees and sets its opposite: `disabled: true` switches the
 * skill on. Import reads the picked files before add checks the id, so a problem with the source
 * is reported first.
 */
export const skillMethods = {
  'skills.list': method(v.object({ directory }), (params, host) => skills(host).list(params.directory)),
  'skills.read': method(own, (params, host) => skills(host).read(params.directory, params.scope, params.id)),
  'skills.readDetected': method(v.object({ directory, id: v.string(), path: v.string() }), (params, host) =>
    skills(host).readDetected(params.directory, params.id, params.path),
  ),
  'skills.edit': method(v.object({ ...own.entries, previous: v.string(), next: v.string() }), (params, host) =>
    skills(host).edit(params.directory, params.scope, params.id, params.previous, params.next),
  ),
  'skills.import': method(v.object({ ...own.entries, source: v.string() }), async (params, host) =>
    skills(host).add(params.directory, params.scope, params.id, await readPicked(params.source), 'Imported'),
  ),
  // Told as it is, so that two quick clicks don't cancel each other.
  'skills.toggle': method(v.object({ ...own.entries, disabled: v.boolean() }), (params, host) =>
    skills(host).setDisabled(params.directory, params.scope, params.id, !params.disabled),
  ),
} satisfies MethodGroup;
