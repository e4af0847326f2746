import type { FeaturedSkill, SkillAppearance, SkillRecord } from '@varnok/desktop/shared/code-records';
import { folderName } from '@varnok/shell/bridge';

/** The user's own skills, or those that other tools keep on this computer. */
export type LibraryKind = 'mine' | 'detected';

/** Comes with Varnok and counts as the user's own, so that it is found. */
const isOwn = ({ id, source, scope }: SkillRecord) =>
  scope !== 'other' || (id === 'skill-creator' && source === INCLUDED);

export const INCLUDED = 'Included with Varnok';
export const ALL = 'All';

export function skillsOfKind(skills: readonly SkillRecord[], kind: LibraryKind): SkillRecord[] {
  return skills.filter((skill) => isOwn(skill) === (kind === 'mine'));
}

export function searchSkills(skills: readonly SkillRecord[], query: string): SkillRecord[] {
  const wanted = query.trim().toLowerCase();
  return skills.filter(({ name, description = '' }) => `${name} ${description}`.toLowerCase().includes(wanted));
}

/** By name or folder, however its parts are divided. */
export function searchSkillFolders(skills: readonly SkillRecord[], query: string): SkillRecord[] {
  const wanted = normalizeSkillPath(query);
  return skills.filter(({ name, path }) => [name, path].some((text) => normalizeSkillPath(text).includes(wanted)));
}

const normalizeSkillPath = (text: string) => text.trim().toLowerCase().replaceAll('\\', '/');

/** The copy of a catalogue's skill that is installed already. */
export function findInstalledSkill(
  { skill, source }: FeaturedSkill,
  installed: readonly SkillRecord[],
): SkillRecord | undefined {
  return installed.find(
    (each) =>
      each.scope !== 'other' && each.id.toLowerCase() === skill && each.source.toLowerCase() === source.toLowerCase(),
  );
}

export function appearanceOf(
  { id, source }: SkillRecord,
  featured: readonly FeaturedSkill[],
): SkillAppearance | undefined {
  return featured.find((entry) => entry.skill === id && entry.source === source)?.appearance;
}

export function skillCategories(featured: readonly FeaturedSkill[]): string[] {
  return [ALL, ...new Set(featured.flatMap(({ appearance }) => appearance?.category ?? []))];
}

/** What there is to install: nothing whose name is taken on this computer. */
export function skillsToBrowse(
  featured: readonly FeaturedSkill[],
  installed: readonly SkillRecord[],
  category: string,
): FeaturedSkill[] {
  const taken = new Set(installed.map(({ id }) => id.toLowerCase()));
  return featured.filter(
    ({ skill, appearance }) => !taken.has(skill) && (category === ALL || appearance?.category === category),
  );
}

/** The name under which a picked folder or archive is kept. */
export function importedSkillId(path: string): string {
  return folderName(path.replace(/[\\/]SKILL\.md$/i, '').replace(/\.zip$/i, ''))
    .toLowerCase()
    .replace(/[^a-z0-9-]+/g, '-')
    .replace(/^-+|-+$/g, '');
}
