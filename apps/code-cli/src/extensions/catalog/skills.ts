import type { FeaturedSkill } from '@varnok/desktop/shared/code-records';

/** Texts of this folder, by their path in it. */
export const skillTexts = new Map(
  Object.entries(import.meta.glob<string>('./skills/**/*', { query: '?raw', import: 'default', eager: true })).map(
    ([path, text]) => [path.replace('./skills/', ''), text],
  ),
);

/** How the skills of this folder are shown, in this order. */
export const skillMarks: Record<string, FeaturedSkill['appearance']> = {
  'code-review': { icon: 'git-pull-request', color: 'teal', category: 'Code' },
  'plan-feature': { icon: 'compass', color: 'blue', category: 'Planning' },
  'write-readme': { icon: 'file-text', color: 'amber', category: 'Writing' },
  'find-the-cause': { icon: 'bug', color: 'rose', category: 'Code' },
  'clean-table': { icon: 'table', color: 'green', category: 'Data' },
  'explain-project': { icon: 'map', color: 'violet', category: 'Planning' },
  'write-tests': { icon: 'flask-conical', color: 'green', category: 'Code' },
  'plain-writing': { icon: 'pen-line', color: 'slate', category: 'Writing' },
  'security-check': { icon: 'shield-check', color: 'slate', category: 'Code' },
  'release-notes': { icon: 'megaphone', color: 'amber', category: 'Writing' },
  'refactor-safely': { icon: 'shuffle', color: 'violet', category: 'Code' },
  'clear-commits': { icon: 'git-commit-horizontal', color: 'teal', category: 'Code' },
};
