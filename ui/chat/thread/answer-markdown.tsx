import { Markdown, type MarkdownComponents } from '@varnok/shell/kit/markdown';
import { type ComponentProps, memo, useMemo, useRef, useState } from 'react';
import type { ExtraProps } from 'react-markdown';
import { citedSource, closeUpCitations, isBareCitation, type TreeNode } from './citations';
import { withoutHalfWritten } from './half-written';
import { WebLink } from './web-link';
import { nextReveal, splitWords } from './word-reveal';

interface AnswerMarkdownProps {
  text: string;
  /** The text still grows. */
  streaming?: boolean;
  /** Addresses, in the order of their numbers. Give the same list as long as nothing changes. */
  sources?: readonly string[];
  /** A citation was pressed. */
  onSource?: (source: number) => void;
}

const NO_SOURCES: readonly string[] = [];

/** The text of an answer, its new words fading in. */
export const AnswerMarkdown = memo(function AnswerMarkdown(props: AnswerMarkdownProps) {
  const { streaming = false, sources = NO_SOURCES, onSource } = props;
  const text = streaming ? withoutHalfWritten(props.text) : props.text;
  // An element for every word would cost a long conversation most of its time to open.
  const [hasStreamed, setStreamed] = useState(streaming);
  if (streaming && !hasStreamed) setStreamed(true);
  const reveal = useRef({ text, from: text.length });
  reveal.current = nextReveal(reveal.current, text, streaming);

  const components = useMemo(() => answerComponents(sources, onSource), [sources, onSource]);
  const plugins = useMemo(() => {
    const closeUp = () => (tree: TreeNode) => closeUpCitations(tree, sources);
    const cites = onSource && sources.length > 0 ? [closeUp] : [];
    // Read when a block renders, so that the blocks that stand still stay as they are.
    const isNew = (offset: number) => offset >= reveal.current.from;
    return (start: number) =>
      hasStreamed ? [...cites, () => (tree: TreeNode) => splitWords(tree, start, isNew)] : cites;
  }, [sources, onSource, hasStreamed]);

  return (
    <div className="answer markdown">
      <Markdown text={text} components={components} plugins={plugins} keepLines />
    </div>
  );
});

function answerComponents(sources: readonly string[], onSource?: (source: number) => void): MarkdownComponents {
  return {
    a({ node, href, children }) {
      // The way back from a footnote, which stands a few lines below its sign.
      if (node?.properties.dataFootnoteBackref !== undefined) return null;
      const source = citedSource(href, sources);
      if (source >= 0 && onSource) {
        return (
          <>
            {node && !isBareCitation(node) && children}
            <button
              type="button"
              className="chat-citation"
              data-source-number={source + 1}
              data-source-address={sources[source]}
              aria-label={`View source ${source + 1}`}
              onClick={() => onSource(source)}
            />
          </>
        );
      }
      // An answer with sources links to nothing else.
      const target = sources.length > 0 ? sources[source] : href;
      return <WebLink href={target}>{children}</WebLink>;
    },
    // Pictures of other sites are never loaded.
    img: ({ alt }) => (alt ? `[Image: ${alt}]` : '[Image]'),
    span: StreamWord,
  };
}

/** A word keeps the look of its first moment: drawn again it neither fades in anew nor jumps to its end. */
function StreamWord({ node, children }: ComponentProps<'span'> & ExtraProps) {
  const [isNew] = useState(node?.properties.dataNew !== undefined);
  return <span className={isNew ? 'chat-stream-word' : undefined}>{children}</span>;
}
