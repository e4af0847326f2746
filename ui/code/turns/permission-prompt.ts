import { PERMISSION_KINDS, permissionKind } from '@varnok/desktop/shared/permission-kinds';
import type { SessionView } from '@varnok/desktop/shared/session-records';
import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { cutText } from '@varnok/shell/lib/cut-text';
import { describeAppTool, type ToolApp, toolAppOf } from '../apps/app-tool-calls';
import { readMessagePart } from '../records/messages';
import { folderRelative } from '../steps/step-shape';
import type { ToolStep } from '../steps/tool-step';

export interface PermissionPrompt {
  id: string;
  action: string;
  /** The question. */
  title: string;
  /** What it concerns: a command, an address, a path, the input of an app's action. */
  detail: string;
  message?: string;
  /** What the user can allow for good, if anything. */
  lasting?: string;
  /** Set for a change in a connected app. */
  app?: ToolApp['app'];
  account?: string;
  target?: ToolApp['target'];
}

const PERMISSION_TITLES: ReadonlyMap<string, string> = new Map([
  ['shell', 'Run this command?'],
  ['bash', 'Run this command?'],
  ['edit', 'Edit this file?'],
  ['write', 'Create this file?'],
  ['patch', 'Apply these changes?'],
  ['delete', 'Delete this file?'],
  ['external_directory', 'Work outside this folder?'],
  ['webfetch', 'Open this page?'],
  ['websearch', 'Search the web?'],
]);

const MAX_DETAIL = 4000;

/** The question about the first pending permission. */
export function permissionPrompt(
  view: Pick<SessionView, 'permissions' | 'messages'> | undefined,
  folder = '',
): PermissionPrompt | undefined {
  const permission: unknown = view?.permissions[0];
  if (!view || !isPlainObject(permission)) return undefined;
  const { id, action } = permission;
  if (typeof id !== 'string' || typeof action !== 'string') return undefined;
  const message = optionalString(permission.message);
  const input = askingInput(view, permission.source);

  const connected = toolAppOf(permission);
  if (describeAppTool(action, connected?.app)?.write) {
    // Nothing lasting: only the action's name would be kept, and any content allowed.
    const title = describeAppTool(action, connected?.app, input)?.question ?? 'Make this change?';
    return { id, action, ...connected, title, detail: inputText(input) || resourcesText(permission, folder), message };
  }
  const detail = resourcesText(permission, folder) || concern(input, folder);
  const isMany = detail.includes('\n');
  const title =
    action === 'delete' && isMany ? 'Delete these files?' : (PERMISSION_TITLES.get(action) ?? `Allow ${action}?`);
  return { id, action, title, detail, message, lasting: lastingRight(action, isMany) };
}

/** As much as the host then allows without asking. */
function lastingRight(action: string, isMany: boolean): string | undefined {
  const kind = permissionKind(action);
  if (kind === 'edit') return isMany ? 'All edits to these files' : 'All edits to this file';
  if (kind === 'external_directory') return 'This path and all below it';
  return PERMISSION_KINDS.has(kind) ? 'Exactly this' : undefined;
}

/** Keys of the steps that the questions are about; empty for a question of a subagent. */
export function askingSteps(view: Pick<SessionView, 'permissions'> | undefined): string[] {
  return (view?.permissions ?? []).map(({ source }) => (source ? `${source.messageID}:${source.id}` : ''));
}

/** A command stands in the first question itself; among the steps it would be there twice. */
export function isAskedCommand({ id, shape }: ToolStep, asks: string | undefined): boolean {
  return id === asks && shape === 'shell';
}

/** The input of the tool call that asks. */
function askingInput(view: Pick<SessionView, 'messages'>, source: unknown): Record<string, unknown> {
  if (!isPlainObject(source) || source.type !== 'tool') return {};
  const messages: readonly unknown[] = view.messages;
  const message = messages.find((raw) => isPlainObject(raw) && raw.id === source.messageID);
  const content = isPlainObject(message) && Array.isArray(message.content) ? message.content : [];
  const part = readMessagePart(
    content.find((raw) => isPlainObject(raw) && raw.type === 'tool' && raw.id === source.id),
  );
  return isPlainObject(part?.state?.input) ? part.state.input : {};
}

/** Their resources are paths, one a line. */
const FILE_ACTIONS: readonly unknown[] = ['edit', 'write', 'patch', 'delete', 'external_directory'];

/** What the action will touch or run, as the host found it: a call's arguments may say something else. */
function resourcesText({ action, resources }: Record<string, unknown>, folder: string): string {
  const isFile = FILE_ACTIONS.includes(action);
  return (Array.isArray(resources) ? resources : [])
    .filter((resource) => typeof resource === 'string')
    .map((resource) => (isFile ? asItIs(folderRelative(resource, folder)).replaceAll('\n', '␊') : asItIs(resource)))
    .join('\n');
}

/** Signs that move the cursor or turn the direction of reading would hide what is there, so they show. */
export function asItIs(text: string): string {
  return text.replace(
    /[\u0000-\u0008\u000b-\u001f\u007f-\u009f\u061c\u200b\u200e\u200f\u2028-\u202e\u2060-\u2069\ufeff]/g,
    (sign) => {
      const code = sign.charCodeAt(0);
      if (code < 0x20) return String.fromCharCode(0x2400 + code);
      return code === 0x7f ? '␡' : `‹U+${code.toString(16).toUpperCase().padStart(4, '0')}›`;
    },
  );
}

function concern(input: Record<string, unknown>, folder: string): string {
  const value = [input.command, input.url, input.query, input.path, input.filePath].find(optionalString);
  return typeof value === 'string' ? asItIs(folderRelative(value, folder)) : '';
}

function inputText(input: Record<string, unknown>): string {
  if (Object.keys(input).length === 0) return '';
  const text = asItIs(JSON.stringify(input, null, 2));
  // Whoever is asked must see that there is more.
  return text.length > MAX_DETAIL ? `${cutText(text, MAX_DETAIL)}…` : text;
}
