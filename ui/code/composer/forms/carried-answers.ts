import type { FormField } from '@varnok/desktop/shared/session-records';
import { isRecord } from '@varnok/desktop/shared/values';
import { type QuestionFormRecord, readAgentForm } from './agent-forms';
import { activeFields, choose, type Entered, fieldOptions, initialAnswers, isChosen, isNumeric } from './form-answers';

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

function takesWords(field: FormField, words: string): boolean {
  if (fieldOptions(field).length > 0 && !field.custom) return false;
  return !isNumeric(field.type) || (words.trim() !== '' && Number.isFinite(Number(words)));
}

/**
 * An agent that was cut off asks anew, mostly in other words: an answer goes to the field with its key,
 * else to the one in its place. No typed word is lost, wherever it has to go.
 */
export function carriedOver(before: readonly FormField[], entered: Entered, fields: readonly FormField[]): Entered {
  const answers = new Map(initialAnswers(fields));
  const typed: { words: string; to: FormField | undefined }[] = [];
  for (const [at, old] of before.entries()) {
    const inPlace = before.some(({ key }) => key === fields[at]?.key) ? undefined : fields[at];
    const to = fields.find(({ key }) => key === old.key) ?? inPlace;
    const answer = entered.answers.get(old.key);
    const isOwn = answer !== old.default;
    const options = fieldOptions(old);
    const words = options.length > 0 ? entered.others.get(old.key) : isOwn && answer;
    if (words && String(words).trim()) typed.push({ words: String(words), to });
    const chosen = options.filter(({ value }) => isOwn && isChosen(old, answer, value));
    const same = to ? fieldOptions(to).filter(({ label }) => chosen.some((option) => option.label === label)) : [];
    if (to && same.length > 0) {
      answers.set(
        to.key,
        same.reduce((all: unknown, { value }) => choose(to, all, value), undefined),
      );
    }
  }

  const shown = activeFields(fields, answers).filter(({ hidden }) => !hidden);
  const free = shown.filter((field) => takesWords(field, ''));
  const texts = new Map<FormField, string>();
  const write = (field: FormField, words: string) =>
    texts.set(field, [texts.get(field), words].filter(Boolean).join(' '));
  const left = typed.filter(({ words, to }) => {
    if (!to || !shown.includes(to) || !takesWords(to, words)) return true;
    write(to, words);
    return false;
  });
  for (const { words, to } of left) {
    const field = free.find((one) => !texts.has(one)) ?? free[0] ?? shown.find((one) => one === to) ?? shown[0];
    if (field) write(field, words);
  }
  const others = new Map<string, string>();
  for (const [field, words] of texts) (fieldOptions(field).length > 0 ? others : answers).set(field.key, words);
  return { answers, others };
}
