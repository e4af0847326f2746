import { mkdir, mkdtemp, readFile, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { FeaturedSkill, SkillDetails, SkillRecord } from '@varnok/desktop/shared/code-records';
import type { ToolPart } from '@varnok/desktop/shared/session-records';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type CodeHostProcess, type HostOptions, removeCodeHost, startCodeHost } from './support/code-host';

let base: string;
let folder: string;
let home: string;
const hosts: CodeHostProcess[] = [];
beforeEach(async () => {
  base = await realpath(await mkdtemp(join(tmpdir(), 'varnok-skills-')));
  [folder, home] = [join(base, 'project'), join(base, 'home')];
  await mkdir(folder);
  await mkdir(home);
});
afterEach(async () => {
  for (const host of hosts.splice(0)) await removeCodeHost(host);
  await rm(base, { recursive: true, force: true });
});

async function start(options: HostOptions = {}): Promise<CodeHostProcess> {
  const host = await startCodeHost({ ...options, env: { HOME: home, ...options.env } });
  hosts.push(host);
  return host;
}
async function skill(place: string, text = '---\nname: Tides\ndescription: High and low.\n---\nLook at the sea.') {
  await mkdir(place, { recursive: true });
  await writeFile(join(place, 'SKILL.md'), text);
}
const list = async (host: CodeHostProcess) => {
  const all = await host.call<SkillRecord[]>('skills.list', { directory: folder });
  return new Map(all.map((each) => [each.id, each]));
};

test('skills of the user, the project, the product and other tools', async () => {
  const host = await start();
  await skill(join(host.home, 'skills/tides'));
  await skill(join(folder, '.agents/skills/house-style'), 'Short sentences.');
  await skill(join(home, '.sailor/skills/knots'));
  await mkdir(join(home, '.anchor/skills'), { recursive: true });
  await symlink(join(home, '.sailor/skills/knots'), join(home, '.anchor/skills/knots'));
  await skill(join(base, 'secret'));
  await symlink(join(base, 'secret'), join(folder, '.agents/skills/leak'));
  const found = await list(host);
  expect([...found.keys()].sort()).toEqual(['house-style', 'knots', 'skill-creator', 'tides']);
  const own = { managed: true, disabled: false, available: true };
  expect(found.get('tides')).toMatchObject({ ...own, name: 'Tides', description: 'High and low.', scope: 'personal' });
  expect(found.get('house-style')).toMatchObject({ ...own, name: 'House style', scope: 'project' });
  expect(found.get('knots')).toMatchObject({
    scope: 'other',
    managed: false,
    source: expect.stringContaining('/skills'),
  });
  expect(found.get('skill-creator')).toMatchObject({
    source: 'Included with Varnok',
    available: true,
    disabled: false,
  });

  const tides = { directory: folder, id: 'tides', scope: 'personal' };
  const text = await host.call<string>('skills.read', { ...tides, disabled: false });
  await host.call('skills.edit', { ...tides, disabled: false, previous: text, next: 'Ask the harbour.' });
  await expect(host.call('skills.edit', { ...tides, previous: text, next: 'Lost' })).rejects.toThrow(
    'changed elsewhere',
  );
  expect(await readFile(join(host.home, 'skills/tides/SKILL.md'), 'utf8')).toBe('Ask the harbour.');
  const detected = { directory: folder, id: 'knots', path: found.get('knots')?.path };
  expect(await host.call('skills.readDetected', detected)).toContain('Look at the sea.');
  const elsewhere = { ...detected, id: 'secret', path: join(base, 'secret') };
  await expect(host.call('skills.readDetected', elsewhere)).rejects.toThrow('no longer there');

  await host.call('skills.toggle', { ...tides, disabled: false });
  expect((await list(host)).get('tides')).toMatchObject({ disabled: true, available: false });
  await host.call('skills.toggle', { ...tides, disabled: true });
  expect((await list(host)).get('tides')).toMatchObject({ disabled: false });

  await host.call('skills.import', {
    directory: folder,
    id: 'from-outside',
    source: join(base, 'secret'),
    scope: 'project',
  });
  expect((await list(host)).get('from-outside')).toMatchObject({ scope: 'project', source: 'Imported' });
  const unnamed = { directory: folder, id: '', source: join(base, 'secret'), scope: 'personal' };
  await expect(host.call('skills.import', unnamed)).rejects.toThrow('Rename it');
});

