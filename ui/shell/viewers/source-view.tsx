import { useEffect, useState } from 'react';
import { failure } from '../bridge';
import { DelayedStatus } from '../kit/loading';
import { Markdown, type MarkdownComponents } from '../kit/markdown';
import { PreviewFrame, previewOrigin } from './preview-frame';
import { isSourceNumber } from './source-number';

interface FileSourceViewProps {
  url: string;
  kind?: string;
  close: () => void;
  /** Tab left the frame of a preview. */
  leavePreview: (backward: boolean) => void;
}

const MARKDOWN = ['md', 'markdown'];
const PAGES = ['html', 'svg'];
const hasPreview = (kind: string) => MARKDOWN.includes(kind) || PAGES.includes(kind);

/** A file as its text; Markdown and pages also as what they look like. */
export function FileSourceView({ url, kind = 'txt', close, leavePreview }: FileSourceViewProps) {
  const { text, error } = useText(url);
  const [mode, setMode] = useState<'preview' | 'source'>(hasPreview(kind) ? 'preview' : 'source');
  const origin = previewOrigin();

  if (error !== undefined) {
    return (
      <p className="viewer-note" role="alert">
        {error}
      </p>
    );
  }
  if (text === undefined) return <DelayedStatus className="viewer-note">Loading source…</DelayedStatus>;

  const body = () => {
    if (mode === 'source') {
      return (
        <pre className="source-text" tabIndex={0}>
          {text}
        </pre>
      );
    }
    if (MARKDOWN.includes(kind)) {
      return (
        <article className="source-document markdown" tabIndex={0}>
          <Markdown text={text} components={PLAIN_LINKS} skipHtml />
        </article>
      );
    }
    if (origin) return <PreviewFrame origin={origin} content={text} close={close} leave={leavePreview} />;
    return (
      <div className="blank">
        <p role="status">Interactive preview is not configured. You can inspect the source or download the file.</p>
        <button type="button" className="button" onClick={() => setMode('source')}>
          View source
        </button>
      </div>
    );
  };

  return (
    <section className="source-view" aria-label="File contents">
      {hasPreview(kind) && (
        <div className="viewer-tools">
          <div className="segments low" role="group" aria-label="File display">
            <button type="button" aria-pressed={mode === 'preview'} onClick={() => setMode('preview')}>
              Preview
            </button>
            <button type="button" aria-pressed={mode === 'source'} onClick={() => setMode('source')}>
              Source
            </button>
          </div>
        </div>
      )}
      {body()}
    </section>
  );
}

/** Whoever wrote the file chose its links and pictures; none of them leads anywhere from here. */
const PLAIN_LINKS: MarkdownComponents = {
  a: ({ children }) => {
    const words = String(children);
    // "40 m 2" would read as another measure.
    return <span>{isSourceNumber(words) && !words.includes('[') ? `[${words}]` : children}</span>;
  },
  img: () => <span>[External image omitted]</span>,
};

function useText(url: string): { text?: string; error?: string } {
  const [state, setState] = useState<{ url: string; text?: string; error?: string }>({ url });
  useEffect(() => {
    const request = new AbortController();
    const { signal } = request;
    const load = async () => {
      const answer = await fetch(url, { cache: 'no-store', signal });
      if (!answer.ok) throw new Error('The source could not be loaded.');
      const [, encoding] = /charset=([\w-]+)/.exec(answer.headers.get('content-type') ?? '') ?? [];
      return new TextDecoder(encoding).decode(await answer.arrayBuffer());
    };
    load().then(
      (text) => signal.aborted || setState({ url, text }),
      (error: unknown) => signal.aborted || setState({ url, error: failure(error) }),
    );
    return () => request.abort();
  }, [url]);
  return state.url === url ? state : {};
}
