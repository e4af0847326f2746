import type { FormField } from '@varnok/desktop/shared/session-records';

/** By the key of the field; keys come from an agent, so a plain object would not do. */
export type Answers = ReadonlyMap<string, unknown>;
type FieldOption = NonNullable<FormField['options']>[number];

const YES_OR_NO: FieldOption[] = [
  { label: 'Yes', value: 'true' },
  { label: 'No', value: 'false' },
];

/** What stands in the fields of a form. */
export interface Entered {
  answers: Answers;
  /** Answers in words of the user's own. */
  others: ReadonlyMap<string, string>;
}

export function initialAnswers(fields: readonly FormField[]): Answers {
  return new Map(fields.flatMap((field) => (field.default === undefined ? [] : [[field.key, field.default] as const])));
}

/** Fields whose conditions hold; the hidden ones among them are answered by their defaults. */
export function activeFields(fields: readonly FormField[], answers: Answers): FormField[] {
  return fields.filter(({ when = [] }) =>
    when.every(({ key, value, op }) => (answers.get(key) === value) === (op === 'eq')),
  );
}

export function fieldOptions({ type, options = [] }: FormField): FieldOption[] {
  return type === 'boolean' ? YES_OR_NO : options;
}

export function fieldName({ title, key }: FormField): string {
  return title || key;
}

export function isChosen({ type }: FormField, answer: unknown, value: unknown): boolean {
  if (type === 'multiselect') return Array.isArray(answer) && answer.includes(value);
  return type === 'boolean' ? String(answer) === value : answer === value;
}

/** The field's answer after a choice. */
export function choose({ type }: FormField, answer: unknown, value: unknown): unknown {
  if (type === 'boolean') return value === 'true';
  if (type !== 'multiselect') return value;
  const chosen: unknown[] = Array.isArray(answer) ? answer : [];
  return chosen.includes(value) ? chosen.filter((other) => other !== value) : [...chosen, value];
}

/** A default counts, too. */
export function isAnswered(field: FormField, { answers, others }: Entered): boolean {
  return !isBlank(fieldValue(field, answers.get(field.key), others.get(field.key)?.trim()));
}

type FormResult = { answer: Record<string, unknown> } | { error: string };

/** What is sent, or what the first field that is not in order asks for. */
export function formResult(
  fields: readonly FormField[],
  answers: Answers,
  others: ReadonlyMap<string, string>,
): FormResult {
  const entries: [string, unknown][] = [];
  for (const field of activeFields(fields, answers)) {
    const value = fieldValue(field, answers.get(field.key), others.get(field.key)?.trim());
    if (isBlank(value)) {
      if (field.required) return { error: `Answer “${fieldName(field)}”.` };
      continue;
    }
    const error = valueError(field, value);
    if (error) return { error };
    entries.push([field.key, value]);
  }
  return { answer: Object.fromEntries(entries) };
}

function fieldValue({ type, custom }: FormField, answer: unknown, other: string | undefined): unknown {
  const value = !custom || !other ? answer : type !== 'multiselect' ? other : [...listOf(answer), other];
  if (!isNumeric(type) || typeof value !== 'string') return value;
  // A blank text would read as 0.
  return value.trim() === '' ? undefined : Number(value);
}

function listOf(answer: unknown): unknown[] {
  return Array.isArray(answer) ? answer : [];
}

function isBlank(value: unknown): boolean {
  return value === undefined || value === null || value === '' || (Array.isArray(value) && value.length === 0);
}

export function isNumeric(type: string): boolean {
  return type === 'number' || type === 'integer';
}

function valueError(field: FormField, value: unknown): string | undefined {
  const { type, minimum = -Infinity, maximum = Infinity, minItems = 0, maxItems = Infinity } = field;
  if (isNumeric(type)) {
    const fits =
      typeof value === 'number' &&
      Number.isFinite(value) &&
      (type !== 'integer' || Number.isInteger(value)) &&
      value >= minimum &&
      value <= maximum;
    return fits ? undefined : `Enter a valid number for “${fieldName(field)}”.`;
  }
  if (Array.isArray(value) && (value.length < minItems || value.length > maxItems)) {
    return `Choose the required number of options for “${fieldName(field)}”.`;
  }
  return undefined;
}