test('the agent loads a skill and reads beside it; a message can name one', async () => {
  const place = join(home, '.sailor/skills/knots');
  await skill(place, 'See bowline.txt.');
  await writeFile(join(place, 'bowline.txt'), 'Up through the rabbit hole.');
  const steps = [
    {
      pace: 0,
      calls: [
        { tool: 'skill', input: { id: 'knots' } },
        { tool: 'read', input: { path: join(place, 'bowline.txt') } },
        { tool: 'skill', input: { id: 'unknown' } },
      ],
    },
    {},
  ];
  const host = await start({ script: { turns: [{ steps }] } });
  const session = await host.send(folder, '$knots Tie it', { skills: [{ id: 'knots', name: 'Knots', path: place }] });
  const { view } = await host.rest(session);
  const calls = view.messages.flatMap((message) =>
    message.type === 'assistant' ? message.content.filter((part): part is ToolPart => part.type === 'tool') : [],
  );
  expect(calls.map(({ state }) => state.status)).toEqual(['completed', 'completed', 'error']);
  expect(calls[0]?.state).toMatchObject({
    metadata: { name: 'Knots' },
    content: expect.stringContaining('bowline.txt'),
  });
});

test('the catalog that comes along is complete and can be installed offline', async () => {
  const host = await start();
  const featured = await host.call<FeaturedSkill[]>('skills.featured', { directory: folder });
  expect(featured.length).toBeGreaterThanOrEqual(8);
  for (const { skill: id, source, name, summary, appearance } of featured) {
    expect([id, name.length > 3, summary?.endsWith('.'), appearance?.category.length]).toEqual([
      id,
      true,
      true,
      expect.any(Number),
    ]);
    const details = await host.call<SkillDetails>('skills.details', { directory: folder, source, skill: id });
    expect(details).toMatchObject({ verdict: 'pass', document: expect.stringContaining('description: ') });
    await host.call('skills.install', { ...details, directory: folder, scope: 'project', confirmed: false });
  }
  const found = await list(host);
  for (const { skill: id, source } of featured) expect(found.get(id)).toMatchObject({ source, scope: 'project' });
  const hits = await host.call<FeaturedSkill[]>('skills.search', { directory: folder, query: 'BUG' });
  expect(hits.map((each) => each.skill)).toContain('find-the-cause');
});

test('a skill of every verdict, and one that changed meanwhile', async () => {
  const verdicts = ['pass', 'warn', 'unaudited', 'block'];
  const catalog = join(base, 'catalog');
  for (const verdict of verdicts) await skill(join(catalog, `is-${verdict}`));
  const entries = verdicts.map((verdict) => ({
    skill: `is-${verdict}`,
    source: 'harbour/skills',
    verdict,
    installs: 1234,
  }));
  await writeFile(join(catalog, 'catalog.json'), JSON.stringify(entries));
  const host = await start({ env: { VARNOK_SKILL_CATALOG: catalog } });
  const install = async (verdict: string, more: object) => {
    const entry = { directory: folder, source: 'harbour/skills', skill: `is-${verdict}` };
    const details = await host.call<SkillDetails>('skills.details', entry);
    expect(details.verdict).toBe(verdict);
    return host.call('skills.install', {
      ...entry,
      commit: details.commit,
      scope: 'personal',
      confirmed: false,
      ...more,
    });
  };
  await install('pass', {});
  await expect(install('warn', {})).rejects.toThrow('confirm');
  await install('warn', { confirmed: true });
  await expect(install('unaudited', { confirmed: true, commit: 'old' })).rejects.toThrow('has changed');
  await expect(install('block', { confirmed: true })).rejects.toThrow('flagged');
  expect([...(await list(host)).keys()]).toEqual(['is-pass', 'is-warn', 'skill-creator']);
});
