/*
 * Lists, searches and installs skills from a catalog that is held in memory for each host, files
 * included. The catalog comes either from the texts built into the product or from a folder, and
 * toSkill brings both into one shape. Listing and searching give short cards; the details add a
 * revision of the files. Installing needs that revision back, so a client has to ask for the
 * details first.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { FeaturedSkill, SkillDetails } from '@varnok/desktop/shared/code-records';
import * as v from 'valibot';
import { perHost } from '../host/code-host';
import { directory, type MethodGroup, method } from '../host/method';
import { skillMarks, skillTexts } from './catalog/skills';
import { readHead, revisionOf, SKILL_FILE, type SkillFile } from './skill-files';
import { scope, skills } from './skills';

/*
 * Skills to install. They come with the product, so that this works offline.
 *
 * `VARNOK_SKILL_CATALOG` names a folder with another catalog: `catalog.json`, a list
 * like `{ "skill": "tides", "source": "harbour/skills", "verdict": "warn", "installs": 3 }`,
 * and a folder for each skill in it.
 */

interface CatalogSkill extends FeaturedSkill {
  verdict: SkillDetails['verdict'];
  description?: string;
  /**
   * The text of SKILL_FILE, empty when the skill has none.
   */
  document: string;
  files: SkillFile[];
}

const OWN_SOURCE = 'Varnok skills';

/**
 * One entry that doesn't fit, for example with an unknown verdict, fails the whole list. Further
 * keys are let through and end up in the skill by way of toSkill.
 */
const entries = v.array(
  v.looseObject({
    skill: v.string(),
    source: v.string(),
    verdict: v.picklist(['pass', 'warn', 'unaudited', 'block']),
    installs: v.optional(v.number()),
  }),
);

const catalog = perHost((): Promise<CatalogSkill[]> => {
  // An empty variable counts as unset and gives the built-in catalog.
  const folder = process.env.VARNOK_SKILL_CATALOG;
  return folder ? readCatalog(folder) : Promise.resolve(ownCatalog());
});

function ownCatalog(): CatalogSkill[] {
  return Object.entries(skillMarks).map(([skill, appearance]) => {
    const files = [...skillTexts].flatMap(([path, text]) =>
      path.startsWith(`${skill}/`)
        ? [{ path: path.slice(skill.length + 1), content: Buffer.from(text), runs: text.startsWith('#!') }]
        : [],
    );
    // Written and read by us, and part of this very build.
    return toSkill({ skill, source: OWN_SOURCE, verdict: 'pass', appearance }, files);
  });
}

async function readCatalog(folder: string): Promise<CatalogSkill[]> {
  const list = v.parse(entries, JSON.parse(await readFile(join(folder, 'catalog.json'), 'utf8')));
  return Promise.all(
    list.map(async (entry) => {
      // Each name is read as a file, so a skill's folder has to be flat: a folder inside it makes
      // the read fail, and with it the whole catalog.
      const names = await readdir(join(folder, entry.skill));
      const files = names.map(async (path) => ({ path, content: await readFile(join(folder, entry.skill, path)) }));
      return toSkill(entry, await Promise.all(files));
    }),
  );
}

function toSkill(
  entry: Pick<CatalogSkill, 'skill' | 'source' | 'verdict' | 'installs' | 'appearance'>,
  files: SkillFile[],
): CatalogSkill {
  const document = Buffer.from(files.find(({ path }) => path === SKILL_FILE)?.content ?? []).toString('utf8');
  const { name = entry.skill, description } = readHead(document);
  // The card has room for what it does; when to use it is for the agent.
  const summary = description?.split(/(?<=\.) /)[0];
  // What the document says of itself comes after the entry and replaces keys of the same name
  // there. The split keeps the full stop: “Shows tides. Use it for trips.” gives the summary
  // “Shows tides.”
  return { ...entry, name, description, summary, document, files };
}

/**
 * Leaves out the document, the files and the verdict, which a card doesn't carry. An install count
 * of 0 is still shown, as only undefined is dropped.
 */
const shown = ({ source, skill, name, summary, installs, appearance }: CatalogSkill): FeaturedSkill => ({
  source,
  skill,
  name,
  ...(summary ? { summary } : {}),
  ...(installs === undefined ? {} : { installs }),
  ...(appearance ? { appearance } : {}),
});

/** Skills that hold all the words, those with one in their name first. */
function search(all: readonly CatalogSkill[], query: string): CatalogSkill[] {
  // Filtering removes the empty texts that spaces at the ends leave behind. An empty query has no
  // words, so it matches each skill and gives the whole catalog.
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  const holds = (text: string) => words.every((word) => text.toLowerCase().includes(word));
  const inName = ({ name, skill }: CatalogSkill) => holds(`${name} ${skill}`);
  // The words may be spread over the fields: “tide harbour” finds a skill named Tides from
  // harbour/skills, though it comes after those with both words in their name.
  const found = all.filter((each) =>
    holds(`${each.name} ${each.skill} ${each.description ?? ''} ${each.appearance?.category ?? ''} ${each.source}`),
  );
  // Both halves keep the order of the catalog.
  return [...found.filter(inName), ...found.filter((each) => !inName(each))];
}

const wanted = v.object({ directory, source: v.string(), skill: v.string() });

async function find(all: Promise<CatalogSkill[]>, { source, skill }: v.InferOutput<typeof wanted>) {
  // The skill's name alone is not enough, since two sources may offer one of the same name.
  const found = (await all).find((each) => each.skill === skill && each.source === source);
  if (!found) throw new Error('This skill is no longer in the catalog. Choose another one.');
  return found;
}

export const catalogMethods = {
  'skills.featured': method(v.object({ directory }), async (_, host) => (await catalog(host)).map(shown)),
  'skills.search': method(v.object({ directory, query: v.string() }), async ({ query }, host) =>
    search(await catalog(host), query).map(shown),
  ),
  'skills.details': method(wanted, async (params, host): Promise<SkillDetails> => {
    const { source, skill, description, document, files, verdict } = await find(catalog(host), params);
    // Stands for the files as they are now; skills.install compares it with what it finds then.
    const commit = revisionOf(files);
    return { source, skill, commit, description, document, files: files.map(({ path }) => path), verdict };
  }),
  'skills.install': method(
    v.object({ ...wanted.entries, commit: v.string(), scope, confirmed: v.boolean() }),
    async (params, host) => {
      const { source, skill, files, verdict } = await find(catalog(host), params);
      // Comes before the question of confirmation, so confirming can't get a blocked skill
      // installed. The verdicts warn and unaudited pass once they are confirmed.
      if (verdict === 'block') {
        throw new Error('Most security reviews flagged this skill, so it can’t be installed.');
      }
      if (verdict !== 'pass' && !params.confirmed) throw new Error('Check the skill’s instructions, then confirm.');
      if (revisionOf(files) !== params.commit) {
        throw new Error('This skill has changed since you opened it. Open it again and look at what is new.');
      }
      // Passes on the very files whose revision was just compared, without reading them again, so
      // what is installed is what the user was shown.
      await skills(host).add(params.directory, params.scope, skill, files, source);
    },
  ),
} satisfies MethodGroup;
