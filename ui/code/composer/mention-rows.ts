import type { AppRecord, SkillRecord } from '@varnok/desktop/shared/code-records';
import { pathToFileUrl } from '@varnok/shell/files/file-paths';
import type { TokenBlock } from '../message/composer-value';
import type { FileMatch } from '../records/code-queries';
import { folderRelative } from '../steps/step-shape';
import type { SlashCommand } from './slash-commands';
import type { CodeList } from './use-code-lists';

/** One row of the pop-up and what choosing it does. */
export type MentionOption = { key: string; label: string; detail?: string } & (
  | { kind: 'block'; block: TokenBlock; logo?: string | null }
  | { kind: 'command'; command: SlashCommand }
  | { kind: 'new-canvas' }
);

export interface MentionSection {
  title: string;
  /** Shown when there is nothing to choose yet. */
  hint?: string;
  options: MentionOption[];
}

export interface NamedCanvas {
  canvasId: string;
  name: string;
}

/** Canvases offered before anything is typed. */
const FIRST_CANVASES = 3;
const MAX_SKILLS = 12;

interface MentionSources {
  /** What follows "@", in lower case. */
  search: string;
  folder: string;
  /** Absolute paths of the open file tabs. */
  openFiles: readonly string[];
  matches: readonly FileMatch[];
  /** Absent when the draft can't hold canvases. */
  canvases: { active?: NamedCanvas; listed: readonly NamedCanvas[] } | undefined;
  apps: CodeList<AppRecord>;
  mentionedApps: ReadonlySet<string>;
  computer: boolean;
}

/** Only a canvas can be meant, so nothing else is offered or asked for. */
export function isCanvasOnly(search: string, hasCanvases: boolean): boolean {
  return hasCanvases && search === 'canvas';
}

export function mentionSections(sources: MentionSources): MentionSection[] {
  const { search, computer, canvases, apps, mentionedApps } = sources;
  const canvasOnly = isCanvasOnly(search, canvases !== undefined);
  const files = canvasOnly ? [] : fileMentionRows(sources);
  const sections: MentionSection[] = [
    { title: 'Tools', options: computer && 'computer'.startsWith(search) ? [computerRow] : [] },
    { title: 'Canvas', options: canvasMentionRows(search, canvases) },
    { title: 'Apps', options: canvasOnly ? [] : appMentionRows(search, apps, mentionedApps) },
    {
      title: search === '' && files.length > 0 ? 'Open files' : 'Files',
      hint: search === '' && files.length === 0 ? 'Type to search files' : undefined,
      options: files,
    },
  ];
  return sections.filter(({ options, hint }) => options.length > 0 || hint);
}

const computerRow: MentionOption = {
  kind: 'block',
  key: 'computer',
  label: 'Computer',
  detail: 'Control an app on this computer',
  block: { kind: 'computer' },
};

function fileMentionRows({
  search,
  folder,
  openFiles,
  matches,
}: Pick<MentionSources, 'search' | 'folder' | 'openFiles' | 'matches'>): MentionOption[] {
  const files =
    search === ''
      ? openFiles.flatMap((path) => {
          const name = folderRelative(path, folder);
          return name === path ? [] : [{ uri: pathToFileUrl(path), name }];
        })
      : matches.map(({ uri, path }) => ({ uri, name: path }));
  return files.map((file) => ({ kind: 'block', key: file.uri, label: file.name, block: { kind: 'file', file } }));
}

function canvasMentionRows(search: string, canvases: MentionSources['canvases']): MentionOption[] {
  if (!canvases) return [];
  const { active, listed } = canvases;
  const candidates = [...(active ? [active] : []), ...listed.filter(({ canvasId }) => canvasId !== active?.canvasId)];
  const meansCanvas = 'canvas'.startsWith(search);
  const offered = search === '' ? candidates.slice(0, FIRST_CANVASES) : candidates;
  const rows = offered
    .filter(({ name }) => meansCanvas || name.toLowerCase().includes(search))
    .map(
      ({ canvasId, name }): MentionOption => ({
        kind: 'block',
        key: `canvas:${canvasId}`,
        label: name,
        block: { kind: 'canvas', canvas: { canvasId, canvasName: name, layerIds: [], label: name } },
      }),
    );
  const offersNew = meansCanvas || 'new canvas'.startsWith(search);
  return [...(offersNew ? [{ kind: 'new-canvas' as const, key: 'new-canvas', label: 'New canvas' }] : []), ...rows];
}

function appMentionRows(search: string, apps: CodeList<AppRecord>, mentioned: ReadonlySet<string>): MentionOption[] {
  if (!apps || apps === 'error') return [];
  return apps
    .filter(({ id, name }) => !mentioned.has(id) && name.toLowerCase().includes(search))
    .map(({ id, name, logo }) => ({
      kind: 'block',
      key: `app:${id}`,
      label: name,
      logo,
      block: { kind: 'app', app: { id, name } },
    }));
}

export function skillSections(search: string, skills: CodeList<SkillRecord>): MentionSection[] {
  if (!skills || skills === 'error') return [];
  const options = skills
    .filter(({ name }) => name.toLowerCase().includes(search))
    .slice(0, MAX_SKILLS)
    .map(
      ({ id, name, path, description }): MentionOption => ({
        kind: 'block',
        key: path,
        label: name,
        detail: description,
        block: { kind: 'skill', skill: { id, name, path } },
      }),
    );
  return options.length > 0 ? [{ title: 'Skills', options }] : [];
}

/** In place of the commands while there are none: in a new conversation without a project. */
export const NO_COMMANDS: MentionSection = {
  title: 'Commands',
  hint: 'Available in a project or after the first message',
  options: [],
};

/** In the order of the keys; the pop-up shows them by group. */
export function commandOptions(search: string, commands: readonly SlashCommand[]): MentionOption[] {
  return commands
    .filter(({ name }) => name.slice(1).startsWith(search))
    .map((command) => ({ kind: 'command', key: command.name, label: command.name, detail: command.text, command }));
}

export function commandSections(options: readonly MentionOption[]): MentionSection[] {
  return (['Task', 'Ask'] as const)
    .map((title) => ({
      title,
      options: options.filter((option) => option.kind === 'command' && option.command.group === title),
    }))
    .filter((section) => section.options.length > 0);
}
