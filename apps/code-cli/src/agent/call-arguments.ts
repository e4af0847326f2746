import { recordOf } from '@varnok/common/json-record';
import { ToolError } from '../tools/tool';

type Members = Record<string, unknown>;

/** The arguments that a model wrote for a call. Slips with one possible meaning are put right; the others are told. */
export function readArguments(json: string, schema: Members = {}, isCutOff = false): Members {
  if ((json.trim() === '' && !isCutOff) || json.trim() === 'null') return {};
  let value: unknown;
  try {
    value = parse(json);
  } catch (error) {
    throw new ToolError(
      isCutOff
        ? 'You were cut off at the length limit in the middle of this call, so nothing was done. Take smaller steps: ' +
            'write the beginning of a long text first, then add the rest to it part by part.'
        : `The arguments are no valid JSON, so nothing was done. ${whereItBreaks(json, error)}`.trim(),
    );
  }
  const given = recordOf(value);
  if (!given) throw new ToolError('The arguments have to be a JSON object, so nothing was done.');
  return fit(given, schema);
}

/** Characters in front of a mistake, by which a model finds it. */
const BEFORE_BREAK = 80;

/** Models can't count to a position, but they know what they wrote. */
function whereItBreaks(json: string, error: unknown): string {
  if (!(error instanceof Error)) return '';
  const [, what, position] = /^(.*?)(?: in JSON)?(?: at position (\d+)|$)/s.exec(error.message) ?? [];
  const end = position ? Number(position) : /end of JSON/.test(error.message) ? json.length : undefined;
  if (end === undefined) return error.message;
  return `${what} after: ${json.slice(Math.max(0, end - BEFORE_BREAK), end)}`;
}

function parse(json: string): unknown {
  let value: unknown;
  try {
    value = JSON.parse(json);
  } catch (error) {
    const escaped = json.replace(/"[^"\\]*(?:\\[\s\S][^"\\]*)*"/g, (text) => text.replace(/[\0-\x1f]/g, escapeControl));
    if (escaped === json) throw error;
    value = JSON.parse(escaped);
  }
  // An object as a text within the text.
  return typeof value === 'string' ? JSON.parse(value) : value;
}

/** Line feeds and tabs that a model wrote into a text as they are. */
const escapeControl = (character: string) => JSON.stringify(character).slice(1, -1);

/** Numbers, switches, lists and records that came as texts, and members that stand for nothing. */
function fit(given: Members, schema: Members): Members {
  const properties = recordOf(schema.properties) ?? {};
  const required = Array.isArray(schema.required) ? schema.required : [];
  const entries = Object.entries(given).map(([name, value]) => {
    const known = Object.hasOwn(properties, name) ? recordOf(properties[name]) : undefined;
    if (value === null && known?.type !== undefined && !required.includes(name)) return [name, undefined];
    return [name, known ? fitValue(value, known) : value];
  });
  return Object.fromEntries(entries.filter(([, value]) => value !== undefined));
}

function fitValue(given: unknown, schema: Members): unknown {
  const value = typeof given === 'string' ? fromText(given, schema.type) : given;
  const items = recordOf(schema.items);
  if (Array.isArray(value)) return items ? value.map((item) => fitValue(item, items)) : value;
  const record = recordOf(value);
  return record && schema.type === 'object' ? fit(record, schema) : value;
}

function fromText(text: string, type: unknown): unknown {
  if (!['integer', 'number', 'boolean', 'array', 'object'].includes(String(type))) return text;
  try {
    const value: unknown = JSON.parse(text);
    const kind = Array.isArray(value) ? 'array' : typeof value;
    return kind === type || (kind === 'number' && type === 'integer') ? value : text;
  } catch {
    return text;
  }
}
