/*
 * Draws the code block that the Markdown renderer hands over as a tree node, by taking text and
 * language out of it. The text shows plain at once. Colours follow from a module that is loaded
 * only when first needed, and are used only while they belong to the code on show.
 */
import { startTransition, useEffect, useState } from 'react';
import type { ExtraProps } from 'react-markdown';
import { useCopied } from '../lib/use-copied';
import type { CodeRun } from './code-colors';
import { Icon } from './icon';
import './code-block.css';

/** Colours wait until code stands still: while it streams in they would change with every word. */
const STILL = 150;

/** Fenced code of a Markdown text, with its language and a button that copies it. */
export function CodeBlock({ node }: ExtraProps) {
  const code = node?.children[0];
  const element = code?.type === 'element' ? code : undefined;
  const text = element?.children.map((child) => (child.type === 'text' ? child.value : '')).join('') ?? '';
  const classes = element?.properties.className;
  // The class "language-ts" gives "ts"; without such a class the code stays plain.
  const language = Array.isArray(classes) ? /^language-(.+)/.exec(String(classes[0]))?.[1] : undefined;
  // One closing line break belongs to the fence; further ones are kept as part of the code.
  return <CodeText code={text.replace(/\n$/, '')} language={language} />;
}

function CodeText({ code, language }: { code: string; language?: string }) {
  const [isCopied, copied] = useCopied();
  const runs = useCodeColors(code, language);
  const copy = () =>
    navigator.clipboard.writeText(code).then(
      () => copied(),
      () => copied(false),
    );
  return (
    <div className="code-block">
      <header data-language={language}>
        <button
          type="button"
          className="icon-button"
          aria-label={isCopied ? 'Copied' : 'Copy code'}
          data-tooltip={isCopied ? 'Copied' : 'Copy code'}
          onClick={copy}
        >
          <Icon name={isCopied ? 'check' : 'copy'} size={14} />
        </button>
      </header>
      <pre className="code-text">
        <code>
          {runs?.map(({ text, kind }, at) =>
            kind ? (
              <i key={at} className={kind}>
                {text}
              </i>
            ) : (
              text
            ),
          ) ?? code}
        </code>
      </pre>
    </div>
  );
}

function useCodeColors(code: string, language: string | undefined): CodeRun[] | undefined {
  const [colored, setColored] = useState<{ code: string; runs: CodeRun[] }>();
  useEffect(() => {
    if (!language) return;
    let live = true;
    const timer = setTimeout(async () => {
      const { colorCode } = await import('./code-colors');
      const runs = await colorCode(code, language);
      if (live && runs) startTransition(() => setColored({ code, runs }));
    }, STILL);
    return () => {
      // Clearing the timer stops only work that hasn't begun. This flag drops the result of
      // colouring already under way for older code.
      live = false;
      clearTimeout(timer);
    };
  }, [code, language]);
  // Runs of the previous text would show outdated code, so the plain text stands in until the new
  // ones arrive.
  return colored?.code === code ? colored.runs : undefined;
}
