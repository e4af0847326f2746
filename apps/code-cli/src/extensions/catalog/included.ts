import creator from './included/skill-creator/SKILL.md?raw';

/** Skills that every agent has without installing them. */
export const includedSkills = [{ id: 'skill-creator', files: [{ path: 'SKILL.md', content: creator }] }];
