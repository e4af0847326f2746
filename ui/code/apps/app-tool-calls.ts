/*
 * Puts calls to connected apps into words, and reads the app details and failure codes that come
 * with them. describeAppTool tells two forms of tool name apart and hands each to its own
 * function. Both settle on an app id and an action without its prefix, then meet in appToolLabels,
 * which words a change or a read. Fields of records and inputs are checked before use, and one
 * that does not fit gives way to undefined or a fallback.
 */
import { isPlainObject } from '@varnok/desktop/shared/values';
import { appActionPrefix, appDisplayName, appIdOfToolName, isAppId } from './app-names';

/** What a call to a connected app does, in words. */
interface AppToolCall {
  /** Empty for a search over all apps. */
  app: string;
  nameOfApp: string;
  /** The call changes something in the app. */
  write: boolean;
  /** Without the app's prefix, lower case. */
  action: string;
  /** Asked before a change. */
  question?: string;
  /** While it runs, once it is done, when it failed. */
  labels: readonly [string, string, string];
}

/** What the Code host says about the app of a call or permission. */
interface ToolAppMetadata {
  id: string;
  name: string;
  /**
   * The guard checks id and name only, so these three stay unknown until accountText and
   * readTarget narrow them.
   */
  resource?: unknown;
  noAuth?: unknown;
  accountLabel?: unknown;
}
export interface ToolApp {
  app: ToolAppMetadata;
  /** Shown for the connected account. */
  account: string;
  target?: { label: string; url: string };
}

/**
 * A bad id or name refuses the record as a whole, while a bad account or resource costs only its
 * own field.
 */
export function toolAppOf(record: unknown): ToolApp | undefined {
  const app = isPlainObject(record) ? record.varnokApp : undefined;
  if (!isToolAppMetadata(app)) return undefined;
  return { app, account: accountText(app), target: readTarget(app.resource) };
}

function isToolAppMetadata(value: unknown): value is ToolAppMetadata {
  if (!isPlainObject(value) || !isAppId(value.id)) return false;
  const { name } = value;
  // Control characters, square brackets and backslashes are refused, as are names of blanks only
  // or over 100 characters.
  return typeof name === 'string' && /^[^\u0000-\u001f\u007f[\]\\]{1,100}$/.test(name) && name.trim() !== '';
}

function accountText({ noAuth, accountLabel }: ToolAppMetadata): string {
  // Only a literal true counts, and it wins over any label.
  if (noAuth === true) return 'No account required';
  // A label with a control character is given up whole, not stripped of it.
  const clean =
    typeof accountLabel === 'string' && accountLabel.trim() !== '' && !/[\u0000-\u001f\u007f]/.test(accountLabel);
  return clean ? accountLabel : 'Account name unavailable';
}

function readTarget(resource: unknown): ToolApp['target'] {
  if (!isPlainObject(resource)) return undefined;
  const { label, url } = resource;
  if (typeof label !== 'string' || label.length > 160) return undefined;
  if (typeof url !== 'string' || url.length > 2048 || !/^https:\/\/\S+$/.test(url)) return undefined;
  return { label, url };
}

/**
 * Reads the name of a connected app's tool. `known` is an app that the context
 * names already: the token in the user's message, or the record of a permission.
 */
export function describeAppTool(
  tool = '',
  known?: { id: string; name: string },
  input?: Record<string, unknown>,
): AppToolCall | undefined {
  const [, general] = /^varnok-apps_(find_actions|read_action|w-run_action)$/.exec(tool) ?? [];
  if (general) return describeGeneralTool(general, known, input);
  // A name ending in "_w-linear_update_issue" gives the mark "w-" and the rest
  // "linear_update_issue". The mark is what makes the call a change.
  const [, mark, rest] = /^varnok-app-[0-9a-f]{16}_(w-)?([a-z0-9_-]+)$/.exec(tool) ?? [];
  if (rest) return describeOwnTool(rest, mark !== undefined, known, input);
  return undefined;
}

/** One tool serves every app; the input names it. */
function describeGeneralTool(
  kind: string,
  known: { id: string; name: string } | undefined,
  input: Record<string, unknown> | undefined,
): AppToolCall | undefined {
  const finding = kind === 'find_actions';
  const action = inputAction(input) ?? '';
  // A valid app in the input comes first. A search without one stays without an app, while a read
  // or change takes the app from the action's prefix and only then from the context.
  const app = isAppId(input?.app) ? input.app : finding ? undefined : (appIdOfToolName(action) ?? known?.id);
  if (app === undefined) return finding ? searchOverAllApps : undefined;
  return appToolLabels(
    app,
    nameOf(app, known),
    kind === 'w-run_action',
    finding ? 'search_actions' : withoutPrefix(action, appActionPrefix(app)),
    finding,
  );
}

const searchOverAllApps: AppToolCall = {
  app: '',
  nameOfApp: 'your apps',
  write: false,
  action: 'search_actions',
  labels: ['Searching your apps', 'Searched your apps', 'Could not search your apps'],
};

/** The tool of one app; its name ends in the action. */
function describeOwnTool(
  rest: string,
  write: boolean,
  known: { id: string; name: string } | undefined,
  input: Record<string, unknown> | undefined,
): AppToolCall | undefined {
  const finding = rest === 'apps_find_actions';
  // These two names tell nothing about the app or the action, so the input has to. For other names
  // the rest is the action.
  const action = rest === 'apps_run_action' || rest === 'apps_read_action' ? inputAction(input) : undefined;
  // The context comes first here, unlike in describeGeneralTool.
  const app = known?.id ?? appIdOfToolName(action ?? rest);
  if (app === undefined) return undefined;
  const prefix = appActionPrefix(app);
  // If neither text starts with the app's prefix, the action is empty and the label names only the
  // app: a known jira with "slack_list_channels" gives "Reading Jira".
  const own = action?.startsWith(prefix)
    ? action.slice(prefix.length)
    : rest.startsWith(`${app}_`)
      ? rest.slice(app.length + 1)
      : '';
  return appToolLabels(app, nameOf(app, known), write, finding ? 'search_actions' : own, finding);
}

