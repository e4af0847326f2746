/*
 * Turns untyped answers of the Code host into typed records, under two policies. The readers of
 * lists go through readAll, which skips an entry that lacks its identifying strings and keeps the
 * rest. The readers of a single answer throw the error from unreadable instead, since they have no
 * other entry to show. Under both, a lesser field that is missing or malformed is left undefined
 * or gets a default.
 */
import type {
  AppCapabilities,
  AppSignInLink,
  FeaturedSkill,
  SkillAppearance,
  SkillDetails,
  SkillRecord,
} from '@varnok/desktop/shared/code-records';
import { booleanOr, isPlainObject, oneOf, optionalString } from '@varnok/desktop/shared/values';

/* What the Code host answers about skills and apps. What makes no sense is left out. */

const SCOPES = ['personal', 'project', 'other'] as const;
const COLORS = ['amber', 'blue', 'green', 'neutral', 'rose', 'slate', 'teal', 'violet'] as const;
const VERDICTS = ['pass', 'warn', 'unaudited', 'block'] as const;

/** Every entry that can be read. */
function readAll<T>(value: unknown, read: (entry: Record<string, unknown>) => T | undefined): T[] {
  if (!Array.isArray(value)) return [];
  // An entry refused by its reader becomes an empty array, which flatMap flattens to nothing. For
  // readSkills, [{ id: 'a' }, { id: 'a', path: '/p' }] gives one record, named 'a' after its id.
  return value.filter(isPlainObject).flatMap((entry) => read(entry) ?? []);
}

export const readSkills = (value: unknown): SkillRecord[] =>
  readAll(value, ({ id, name, description, path, source, scope, managed, disabled, available }) => {
    if (typeof id !== 'string' || typeof path !== 'string') return undefined;
    // The flags default in different directions: managed and disabled need a literal true, while a
    // skill that says nothing of its availability counts as available.
    return {
      id,
      name: optionalString(name) ?? id,
      description: optionalString(description),
      path,
      source: optionalString(source) ?? '',
      scope: oneOf(SCOPES, scope) ?? 'other',
      managed: managed === true,
      disabled: disabled === true,
      available: booleanOr(available, true),
    };
  });

export const readFeaturedSkills = (value: unknown): FeaturedSkill[] =>
  readAll(value, ({ source, skill, name, summary, installs, appearance }) => {
    if (typeof source !== 'string' || typeof skill !== 'string') return undefined;
    return {
      source,
      skill,
      name: optionalString(name) ?? skill,
      summary: optionalString(summary),
      installs: typeof installs === 'number' ? installs : undefined,
      appearance: readAppearance(appearance),
    };
  });

function readAppearance(value: unknown): SkillAppearance | undefined {
  if (!isPlainObject(value)) return undefined;
  const { icon, color, category } = value;
  if (typeof icon !== 'string' || typeof category !== 'string') return undefined;
  // An unknown colour costs only the colour, but a missing icon or category costs the whole
  // appearance.
  return { icon, color: oneOf(COLORS, color) ?? 'neutral', category };
}

export function readSkillDetails(value: unknown): SkillDetails {
  // Anything but an object is read as one without fields, so the check below throws for it as
  // well.
  const { source, skill, commit, description, document, files, verdict } = isPlainObject(value) ? value : {};
  if (typeof source !== 'string' || typeof skill !== 'string' || typeof commit !== 'string') throw unreadable();
  return {
    source,
    skill,
    commit,
    description: optionalString(description),
    document: optionalString(document) ?? '',
    files: Array.isArray(files) ? files : [],
    // Nobody has answered for it.
    verdict: oneOf(VERDICTS, verdict) ?? 'unaudited',
  };
}

export function readText(value: unknown): string {
  if (typeof value !== 'string') throw unreadable();
  return value;
}

export function readSignInLink(value: unknown): AppSignInLink {
  const { id, url, expires } = isPlainObject(value) ? value : {};
  if (typeof id !== 'string' || typeof url !== 'string') throw unreadable();
  return { id, url, expires: typeof expires === 'number' ? expires : 0 };
}

export function readCapabilities(value: unknown): AppCapabilities {
  // The count is required. The two rights need a literal true, so 1 or 'true' grants nothing.
  if (!isPlainObject(value) || typeof value.count !== 'number') throw unreadable();
  return {
    count: value.count,
    canRead: value.canRead === true,
    canWrite: value.canWrite === true,
    examples: readAll(value.examples, ({ title, description, write }) =>
      typeof title === 'string'
        ? { title, description: optionalString(description), write: write === true }
        : undefined,
    ),
  };
}

const unreadable = () => new Error('The answer can’t be read. Try again.');
