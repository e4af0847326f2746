import type { FormField } from '@varnok/desktop/shared/session-records';
import { code, failure } from '@varnok/shell/bridge';
import { Icon } from '@varnok/shell/kit/icon';
import { persistent } from '@varnok/shell/lib/storage';
import { type KeyboardEvent, useEffect, useId, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { keepUnsent, readUnsent } from '../../drafts/unsent';
import { isKeyboardFree } from '../../workspace/keyboard-owner';
import { focusQuestion, keepKeyboard, useQuestionFocus } from '../dock-place';
import { useAnswerGuard } from '../stray-keys';
import type { QuestionFormRecord } from './agent-forms';
import { readEntered, storedEntered } from './carried-answers';
import {
  activeFields,
  choose,
  type Entered,
  fieldName,
  fieldOptions,
  formResult,
  isAnswered,
  isChosen,
  isNumeric,
} from './form-answers';
import './ask-card.css';

interface QuestionFormProps {
  folder: string;
  form: QuestionFormRecord;
  session?: string;
  /** The keyboard stays with the message that is being written. */
  isBeside?: boolean;
  /** The subagent that asks. */
  child?: string;
}

/** Questions of an agent, in place of the composer or inside a subagent's view. */
export function QuestionForm({ folder, form, session, isBeside = false, child }: QuestionFormProps) {
  // Of whoever asks, not of the form: an agent that was cut off asks again in a new one.
  const place = `form ${session} ${child ?? form.subagent ?? ''}`;
  const [{ answers, others }, setEntered] = useState(() => readEntered(readUnsent(place, persistent), form));
  const enter = (change: Partial<Entered>) => {
    const entered = { answers, others, ...change };
    // What is typed behind an answer that was sent is for no other form.
    if (!busy) keepUnsent(place, storedEntered(form, entered), persistent);
    setEntered(entered);
    setError('');
  };
  const [error, setError] = useState('');
  const [busy, setBusy] = useState(false);
  const element = useRef<HTMLFormElement>(null);
  const guard = useAnswerGuard();
  // The user's own words may come from a form that asked for them.
  const fields = form.fields.map((field) => (others.has(field.key) ? { ...field, custom: true } : field));
  const visible = activeFields(fields, answers).filter(({ hidden }) => !hidden);

  useQuestionFocus(element, !isBeside && child === undefined);
  useEffect(() => {
    // A subagent asks from the thread, while the user may be writing a message.
    if (child !== undefined && isKeyboardFree(element.current)) focusQuestion(element.current);
  }, [child]);

  /** The form stays busy until the next view drops it. */
  const reply = async (method: 'session.replyForm' | 'session.cancelForm', answer?: Record<string, unknown>) => {
    const giveBack = keepKeyboard(element.current);
    setBusy(true);
    setError('');
    try {
      await code.call(method, { directory: folder, id: form.id, answer, child, session });
      keepUnsent(place, undefined, persistent);
    } catch (problem) {
      setError(failure(problem));
      flushSync(() => setBusy(false));
      giveBack();
    }
  };
  const goTo = (question: number) =>
    element.current?.querySelectorAll('.ask-field')[question]?.querySelector('input')?.focus();
  const submit = () => {
    if (busy) return;
    const result = formResult(fields, answers, others);
    if ('answer' in result) {
      void reply('session.replyForm', result.answer);
      return;
    }
    setError(result.error);
    // In a long form it may lie out of sight.
    goTo(visible.findIndex((field) => 'error' in formResult([field], answers, others)));
  };
  /** Enter in an answer leads on to the next question that has none. Without one it sends, and with Ctrl at once. */
  const goOn = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, target } = event;
    if (key !== 'Enter' || !(target instanceof HTMLInputElement)) return;
    event.preventDefault();
    const questions = [...(element.current?.querySelectorAll('.ask-field') ?? [])];
    const here = questions.findIndex((question) => question.contains(target));
    const next = visible.findIndex((field, at) => at > here && !isAnswered(field, { answers, others }));
    if (next < 0 || ctrlKey || metaKey) submit();
    else goTo(next);
  };
  return (
    <form
      ref={element}
      className="card-ask"
      role="dialog"
      aria-label={form.title}
      data-written-in={form.id}
      data-beside={isBeside ? '' : undefined}
      tabIndex={-1}
      {...guard}
      onKeyDown={goOn}
      onSubmit={(event) => {
        event.preventDefault();
        submit();
      }}
    >
      <header>
        <Icon name="message-circle" />
        <h2>{form.title}</h2>
        <div className="ask-actions">
          <button
            type="button"
            className="button low quiet"
            disabled={busy}
            onClick={() => void reply('session.cancelForm')}
          >
            Skip
          </button>
          <button type="submit" className="button low primary" disabled={busy} aria-busy={busy}>
            Answer
          </button>
        </div>
      </header>
      <div className="ask-fields">
        {visible.map((field) => (
          <Question
            key={field.key}
            field={field}
            named={visible.length > 1}
            answer={answers.get(field.key)}
            setAnswer={(answer) => enter({ answers: new Map(answers).set(field.key, answer) })}
            other={others.get(field.key) ?? ''}
            setOther={(other) => enter({ others: new Map(others).set(field.key, other) })}
          />
        ))}
        {error && (
          <p className="ask-error" role="alert">
            {error}
          </p>
        )}
      </div>
    </form>
  );
}

interface QuestionProps {
  field: FormField;
  /** Shown with its key when it has no title. */
  named: boolean;
  answer: unknown;
  setAnswer: (answer: unknown) => void;
  other: string;
  setOther: (text: string) => void;
}

/** Longer labels need a line of their own. */
const INLINE_LABEL = 40;

function Question({ field, named, answer, setAnswer, other, setOther }: QuestionProps) {
  const group = useId();
  const options = fieldOptions(field);
  const inRows = options.some(({ label, description }) => description || label.length > INLINE_LABEL);
  const several = field.type === 'multiselect';
  return (
    <fieldset className="ask-field">
      {(field.title || named) && <legend>{fieldName(field)}</legend>}
      {field.description && <p className="ask-note">{field.description}</p>}
      {options.length > 0 ? (
        <div className={inRows ? 'ask-options' : 'ask-options inline'}>
          {options.map(({ label, value, description }, at) => (
            <label key={at} className="ask-option">
              <input
                type={several ? 'checkbox' : 'radio'}
                className="unseen"
                name={group}
                checked={isChosen(field, answer, value)}
                onChange={() => setAnswer(choose(field, answer, value))}
              />
              <span className={several ? 'ask-box' : 'ask-box round'} aria-hidden="true" />
              <span>
                {label}
                {description && <small>{description}</small>}
              </span>
            </label>
          ))}
        </div>
      ) : (
        <input
          className="field"
          aria-label={fieldName(field)}
          inputMode={isNumeric(field.type) ? 'decimal' : undefined}
          placeholder={isNumeric(field.type) ? 'Enter a number' : 'Type your answer'}
          value={typeof answer === 'string' || typeof answer === 'number' ? answer : ''}
          onChange={(event) => setAnswer(event.target.value)}
        />
      )}
      {options.length > 0 && field.custom && (
        <input
          className="field"
          placeholder="Other answer"
          aria-label={`Other answer for ${fieldName(field)}`}
          value={other}
          onChange={(event) => setOther(event.target.value)}
        />
      )}
    </fieldset>
  );
}
