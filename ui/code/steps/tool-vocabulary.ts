/*
 * Holds the words, icons and action names by which tool calls are told, with two lookups over
 * them. Tables are keyed by the raw tool or action name, and a set of words is indexed by the
 * state of the step. `canvasToolAction` recognizes canvas tools by the form of their name, and
 * `toolVerbs` makes up words for a tool without an entry. Verbs and icons are separate tables, so
 * a new tool needs an entry in each.
 */
import type { IconName } from '@varnok/shell/kit/icon';

/** Running, done, failed; every set of words below is in this order. */
export type StepState = 0 | 1 | 2;
/**
 * Indexed directly with a `StepState`: for `read`, 0 gives `Reading` and 2 gives `Could not read`.
 */
export type StepWords = readonly [string, string, string];

/** Looked up by names from outside: a map has no members but its own. */
const TOOL_VERBS: ReadonlyMap<string, StepWords> = new Map([
  ['read', ['Reading', 'Read', 'Could not read']],
  ['edit', ['Editing', 'Edited', 'Could not edit']],
  ['write', ['Writing', 'Wrote', 'Could not write']],
  ['shell', ['Running', 'Ran', 'Could not run']],
  ['bash', ['Running', 'Ran', 'Could not run']],
  ['glob', ['Finding', 'Found', 'Could not find']],
  ['grep', ['Searching', 'Searched', 'Could not search']],
  ['webfetch', ['Fetching', 'Fetched', 'Could not fetch']],
  ['websearch', ['Searching the web', 'Searched the web', 'Could not search the web']],
  ['patch', ['Applying', 'Applied', 'Could not apply']],
  ['skill', ['Loading skill', 'Loaded skill', 'Could not load skill']],
  ['todowrite', ['Planning', 'Planned', 'Could not plan']],
  ['question', ['Asking', 'Asked', 'Could not ask']],
  ['execute', ['Running code', 'Ran code', 'Could not run code']],
  ['subagent', ['Starting subagent', 'Delegated', 'Subagent failed']],
]);

export const TOOL_ICONS: ReadonlyMap<string, IconName> = new Map<string, IconName>([
  ['write', 'file-plus'],
  ['edit', 'pencil'],
  ['patch', 'file-diff'],
  ['read', 'file'],
  ['shell', 'terminal'],
  ['bash', 'terminal'],
  ['grep', 'search'],
  ['glob', 'search'],
  ['webfetch', 'globe'],
  ['websearch', 'globe'],
  ['execute', 'play'],
  ['subagent', 'bot'],
  ['question', 'message-circle'],
  ['skill', 'toolbox'],
]);

/** Actions in windows of other applications. */
export const COMPUTER_VERBS: ReadonlyMap<string, StepWords> = new Map([
  ['list_apps', ['Finding open apps', 'Listed open apps', 'Could not list open apps']],
  ['find_installed_apps', ['Finding installed apps', 'Searched installed apps', 'Could not find installed apps']],
  ['open_app', ['Opening app', 'Opened app', 'Could not open app']],
  ['switch_app', ['Switching app', 'Switched app', 'Could not switch app']],
  ['observe', ['Reading window', 'Read window', 'Could not read window']],
  ['click', ['Clicking', 'Clicked', 'Could not click']],
  ['type', ['Entering text', 'Entered text', 'Could not enter text']],
  ['scroll', ['Scrolling', 'Scrolled', 'Could not scroll']],
  ['press', ['Pressing key', 'Pressed key', 'Could not press key']],
]);

/** What running code does in the built-in browser at this moment. */
export const BROWSER_CALL_VERBS: ReadonlyMap<string, string> = new Map([
  ['browser.screenshot', 'Capturing browser screenshot'],
  ['browser.navigate', 'Opening page'],
  ['browser.snapshot', 'Reading browser page'],
  ['browser.wait', 'Waiting for browser'],
  ['browser.click', 'Clicking in browser'],
]);

/**
 * An action added here or to the read actions is recognized by `canvasToolAction` and joins the
 * `CanvasAction` type without further change.
 */
export const CANVAS_WRITE_ACTIONS = [
  'create_frame',
  'variants',
  'create_layer',
  'write_sections',
  'edit_layers',
  'duplicate_frame',
  'delete_layers',
] as const;
export const CANVAS_READ_ACTIONS = ['list', 'context', 'get_tree', 'capture', 'references', 'sketches'] as const;
const CANVAS_TOOL_ACTIONS = [
  ...CANVAS_WRITE_ACTIONS,
  ...CANVAS_READ_ACTIONS,
  'team',
  'preference',
  'suggest_improvements',
] as const;
/**
 * `other` exists only in the type and not in the list; it marks a canvas tool whose action is
 * unknown.
 */
export type CanvasAction = (typeof CANVAS_TOOL_ACTIONS)[number] | 'other';

/** Nothing for a tool that isn't one of the canvas. */
export function canvasToolAction(tool: string | undefined): CanvasAction | undefined {
  // `canvas_list` and `varnok-canvas_canvas_list` both give `list`, but `varnok-canvas_list` is no
  // match because `canvas_` must follow the prefix. Letter case is ignored here, which is why the
  // action is lowered before the comparison.
  const [, action] = /^(?:varnok[-_]canvas[_:])?canvas_(\w+)$/i.exec(tool ?? '') ?? [];
  if (action === undefined) return undefined;
  return CANVAS_TOOL_ACTIONS.find((name) => name === action.toLowerCase()) ?? 'other';
}

/** The verbs of a tool that no other table knows. */
export function toolVerbs(tool: string | undefined): StepWords {
  // An unknown tool `one` reads `one` while running and when done, and `one failed` after an
  // error. Without a name, `Tool` takes its place.
  return TOOL_VERBS.get(tool ?? '') ?? [tool ?? 'Tool', tool ?? 'Tool', `${tool ?? 'Tool'} failed`];
}
