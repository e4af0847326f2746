import type { FormField } from '@varnok/desktop/shared/session-records';
import { isRecord } from '@varnok/desktop/shared/values';
import { shareEqual } from '@varnok/shell/lib/share-equal';
import { type QuestionFormRecord, readAgentForm } from './agent-forms';
import { activeFields, type Entered, fieldOptions, initialAnswers, isNumeric } from './form-answers';

export const storedEntered = (form: QuestionFormRecord, { answers, others }: Entered) => ({
  form,
  answers: [...answers],
  others: [...others],
});

/** What stands in a form that comes up: what was entered in it, or in the one whose place it takes. */
export function readEntered(stored: unknown, { id, fields }: QuestionFormRecord): Entered {
  const before = isRecord(stored) ? readAgentForm(stored.form) : undefined;
  if (!before || !isRecord(stored) || !Array.isArray(stored.answers) || !Array.isArray(stored.others)) {
    return { answers: initialAnswers(fields), others: new Map() };
  }
  const entered: Entered = { answers: new Map(stored.answers), others: new Map(stored.others) };
  return before.id === id ? entered : carriedOver(before.fields, entered, fields);
}

/**
 * An agent that was cut off asks anew, mostly in other words. A choice stays where the question reads the same:
 * another one it might answer wrongly. Typed words go to the field with their key, else to any other.
 */
export function carriedOver(before: readonly FormField[], entered: Entered, fields: readonly FormField[]): Entered {
  const answers = new Map(initialAnswers(fields));
  const others = new Map<string, string>();
  const hasOptions = (field: FormField) => fieldOptions(field).length > 0;
  const typed = before.flatMap((old) => {
    const answer = entered.answers.get(old.key);
    const words = entered.others.get(old.key);
    if (fields.some((field) => shareEqual(old, field) === old)) {
      answers.set(old.key, answer);
      if (words) others.set(old.key, words);
      return [];
    }
    const own = hasOptions(old) ? words : answer !== old.default && answer;
    return own && String(own).trim() ? [{ key: old.key, words: String(own) }] : [];
  });

  const shown = activeFields(fields, answers).filter(({ hidden }) => !hidden);
  const write = (field: FormField, words: string) => {
    const into: Map<string, unknown> = hasOptions(field) ? others : answers;
    const last = into.get(field.key);
    into.set(field.key, last && last !== field.default ? `${last} ${words}` : words);
  };
  const left = typed.filter(({ key, words }) => {
    const own = shown.find((field) => field.key === key && (!isNumeric(field.type) || Number.isFinite(Number(words))));
    if (own) write(own, words);
    return !own;
  });
  const isText = (field: FormField) => !hasOptions(field) && !isNumeric(field.type);
  const isFree = (field: FormField) => isText(field) && answers.get(field.key) === field.default;
  for (const { words } of left) {
    const field = shown.find(isFree) ?? shown.find(isText) ?? shown.find(hasOptions) ?? shown[0];
    if (field) write(field, words);
  }
  return { answers, others };
}
