import { readRecord, recordOf } from '@varnok/common/json-record';
import { withTimeLimit } from '@varnok/common/time-limit';
import type { ChatSource } from '@varnok/desktop/shared/service-records';
import type { AnswerTool } from './answer-text';
import type { ReadPage } from './web-page';
import { wholeBody } from './whole-body';

export type SearchWeb = (query: string, signal: AbortSignal) => Promise<ChatSource[]>;

const LIMIT_MS = 10_000;
const MOST_BYTES = 8 * 1024 * 1024;
const MOST_RESULTS = 6;
const MOST_HIGHLIGHT = 600;
const MOST_PAGE = 16_000;

/** The search server of the settings; nothing without one. */
export function searchServer(environment: NodeJS.ProcessEnv = process.env): SearchWeb | undefined {
  const address = environment.VARNOK_SEARCH_URL?.trim()
    .replace(/\/+$/, '')
    .replace(/\/search$/, '');
  if (!address) return undefined;
  return async (query, signal) => {
    const url = new URL(`${address}/search`);
    url.search = new URLSearchParams({ q: query, format: 'json' }).toString();
    const response = await fetch(url, { signal: withTimeLimit(signal, LIMIT_MS) });
    const body = response.ok ? await wholeBody(response, MOST_BYTES) : undefined;
    const answer = body && readRecord(body.toString('utf8'));
    if (!Array.isArray(answer?.results)) throw new Error(`The search server answered with status ${response.status}.`);
    return answer.results.flatMap(readResult).slice(0, MOST_RESULTS);
  };
}

function readResult(value: unknown): ChatSource[] {
  const { url, title, content } = recordOf(value) ?? {};
  if (typeof url !== 'string' || !URL.canParse(url) || !/^https?:$/.test(new URL(url).protocol)) return [];
  // As it stands in a link of the answer, which is known by it.
  const { href, hostname } = new URL(url);
  const told = typeof title === 'string' && title.trim() ? title.trim() : hostname;
  const highlight = typeof content === 'string' ? content.slice(0, MOST_HIGHLIGHT) : '';
  return [{ url: href, title: told.slice(0, 300), highlight }];
}

/** Told to the model when it can't look anything up. */
export const NO_SEARCH =
  'You can’t search the web now. Answer from what you know, and say so where something may have changed since.';
export const SEARCH_GUIDE =
  'Search the web for whatever may have changed since you were trained, and for what you aren’t sure of. Put the ' +
  'source behind each statement that rests on it, as a link such as [1](#source-1) with the number of the source. ' +
  'For what an earlier answer found, put the address that stands there in place of #source-1.';

/** Lets a model search, and read what was found; `sources` grows with each search. */
export function searchTools(search: SearchWeb, readPage: ReadPage, sources: ChatSource[]): AnswerTool[] {
  return [
    {
      name: 'search_web',
      description: 'Search the web. Answers numbered sources.',
      parameters: {
        type: 'object',
        required: ['query'],
        properties: { query: { type: 'string', description: 'A few words, as for any search engine' } },
      },
      activity: { state: 'searching' },
      async run({ query }, signal) {
        if (typeof query !== 'string' || !query.trim()) throw new Error('Give the words to search for as `query`.');
        let found: ChatSource[];
        try {
          found = await search(query.trim(), signal);
        } catch (error) {
          signal.throwIfAborted();
          console.error(error);
          return `The search server can’t be reached. ${NO_SEARCH}`;
        }
        for (const source of found) if (!sources.some(({ url }) => url === source.url)) sources.push(source);
        const told = found.map(({ url }) => {
          const place = sources.findIndex((source) => source.url === url);
          const { title, highlight } = sources[place] ?? { title: '', highlight: '' };
          return `Source ${place + 1}: ${title}\n${url}\n${highlight}`;
        });
        return told.join('\n\n') || 'Nothing was found. Try other words.';
      },
    },
    {
      name: 'read_source',
      description: 'Read the page of a source that a search found.',
      parameters: {
        type: 'object',
        required: ['source'],
        properties: { source: { type: 'integer', description: 'Number of the source' } },
      },
      activity: { state: 'searching', search_activity: 'sources' },
      async run({ source }, signal) {
        const found = sources[Number(source) - 1];
        if (!found) throw new Error('There is no source with this number. Search first.');
        const text = await readPage(found.url, signal);
        return text.length > MOST_PAGE
          ? `${text.slice(0, MOST_PAGE)}\n(The page goes on.)`
          : text || '(The page has no text.)';
      },
    },
  ];
}
