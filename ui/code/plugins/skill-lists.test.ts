/*
 * Checks the pure list helpers: which skills count as the user's own, what the catalogue still
 * offers, how search treats paths and which ID an import gets. Two small builders supply records
 * whose sources differ only in case.
 */
import type { FeaturedSkill, SkillRecord } from '@varnok/desktop/shared/code-records';
import { expect, it } from 'vitest';
import {
  findInstalledSkill,
  importedSkillId,
  searchSkillFolders,
  skillCategories,
  skillsOfKind,
  skillsToBrowse,
} from './skill-lists';

const skill = (id: string, more: Partial<SkillRecord> = {}): SkillRecord => ({
  id,
  name: id,
  path: `/skills/${id}`,
  source: 'Acme/skills',
  scope: 'personal',
  managed: true,
  disabled: false,
  available: true,
  ...more,
});
const entry = (id: string, category?: string, source = 'acme/skills'): FeaturedSkill => ({
  source,
  skill: id,
  name: id,
  ...(category && { appearance: { icon: 'bug', color: 'teal', category } }),
});

// The ID alone isn't enough: the third skill has the same one but another source, and so it counts
// as detected.
it('counts the included skill creator as the user’s own', () => {
  const creator = skill('skill-creator', { scope: 'other', source: 'Included with Varnok' });
  const all = [skill('a'), creator, skill('skill-creator', { scope: 'other' })];
  expect(skillsOfKind(all, 'mine')).toEqual([all[0], creator]);
  expect(skillsOfKind(all, 'detected')).toEqual([all[2]]);
});

// A detected "tests" takes the name away from browsing, yet it isn't an installed copy. With
// "review" taken as well, the category "Code" has nothing left.
it('offers what is not there yet, and knows its own copy by name and source', () => {
  const installed = [skill('Review'), skill('tests', { scope: 'other' })];
  const featured = [entry('review', 'Code'), entry('tests', 'Code'), entry('charts', 'Data'), entry('plain')];
  expect(skillsToBrowse(featured, installed, 'All').map((each) => each.skill)).toEqual(['charts', 'plain']);
  expect(skillsToBrowse(featured, installed, 'Code')).toEqual([]);
  expect(skillCategories(featured)).toEqual(['All', 'Code', 'Data']);
  expect(findInstalledSkill(entry('review'), installed)).toBe(installed[0]);
  expect(findInstalledSkill(entry('review', 'Code', 'other/skills'), installed)).toBeUndefined();
  expect(findInstalledSkill(entry('tests'), installed)).toBeUndefined();
});

// Query and path both become lower case with forward slashes, so "ines/skills" is found inside
// "c:/users/ines/skills/one".
it('finds folders however they are divided', () => {
  const one = skill('one', { path: 'C:\\Users\\Ines\\skills\\one' });
  expect(searchSkillFolders([one, skill('two')], ' ines/SKILLS ')).toEqual([one]);
});

// The last case has nothing usable: "___" turns into one hyphen, which is then trimmed away.
it.each([
  ['C:\\Work\\My Tool\\SKILL.md', 'my-tool'],
  ['/home/ines/Data_Kit.ZIP', 'data-kit'],
  ['/home/ines/kit/', 'kit'],
  ['/home/ines/___', ''],
])('keeps %s under the name "%s"', (path, id) => {
  expect(importedSkillId(path)).toBe(id);
});
