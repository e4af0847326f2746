import { ProcessingLabel } from '@varnok/shell/activity/processing-label';
import { Icon } from '@varnok/shell/kit/icon';
import { LoadingSignal } from '@varnok/shell/kit/loading';
import { persistent } from '@varnok/shell/lib/storage';
import { type FormEvent, useContext, useEffect, useRef, useState } from 'react';
import { useUnsentText } from '../drafts/unsent';
import { PageKeyboard } from '../files/page-keyboard';
import { MarkdownText } from '../thread/markdown-text';
import type { SideQuestion } from '../workspace/panel-tabs';
import { suggestSideQuestions } from './question-ideas';
import './side-question-tab.css';

export interface SideQuestions {
  /** Of the open session, in the order they were asked. */
  items: readonly SideQuestion[];
  session: string | undefined;
  /** The latest turn with words; ideas are asked for once for each. */
  suggestionTurn: string | undefined;
  /** `failed` is asked once more, in its place. */
  ask: (question: string, failed?: SideQuestion) => void;
}

interface SideQuestionTabProps {
  folder: string;
  side: SideQuestions;
  active: boolean;
}

/** Questions beside the task: answered from what the session knows, and no part of it. */
export function SideQuestionTab({ folder, side, active }: SideQuestionTabProps) {
  const { items, session, ask } = side;
  const [text, setText] = useUnsentText(`side ${session ?? folder}`, persistent);
  const field = useRef<HTMLTextAreaElement>(null);
  const end = useRef<HTMLDivElement>(null);
  const ideas = useIdeas(folder, side, active);
  const takesKeyboard = useContext(PageKeyboard);
  useEffect(() => {
    if (active && takesKeyboard()) field.current?.focus({ preventScroll: true });
  }, [active, takesKeyboard]);

  const last = items.at(-1);
  useEffect(() => {
    if (last) end.current?.scrollIntoView({ block: 'nearest' });
  }, [last]);

  const isBlank = text.trim() === '';
  const submit = (event?: FormEvent) => {
    event?.preventDefault();
    if (isBlank) return;
    ask(text.trim());
    setText('');
  };
  const retry = (failed: SideQuestion) => {
    ask(failed.question, failed);
    field.current?.focus();
  };
  const take = (idea: string) => {
    setText(isBlank ? idea : `${text.trimEnd()}\n${idea}`);
    field.current?.focus();
  };

  return (
    <>
      <div className="panel-scroll side-questions">
        {ideas === 'loading' && <LoadingSignal label="Generating questions" />}
        {Array.isArray(ideas) && ideas.length > 0 && (
          <div role="group" aria-label="Suggested questions">
            <h3 className="heading">Start with a question</h3>
            {ideas.map((idea) => (
              <button key={idea} type="button" className="row tall" onClick={() => take(idea)}>
                <Icon name="message-circle" />
                <span className="cut">{idea}</span>
                <Icon name="arrow-right" size={14} />
              </button>
            ))}
          </div>
        )}
        {items.length === 0 && (ideas === undefined || ideas.length === 0) && (
          <p className="panel-note">Ask about the task without interrupting it.</p>
        )}
        {items.map((item, at) => (
          <section key={at}>
            <p className="side-asked">{item.question}</p>
            {item.answer === undefined ? (
              <p role="status" aria-label="Thinking">
                <ProcessingLabel label="Thinking…" />
              </p>
            ) : item.failed ? (
              <div className="side-failed">
                <p>{item.answer}</p>
                <button type="button" className="button low" onClick={() => retry(item)}>
                  Retry
                </button>
              </div>
            ) : (
              <div className="answer markdown">
                <MarkdownText text={item.answer} directory={folder} />
              </div>
            )}
          </section>
        ))}
        <div ref={end} />
      </div>
      <form className="side-composer" onSubmit={submit}>
        <textarea
          ref={field}
          rows={1}
          placeholder="Ask a side question…"
          aria-label="Side question"
          value={text}
          onChange={({ currentTarget }) => setText(currentTarget.value)}
          onKeyDown={(event) => {
            if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
            event.preventDefault();
            submit();
          }}
        />
        <button type="submit" className="icon-button" aria-label="Ask" data-tooltip="Ask" disabled={isBlank}>
          <Icon name="arrow-up" />
        </button>
      </form>
    </>
  );
}

/** Asked for while nothing else is there to begin with, once for each turn. */
function useIdeas(folder: string, { items, session, suggestionTurn }: SideQuestions, active: boolean) {
  const [found, setFound] = useState<{ turn: string; ideas: string[] }>();
  const asked = useRef<string>(undefined);
  const isDue = active && items.length === 0 && session !== undefined && suggestionTurn !== undefined;
  useEffect(() => {
    if (!isDue || asked.current === suggestionTurn) return;
    asked.current = suggestionTurn;
    void suggestSideQuestions(folder, session).then((ideas) => {
      // Those for an earlier turn may come after those for the latest one.
      if (asked.current === suggestionTurn) setFound({ turn: suggestionTurn, ideas });
    });
  }, [isDue, folder, session, suggestionTurn]);
  if (!isDue) return undefined;
  return found?.turn === suggestionTurn ? found.ideas : 'loading';
}
