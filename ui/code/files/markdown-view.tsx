import { desktop } from '@varnok/shell/bridge';
import { baseName, localFileUrl } from '@varnok/shell/files/file-paths';
import { Skeleton } from '@varnok/shell/kit/loading';
import { Markdown, type MarkdownComponents } from '@varnok/shell/kit/markdown';
import { sendWindowEvent } from '@varnok/shell/lib/window-events';
import { type MouseEvent, type Ref, useEffect, useMemo, useRef, useState } from 'react';
import { isWebLink, linkedElement, linkedFile } from './document-links';
import { useLeftPlace } from './left-places';
import { linkedPlace } from './link-path';
import { readFailure } from './text-sync';

interface MarkdownFileViewProps {
  article?: Ref<HTMLElement>;
  file: string;
  /** When it was changed last; a new time reads it again. */
  modified: number;
  /** Its tab is in front. */
  active: boolean;
  openURL: (url: string) => void;
}

/** Parsing takes about 2 ms a kilobyte, in which nothing else happens. */
const LONGEST = 500_000;

export function MarkdownFileView({ article, file, modified, active, openURL }: MarkdownFileViewProps) {
  const [text, setText] = useState<string>();
  const [error, setError] = useState<string>();
  const scroller = useRef<HTMLDivElement>(null);
  useLeftPlace(scroller, file, active && text !== undefined);
  const isRead = useRef(false);
  useEffect(() => {
    let isWanted = true;
    desktop.files.readText(file).then(
      (read) => {
        if (!isWanted) return;
        isRead.current = true;
        setText(read.text);
        setError(undefined);
      },
      // What was read before is still good to look at.
      (reason: unknown) => isWanted && !isRead.current && setError(readFailure(reason)),
    );
    return () => {
      isWanted = false;
    };
  }, [file, modified]);
  const components = useMemo(() => componentsFor(file, openURL), [file, openURL]);

  if (error !== undefined) {
    return (
      <p className="file-note" role="alert">
        {error}
      </p>
    );
  }
  if (text === undefined) {
    return <Skeleton className="file-skeleton" label="Opening Markdown" shape="document" rows={4} />;
  }
  if (text.length > LONGEST) {
    return <p className="file-note">This text is too large for a preview. Choose “Edit” to read it.</p>;
  }
  return (
    <div ref={scroller} className="panel-scroll" tabIndex={0}>
      <article ref={article} className="file-reading markdown">
        <Markdown text={text} components={components} plugins={keepPictureSources} skipHtml />
      </article>
    </div>
  );
}

function componentsFor(file: string, openURL: (url: string) => void): MarkdownComponents {
  const follow = (event: MouseEvent<HTMLElement>, link: string) => {
    const isWeb = isWebLink(link);
    // The window hands it to the system's browser.
    if (isWeb && (event.ctrlKey || event.metaKey || event.shiftKey)) return;
    event.preventDefault();
    if (link === '' || link.startsWith('#')) {
      const area = event.currentTarget.closest('article');
      if (area) linkedElement(area, link)?.scrollIntoView();
      return;
    }
    const path = isWeb ? undefined : linkedFile(file, link);
    if (isWeb) openURL(link);
    else if (path) sendWindowEvent('varnok:open-file', linkedPlace(path, link));
  };
  return {
    a: ({ node: _, href = '', ...props }) => <a {...props} href={href} onClick={(event) => follow(event, href)} />,
    img: ({ node, alt = '' }) => {
      const source = String(node?.properties.dataSource ?? '');
      // The page never loads pictures of other sites.
      if (isWebLink(source)) {
        return (
          <a href={source} onClick={(event) => follow(event, source)}>
            {alt || baseName(source)}
          </a>
        );
      }
      const path = source.startsWith('data:') ? undefined : linkedFile(file, source);
      return path === undefined ? <img src={source} alt={alt} /> : <LocalPicture key={path} path={path} alt={alt} />;
    },
  };
}

/** Shown anew whenever it changes. */
function LocalPicture({ path, alt }: { path: string; alt: string }) {
  // The page would take an earlier picture of the same address out of its memory.
  const [read, setRead] = useState(Date.now);
  useEffect(() => desktop.files.watch(path, () => setRead(Date.now())), [path]);
  return <img src={localFileUrl(path, read)} alt={alt} />;
}

interface TreeNode {
  type: string;
  tagName?: string;
  properties?: Record<string, unknown>;
  children?: TreeNode[];
}

/** Addresses are cleaned later, which takes away pictures that stand in the text itself. */
const pictureSources = () => (tree: TreeNode) => {
  const visit = (node: TreeNode) => {
    if (node.tagName === 'img' && node.properties) node.properties.dataSource = node.properties.src;
    for (const child of node.children ?? []) visit(child);
  };
  visit(tree);
};
const plugins = [pictureSources];
const keepPictureSources = () => plugins;
