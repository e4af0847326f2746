import { SmallIcon } from '@varnok/shell/kit/icon';
import { AppMark } from '../apps/app-mark';
import type { LinkedAppItem } from '../apps/linked-items';
import { MarkdownLink } from './markdown-link';
import './app-sources.css';

/** Pages and issues that an answer rests on. */
export function AppSourceCards(props: { sources: readonly LinkedAppItem[]; directory: string | undefined }) {
  const { sources, directory } = props;
  return (
    <ul className="app-sources" aria-label="App sources">
      {sources.map((source) => (
        <li key={source.url}>
          <MarkdownLink directory={directory} href={source.url}>
            {source.state ? (
              <i className="app-source-state" data-state={source.state}>
                {source.state === 'completed' && <SmallIcon n="check" s={10} />}
                {source.state === 'canceled' && <SmallIcon n="x" s={10} />}
              </i>
            ) : (
              <span className="app-tile">
                <AppMark id={source.app} />
              </span>
            )}
            <span className="cut">{source.title}</span>
            <SmallIcon n="external-link" s={14} />
          </MarkdownLink>
        </li>
      ))}
    </ul>
  );
}
