import { type CanvasReference, canvasUri, canvasUriSource } from '@varnok/canvas-core/interface';
import { isPlainObject } from '@varnok/desktop/shared/values';
import { cutText } from '@varnok/shell/lib/cut-text';
import type { TokenBlock } from './composer-value';

/** A connected app in a message. */
export interface AppMention {
  id: string;
  name: string;
}

/** A canvas or some of its layers in a message; page and revision are filled in at send. */
export interface CanvasMention extends CanvasReference {
  canvasName?: string;
  label: string;
  /** One token for four layers or more. */
  grouped?: true;
}

const MAX_APP_NAME = 100;
export const MAX_CANVAS_LABEL = 140;
/** From this many layers on, one token stands for all of them. */
export const GROUPED_LAYERS = 4;

const COMPUTER_TOKEN = '[@Computer](varnok://computer)';

/** Control characters, brackets and backslashes would break the link that carries the text. */
const linkTextSource = '[^\\u0000-\\u001f\\u007f\\[\\]\\\\]';

export const COMPUTER_TOKEN_PATTERN = /\[@Computer\]\(varnok:\/\/computer\)/g;
export const APP_MENTION_PATTERN = new RegExp(
  `\\[@(${linkTextSource}{1,${MAX_APP_NAME}})\\]\\(varnok:\\/\\/app\\/([a-z0-9_-]{1,40})\\)`,
  'g',
);
export const CANVAS_MENTION_PATTERN = new RegExp(
  `\\[@(${linkTextSource}{1,${MAX_CANVAS_LABEL}})\\]\\((${canvasUriSource})\\)`,
  'g',
);

/** Icons of the tokens that have no picture of their own. */
export const BLOCK_TOKEN_ICONS = { goal: 'mountain-flag', skill: 'toolbox', file: 'file' } as const;

/** Exactly the text that a block's range holds. */
export function blockToken(block: TokenBlock): string {
  switch (block.kind) {
    case 'goal':
      return '/goal';
    case 'computer':
      return COMPUTER_TOKEN;
    case 'app':
      return `[@${block.app.name}](varnok://app/${block.app.id})`;
    case 'canvas':
      return `[@${block.canvas.label}](${canvasUri(block.canvas)})`;
    case 'skill':
      return `$${block.skill.name}`;
    case 'file':
      return `@${block.file.name}`;
    case 'attachment-image':
      return block.name;
    case 'attachment-file':
      return block.file.name;
  }
}

export function blockLabel(block: TokenBlock): string {
  switch (block.kind) {
    case 'goal':
      return 'Goal';
    case 'computer':
      return 'Computer';
    case 'app':
      return block.app.name;
    case 'canvas':
      return block.canvas.label;
    case 'skill':
      return block.skill.name;
    case 'file':
    case 'attachment-file':
      return block.file.name;
    case 'attachment-image':
      return block.name;
  }
}

export type AttachmentBlock = Extract<TokenBlock, { kind: 'attachment-image' | 'attachment-file' }>;

export function isAttachmentBlock(block: TokenBlock): block is AttachmentBlock {
  return block.kind === 'attachment-image' || block.kind === 'attachment-file';
}

const canvasIdPattern = /^[\w-]{3,64}$/;
const pageIdPattern = /^[\w-]+$/;
const appIdPattern = /^[a-z0-9_-]{1,40}$/;
const linkTextPattern = new RegExp(`^${linkTextSource}+$`);

/** Ids that a token may carry; looser than the ids canvases are made with. */
export function isLayerId(value: unknown): value is string {
  return matches(value, /^[\w-]{2,64}$/);
}

function isLinkText(value: unknown, limit: number): boolean {
  return typeof value === 'string' && value.length <= limit && linkTextPattern.test(value) && value.trim() !== '';
}

function matches(value: unknown, pattern: RegExp): boolean {
  return typeof value === 'string' && pattern.test(value);
}

function isAppMention(value: unknown): value is AppMention {
  return isPlainObject(value) && matches(value.id, appIdPattern) && isLinkText(value.name, MAX_APP_NAME);
}

function isCanvasMention(value: unknown): value is CanvasMention {
  return (
    isPlainObject(value) &&
    matches(value.canvasId, canvasIdPattern) &&
    (value.pageId === undefined ||
      (matches(value.pageId, pageIdPattern) && Number.isSafeInteger(value.sentRevision))) &&
    isLinkText(value.label, MAX_CANVAS_LABEL) &&
    Array.isArray(value.layerIds) &&
    value.layerIds.every(isLayerId)
  );
}

const SOUND: Readonly<Record<TokenBlock['kind'], (block: Record<string, unknown>) => boolean>> = {
  goal: () => true,
  computer: () => true,
  app: ({ app }) => isAppMention(app),
  canvas: ({ canvas }) => isCanvasMention(canvas),
  skill: ({ skill }) => hasTexts(skill, 'id', 'name'),
  file: ({ file }) => hasTexts(file, 'uri', 'name'),
  'attachment-image': (block) => hasTexts(block, 'id', 'name'),
  'attachment-file': ({ file }) =>
    hasTexts(file, 'path', 'name') &&
    Number.isFinite(file.size) &&
    (file.selected === undefined || typeof file.selected === 'string'),
};

function hasTexts(value: unknown, ...keys: string[]): value is Record<string, unknown> {
  return isPlainObject(value) && keys.every((key) => typeof value[key] === 'string');
}

/** Whether a record from outside names what its kind needs. */
export function isSoundBlock(value: unknown): value is TokenBlock {
  if (!isPlainObject(value)) return false;
  const [, isSound] = Object.entries(SOUND).find(([kind]) => kind === value.kind) ?? [];
  return isSound?.(value) === true;
}

/** Names from outside, made fit for a link: one letter too many would cost the whole stored draft. */
export function linkText(name: string, limit: number): string {
  return shortened(name.replace(/[\p{Cc}[\]\\]/gu, '').trim(), limit);
}

/** A name on one line, without blanks at its ends, which trimming a message would cut off. */
export function nameText(name: string, limit = 500): string {
  return shortened(name.replace(/[\p{Cc}\u2028\u2029]+/gu, ' ').trim(), limit);
}

function shortened(text: string, limit: number): string {
  return text.length > limit ? cutText(text, limit).trimEnd() : text;
}

/** The block as it may enter a draft, so that every stored draft reads back; absent when its ids are unusable. */
export function cleanBlock(block: TokenBlock): TokenBlock | undefined {
  const cleaned = withCleanNames(block);
  return isSoundBlock(cleaned) ? cleaned : undefined;
}

function withCleanNames(block: TokenBlock): TokenBlock {
  switch (block.kind) {
    case 'goal':
    case 'computer':
      return block;
    case 'app': {
      const { id, name } = block.app;
      return { kind: 'app', app: { id, name: linkText(name, MAX_APP_NAME) || id } };
    }
    case 'canvas': {
      const { canvas } = block;
      return {
        kind: 'canvas',
        canvas: {
          ...canvas,
          layerIds: canvas.layerIds.filter(isLayerId),
          label: linkText(canvas.label, MAX_CANVAS_LABEL) || 'Canvas',
        },
      };
    }
    case 'skill':
      return { kind: 'skill', skill: { ...block.skill, name: nameText(block.skill.name) || block.skill.id } };
    case 'file':
      return { kind: 'file', file: { ...block.file, name: nameText(block.file.name) || 'file' } };
    case 'attachment-image':
      return { ...block, name: nameText(block.name) || 'image' };
    case 'attachment-file':
      return { kind: 'attachment-file', file: { ...block.file, name: nameText(block.file.name) || 'file' } };
  }
}