function inputAction(input: Record<string, unknown> | undefined): string | undefined {
  const action = input?.action;
  // Lower case makes LINEAR_CREATE_ISSUE fit the prefix "linear_". An action that is too long or
  // has other characters counts as absent.
  return typeof action === 'string' && /^[\w-]{1,140}$/.test(action) ? action.toLowerCase() : undefined;
}

function nameOf(app: string, known: { id: string; name: string } | undefined): string {
  // The input may have named another app than the context, whose name must not be used for it
  // then.
  return known?.id === app ? known.name : appDisplayName(app);
}

function withoutPrefix(text: string, prefix: string): string {
  return text.startsWith(prefix) ? text.slice(prefix.length) : text;
}

/**
 * Each pattern needs the underscore after the verb, so "address_book" is no "add". No verb stands
 * in two rows, so their order does not matter.
 */
const APP_WRITE_VERBS = [
  {
    prefix: /^(?:create|insert|add|append|duplicate|send|upsert)_/,
    running: 'Creating',
    done: 'Created',
    verb: 'create',
  },
  { prefix: /^(?:delete|remove)_/, running: 'Deleting', done: 'Deleted', verb: 'delete' },
  { prefix: /^(?:archive|unarchive)_/, running: 'Archiving', done: 'Archived', verb: 'archive' },
  {
    prefix: /^(?:update|replace|move|resolve|unresolve|complete)_/,
    running: 'Updating',
    done: 'Updated',
    verb: 'update',
  },
] as const;

function appToolLabels(app: string, nameOfApp: string, write: boolean, action: string, finding: boolean): AppToolCall {
  const call = { app, nameOfApp, write, action };
  return write
    ? { ...call, ...writeLabels(nameOfApp, action) }
    : { ...call, labels: readLabels(app, nameOfApp, action, finding) };
}

function writeLabels(nameOfApp: string, action: string): Pick<AppToolCall, 'question' | 'labels'> {
  const row = APP_WRITE_VERBS.find(({ prefix }) => prefix.test(action));
  if (!row) {
    return {
      question: `Make a change in ${nameOfApp}?`,
      labels: [`Changing ${nameOfApp}`, `Changed ${nameOfApp}`, `Could not change ${nameOfApp}`],
    };
  }
  // "create_issue" leaves "issue", for "Creating issue in Linear". With nothing left, the phrase
  // is the app's name alone.
  const object = action.replace(row.prefix, '').replaceAll('_', ' ').trim();
  const phrase = object ? `${object} in ${nameOfApp}` : nameOfApp;
  return {
    question: `${row.verb.charAt(0).toUpperCase()}${row.verb.slice(1)} ${phrase}?`,
    labels: [`${row.running} ${phrase}`, `${row.done} ${phrase}`, `Could not ${row.verb} ${phrase}`],
  };
}

const NOTION_PAGE_READS = ['fetch_block_contents', 'fetch_row', 'retrieve_page', 'get_page_markdown'];

function readLabels(app: string, nameOfApp: string, action: string, finding: boolean): AppToolCall['labels'] {
  // This has to come before the search pattern, which "search_actions" would match as well and so
  // be worded as a search in the app.
  if (finding) {
    const object = `${nameOfApp} actions`;
    return [`Finding ${object}`, `Found ${object}`, `Could not find ${object}`];
  }
  if (/^(?:search|list|query)_/.test(action) || action === 'fetch_data') {
    const issues = action === 'list_issues' || action === 'search_issues';
    // The blank belongs to the noun, so an empty noun leaves no double space.
    const noun = app === 'notion' ? 'pages ' : issues ? 'issues ' : '';
    const object = `${noun}in ${nameOfApp}`;
    return [`Searching ${object}`, `Searched ${object}`, `Could not search ${object}`];
  }
  const object = readObject(app, nameOfApp, action);
  return [`Reading ${object}`, `Read ${object}`, `Could not read ${object}`];
}

function readObject(app: string, nameOfApp: string, action: string): string {
  if (app === 'notion' && NOTION_PAGE_READS.includes(action)) return 'a page in Notion';
  if (app === 'linear' && action === 'get_issue') return 'an issue in Linear';
  return nameOfApp;
}

/**
 * The type, the marker pattern and the lookup are all built from this list, so a new code is added
 * here alone.
 */
const FAILURE_CODES = [
  'expired',
  'unavailable',
  'uncertain',
  'account_changed',
  'action_unavailable',
  'access_denied',
] as const;
export type AppFailureCode = (typeof FAILURE_CODES)[number];

/**
 * The code must be followed by a comma or the closing brace, so other keys may come after it but
 * none before. Without a global flag, exec starts from the beginning of the text at each call.
 */
const failureMarker = new RegExp(`\\{"varnokAppFailure":"(${FAILURE_CODES.join('|')})"[,}]`);

/** The reason that an app's tool writes into its failure text. */
export function appFailureCode(text: string): AppFailureCode | undefined {
  const [, code] = failureMarker.exec(text) ?? [];
  // Looking the match up in the list gives it the narrow type without a cast, and undefined when
  // nothing matched.
  return FAILURE_CODES.find((name) => name === code);
}
