import { isPlainObject } from '@varnok/desktop/shared/values';
import { cutText } from '@varnok/shell/lib/cut-text';

/** A page or issue that a step found; shown as a source below the answer. */
export interface LinkedAppItem {
  app: 'notion' | 'linear';
  title: string;
  url: string;
  state?: LinearState;
}
type LinearState = 'unstarted' | 'started' | 'completed' | 'canceled';

export const MAX_LINKED_ITEMS = 6;
const MAX_OUTPUT = 100_000;
const MAX_DEPTH = 6;
const MAX_TITLE = 240;

/** Members of a result that may hold items, in the order in which they are searched. */
const NESTED = {
  notion: ['data', 'response_data', 'results', 'page', 'database', 'pages', 'databases'],
  linear: ['data', 'response_data', 'issue', 'issues', 'nodes'],
} as const;

export function linkedAppItems(app: string, output: string | undefined): LinkedAppItem[] {
  if ((app !== 'notion' && app !== 'linear') || !output || output.length > MAX_OUTPUT) return [];
  const items = new Map<string, LinkedAppItem>();

  const visit = (value: unknown, depth: number) => {
    if (depth > MAX_DEPTH || items.size >= MAX_LINKED_ITEMS) return;
    if (Array.isArray(value)) {
      for (const entry of value) visit(entry, depth + 1);
      return;
    }
    if (!isPlainObject(value) || hasFailed(value)) return;
    const item = readItem(app, value);
    if (item) {
      if (item.title !== '' && !items.has(item.url)) items.set(item.url, item);
      return;
    }
    for (const key of NESTED[app]) visit(value[key], depth + 1);
  };

  try {
    visit(JSON.parse(output), 0);
  } catch {
    return [];
  }
  return [...items.values()];
}

function hasFailed({ successful, error, errors }: Record<string, unknown>): boolean {
  return successful === false || Boolean(error) || (Array.isArray(errors) && errors.length > 0);
}

function readItem(app: LinkedAppItem['app'], record: Record<string, unknown>): LinkedAppItem | undefined {
  const linear = app === 'linear';
  const url = linkedItemUrl(app, linear ? (record.url ?? record.ticket_url) : record.url);
  const title = linear ? (record.title ?? record.issue_title) : notionTitle(record);
  if (url === undefined || typeof title !== 'string') return undefined;
  return { app, title: cleanTitle(title), url, state: linear ? linearStateType(record.state) : undefined };
}

function cleanTitle(title: string): string {
  const words = title
    .replace(/[\p{Cc}\p{Cf}]/gu, ' ')
    .trim()
    .replace(/\s+/g, ' ');
  return cutText(words, MAX_TITLE);
}

const LINEAR_HOST = 'linear.app';
const NOTION_DOMAINS = ['notion.so', 'notion.site', 'notion.com'];

export function linkedItemUrl(app: string, link: unknown): string | undefined {
  if (typeof link !== 'string' || link.length > 2048 || !URL.canParse(link)) return undefined;
  const url = new URL(link);
  if (url.protocol !== 'https:' || url.port || url.username || url.password) return undefined;
  const known = app === 'linear' ? isLinearIssue(url) : isNotionPage(url);
  return known ? url.href : undefined;
}

function isLinearIssue({ hostname, pathname }: URL): boolean {
  return hostname === LINEAR_HOST && /^\/[^/]+\/issue\/[a-z0-9]+-\d+(?:\/|$)/i.test(pathname);
}

function isNotionPage({ hostname, pathname }: URL): boolean {
  return NOTION_DOMAINS.some((domain) => hostname === domain || hostname.endsWith(`.${domain}`)) && pathname !== '/';
}

/** The title of a page: its own, else that of its title property. */
function notionTitle(page: Record<string, unknown>): unknown {
  const title = page.title ?? titleProperty(page.properties);
  return Array.isArray(title) ? title.map(richText).join('') : title;
}

function titleProperty(properties: unknown): unknown {
  if (!isPlainObject(properties)) return undefined;
  const property = Object.values(properties).find((value) => isPlainObject(value) && value.type === 'title');
  return isPlainObject(property) ? property.title : undefined;
}

function richText(piece: unknown): string {
  if (!isPlainObject(piece)) return '';
  if (typeof piece.plain_text === 'string') return piece.plain_text;
  return isPlainObject(piece.text) && typeof piece.text.content === 'string' ? piece.text.content : '';
}

function linearStateType(state: unknown): LinearState | undefined {
  switch (isPlainObject(state) ? state.type : undefined) {
    case 'backlog':
    case 'unstarted':
      return 'unstarted';
    case 'started':
      return 'started';
    case 'completed':
      return 'completed';
    case 'canceled':
      return 'canceled';
    default:
      return undefined;
  }
}
