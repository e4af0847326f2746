/*
 * Offers skills to the agent in two steps: the instructions list ids with short descriptions, and
 * the tool then loads the full text of one chosen by id. Both draw on the same filtered list, so a
 * skill that is switched off is neither listed nor loadable. The provider also names the folders
 * the agent may read and loads a skill's text directly for callers that already know its id and
 * path.
 */
import { readdir } from 'node:fs/promises';
import type { SkillRecord } from '@varnok/desktop/shared/code-records';
import { type Tool, ToolError, type ToolProvider, type ToolScope } from '../tools/tool';
import { readSkillText, SKILL_FILE } from './skill-files';
import { skills } from './skills';

/** The list stands in every request to the model, so it has to stay short. */
const MAX_LISTED = 80;
const MAX_DESCRIPTION = 240;
const MAX_FILES = 40;

const usable = async ({ host, session }: ToolScope) =>
  (await skills(host).list(session.directory)).filter((skill) => skill.available);

/** The instructions, and where the files lie that they speak of. */
async function load(skill: SkillRecord): Promise<string> {
  const text = await readSkillText(skill.path);
  // The listing is recursive, so names may be folders or paths such as "scripts/run.sh". Only the
  // top SKILL.md is left out, since its text follows anyway.
  const names = (await readdir(skill.path, { recursive: true })).filter((name) => name !== SKILL_FILE);
  const others = names.length > 0 ? `\nBeside it: ${names.slice(0, MAX_FILES).join(', ')}` : '';
  return `(This skill lies in ${skill.path}${others})\n\n${text}`;
}

const skillTool: Tool = {
  name: 'skill',
  description: 'Load a skill: instructions for a kind of task. Do so before you begin a task that one of them fits.',
  parameters: { type: 'object', required: ['id'], properties: { id: { type: 'string' } } },
  together: true,
  async run({ id }, call) {
    const found = (await usable(call)).find((skill) => skill.id === id);
    if (!found) throw new ToolError(`There is no skill “${String(id)}”. The instructions list those there are.`);
    return { content: await load(found), metadata: { name: found.name } };
  },
};

export const skillProvider: ToolProvider = {
  tools: () => [skillTool],
  async instructions(scope) {
    const found = (await usable(scope)).slice(0, MAX_LISTED);
    // A skill without a description shows its name instead.
    const lines = found.map(({ id, name, description = name }) => `- ${id}: ${description.slice(0, MAX_DESCRIPTION)}`);
    return (
      `Skills you can load with the tool “skill”:\n${lines.join('\n')}\n` +
      `The user’s own skills lie in ${scope.host.paths.skills}, a project’s in its folder .agents/skills.`
    );
  },
  readable: ({ host, session }) => skills(host).folders(session.directory),
  async skillText(scope, { id, path }) {
    const found = await usable(scope);
    // The same id can occur in several places, so the exact path wins. Otherwise the first with
    // that id is taken, and undefined comes back when there is none.
    const skill = found.find((each) => each.id === id && each.path === path) ?? found.find((each) => each.id === id);
    return skill && load(skill);
  },
};
