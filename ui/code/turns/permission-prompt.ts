import type { SessionView } from '@varnok/desktop/shared/session-records';
import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { cutText } from '@varnok/shell/lib/cut-text';
import { describeAppTool, type ToolApp, toolAppOf } from '../apps/app-tool-calls';
import { readMessagePart } from '../records/messages';
import { folderRelative } from '../steps/step-shape';
import { stripTerminalCodes } from '../steps/step-texts';

export interface PermissionPrompt {
  id: string;
  action: string;
  /** The question. */
  title: string;
  /** What it concerns: a command, an address, a path, the input of an app's action. */
  detail: string;
  message?: string;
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
    const title = describeAppTool(action, connected?.app, input)?.question ?? 'Make this change?';
    return { id, action, ...connected, title, detail: inputText(input), message };
  }
  const resources = Array.isArray(permission.resources) ? permission.resources : [];
  const detail = concern(input, folder) ?? resources.filter((resource) => typeof resource === 'string').join('\n');
  return { id, action, title: PERMISSION_TITLES.get(action) ?? `Allow ${action}?`, detail, message };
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

/** As it is run or written: signs that turn the direction of reading would show another order. */
function asItIs(text: string): string {
  return stripTerminalCodes(text).replace(/[\u202a-\u202e\u2066-\u2069]/g, '');
}

function concern(input: Record<string, unknown>, folder: string): string | undefined {
  const value = [input.command, input.url, input.query, input.path, input.filePath].find(optionalString);
  return typeof value === 'string' ? folderRelative(asItIs(value), folder) : undefined;
}

function inputText(input: Record<string, unknown>): string {
  if (Object.keys(input).length === 0) return '';
  const text = asItIs(JSON.stringify(input, null, 2));
  // Whoever is asked must see that there is more.
  return text.length > MAX_DETAIL ? `${cutText(text, MAX_DETAIL)}…` : text;
}
