/*
 * Describes the tools to agents as JSON schemas and turns an incoming call, whose name and
 * parameters are unknown data, into a typed ReadCall or an error. The schemas only announce the
 * limits; readCall tests the values itself, using the same constants for text length, scroll steps
 * and keys so that both agree. For tools that act on a window it copies just the fields it knows
 * into a new input. The arguments of the listing, opening and switching tools pass through as
 * given, to be checked where they are used.
 */
import { isPlainObject } from '../shared/values';

/*
 * The nine tools as agents see them, and what can be wrong with a call before anything
 * is done.
 */

export const INSTRUCTIONS =
  'Use Computer when the task needs a native Windows interface or visual verification. Prefer workspace files, shell ' +
  'commands, a dedicated integration, or the built-in browser when they can do the job. Start with list_apps or ' +
  'find_installed_apps using the requested app name. Varnok handles window approvals. In user messages, ' +
  '[@Computer](varnok://computer) marks where the user asked for Computer.';

const NAVIGATION_KEYS = 'Tab Enter Up Down Left Right PageUp PageDown Home End Space'.split(' ');
const LONGEST_TEXT = 4000;
const MOST_STEPS = 6;

const integer = { type: 'integer', minimum: 0 };
const text = { type: 'string' };
/**
 * Names after the properties are the required ones; a property not repeated there is optional.
 */
const tool = (name: string, description: string, properties: Record<string, object>, ...required: string[]) => ({
  name,
  description,
  inputSchema: { type: 'object', properties, required, additionalProperties: false },
});

/**
 * Also the list of names that readCall accepts. A tool added here without a case there would reach
 * the default branch and be returned with its parameters unchecked.
 */
export const TOOLS = [
  tool(
    'list_apps',
    'For a native Windows task that needs the GUI, find open applications by app name. Returns opaque window IDs without reading the applications. Use switch_app to ask the user for access to a window.',
    { query: { ...text, maxLength: 120 } },
  ),
  tool(
    'find_installed_apps',
    'Find apps in the Windows Start menu by name. Use open_app if the app is not running.',
    { query: { ...text, minLength: 1, maxLength: 120 } },
    'query',
  ),
  tool(
    'open_app',
    'Ask the user to launch an installed app by its opaque ID. After launch use list_apps and switch_app to access its window.',
    { app: text },
    'app',
  ),
  tool(
    'switch_app',
    'Choose an open window by its opaque ID from list_apps. Varnok requests permission on first access, brings the window to the front, and can switch back during this task, also when another window came in front of it. Observe again after switching.',
    { window: text },
    'window',
  ),
  tool(
    'observe',
    "Read visible controls in the user's authorized window. Set screenshot to true when a visual check is needed. Coordinates are relative to the reported full-size area, so scale screenshot coordinates if the image was resized.",
    { screenshot: { type: 'boolean' } },
  ),
  tool(
    'click',
    'Click a control from the latest observation by element number, or click x and y in that window. Observe the result after every action.',
    { element: integer, x: integer, y: integer },
  ),
  tool(
    'type',
    'Set the value of an editable control from the latest observation. Password fields are unavailable. Observe the result after the action.',
    { element: integer, text: { ...text, maxLength: LONGEST_TEXT } },
    'element',
    'text',
  ),
  tool(
    'scroll',
    'Scroll at window-relative x and y from the latest observation. Positive steps scroll up and negative steps scroll down.',
    { x: integer, y: integer, steps: { type: 'integer', minimum: -MOST_STEPS, maximum: MOST_STEPS } },
    'x',
    'y',
    'steps',
  ),
  tool(
    'press',
    'Send one navigation key to the focused control in the authorized app. Observe before and after pressing the key.',
    { key: { ...text, enum: NAVIGATION_KEYS } },
    'key',
  ),
];

export interface ToolResult {
  content: ({ type: 'text'; text: string } | { type: 'image'; mimeType: string; data: string })[];
  isError: boolean;
}
/**
 * Makes a new content array each time, so a caller may append to it, as observe does with its
 * image.
 */
export const toolContent = (words: string, isError = false): ToolResult => ({
  content: [{ type: 'text', text: words }],
  isError,
});

/** What an action on a window is told: a control by its number, else a place. */
export interface ActionInput {
  /**
   * Counted from 1; readCall treats 0 as no element.
   */
  element?: number;
  x?: number;
  y?: number;
  text?: string;
  steps?: number;
  key?: string;
}
export type WindowAction = 'click' | 'type' | 'scroll' | 'press';
/**
 * The name tells which shape follows: args still hold unchecked values, while input holds checked
 * ones.
 */
export type ReadCall =
  | { name: 'list_apps' | 'find_installed_apps' | 'open_app' | 'switch_app'; args: Record<string, unknown> }
  | { name: 'observe'; screenshot: boolean }
  | { name: WindowAction; input: ActionInput };

/** A call with its parameters checked; fails with a sentence for the agent. */
export function readCall(name: unknown, given: unknown = {}): ReadCall {
  // The name has to be tested first, because the default branch below casts it without another
  // look.
  if (!TOOLS.some((known) => known.name === name) || !isPlainObject(given)) {
    throw new Error('Invalid Computer action.');
  }
  // An element wins over a place: { element: 3, x: 10, y: 20 } becomes { element: 3 }. With
  // element 0 the same call falls back to the place, and x without y counts as no place at all.
  const element = isWhole(given.element) && given.element > 0 ? given.element : undefined;
  const place = isWhole(given.x) && isWhole(given.y) ? { x: given.x, y: given.y } : undefined;
  const target = element === undefined ? place : { element };
  switch (name) {
    case 'observe':
      // Anything but true itself, such as the string "true", means no screenshot.
      return { name, screenshot: given.screenshot === true };
    case 'click':
      if (!target) throw new Error(NO_CONTROL);
      return { name, input: target };
    case 'type':
      // Coordinates don't help here, as a value is set by element alone. Empty text passes, so a
      // field can be cleared.
      if (!element || typeof given.text !== 'string' || given.text.length > LONGEST_TEXT) throw new Error(NO_CONTROL);
      return { name, input: { element, text: given.text } };
    case 'scroll':
      // Tests the place and not the target, so an element given along with it is ignored.
      if (!place || !isSteps(given.steps)) {
        throw new Error('Choose window coordinates and between one and six scroll steps.');
      }
      return { name, input: { ...place, steps: given.steps } };
    case 'press': {
      // Compared exactly: "Tab" is found, "tab" is refused.
      const key = NAVIGATION_KEYS.find((known) => known === given.key);
      if (!key) throw new Error('Choose a supported navigation key.');
      // Without a place the spread adds nothing and the input is just the key.
      return { name, input: { ...place, key } };
    }
    default:
      // The cast stands for all four remaining names. Their values stay unchecked: toolCalls
      // converts ids to strings and tests the query for installed apps itself.
      return { name: name as 'list_apps', args: given };
  }
}

const NO_CONTROL = 'Choose a visible control or coordinates from the latest observation.';
/**
 * Refuses numeric strings, fractions, NaN and negative numbers; 0 and 65,535 both pass.
 */
const isWhole = (value: unknown): value is number =>
  typeof value === 'number' && Number.isInteger(value) && value >= 0 && value <= 65_535;
/**
 * From -6 to 6 without 0, which would scroll nowhere.
 */
const isSteps = (value: unknown): value is number =>
  typeof value === 'number' && Number.isInteger(value) && value !== 0 && Math.abs(value) <= MOST_STEPS;
