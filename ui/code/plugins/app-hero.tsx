import type { AppCapabilities, AppRecord } from '@varnok/desktop/shared/code-records';
import { Icon } from '@varnok/shell/kit/icon';
import { Skeleton } from '@varnok/shell/kit/loading';
import { useNewestAnswer } from '@varnok/shell/lib/newest-answer';
import { type ReactNode, useCallback, useEffect, useState } from 'react';
import { AppMark } from '../apps/app-mark';
import { appAccentColor, knownAppAccentColor } from '../apps/logo-color';

/** The colour of an app, once it is known. `ask` starts finding it out. */
export function useAppAccent(logo: string | null | undefined) {
  const source = logo ?? undefined;
  const [found, setFound] = useState<{ source: string; color: string | undefined }>();
  const ask = useCallback(() => {
    if (source) void appAccentColor(source).then((color) => setFound({ source, color }));
  }, [source]);
  const accent = found && found.source === source ? found.color : knownAppAccentColor(source);
  return { accent, ask };
}

interface AppHeroProps {
  app: AppRecord;
  /** Absent while they load. */
  capabilities: AppCapabilities | 'unavailable' | undefined;
  isWaiting?: boolean;
  children: ReactNode;
}

/** One app in front, in its own colour, with what one could ask of it. */
export function AppHero({ app, capabilities, isWaiting, children }: AppHeroProps) {
  const { accent, ask } = useAppAccent(app.logo);
  useEffect(ask, [ask]);
  const examples = capabilities === 'unavailable' ? [] : capabilities?.examples;
  return (
    <section className="hero" data-waiting={isWaiting ? '' : undefined} style={accentStyle(accent)}>
      <div>
        <span className="app-tile large">
          <AppMark id={app.id} logo={app.logo} eager />
        </span>
        <h2>{app.name}</h2>
        {children}
      </div>
      {!examples && <Skeleton label="Loading example requests" shape="prompts" rows={3} className="prompts" />}
      {examples && examples.length > 0 && <AppExamplePrompts app={app} examples={examples} />}
    </section>
  );
}

export const accentStyle = (accent: string | undefined) => (accent ? { '--accent': accent } : undefined) as object;

/** Milliseconds that a copied example is marked. */
const MARKED = 1600;

function AppExamplePrompts({ app, examples }: { app: AppRecord; examples: AppCapabilities['examples'] }) {
  const [result, setResult] = useState<{ title: string; isCopied: boolean }>();
  const begin = useNewestAnswer();
  const copy = async (title: string) => {
    const isNewest = begin();
    setResult(undefined);
    const isCopied = await navigator.clipboard.writeText(title).then(
      () => true,
      () => false,
    );
    if (!isNewest()) return;
    setResult({ title, isCopied });
    if (isCopied) setTimeout(() => isNewest() && setResult(undefined), MARKED);
  };
  return (
    <section className="prompts" aria-label="Example requests">
      <strong>Try asking Code</strong>
      {examples.map(({ title }) => (
        <button
          key={title}
          type="button"
          className="row"
          aria-label={`Copy example: ${title}`}
          onClick={() => void copy(title)}
        >
          {result?.isCopied && result.title === title ? (
            <Icon name="check" className="copied" />
          ) : (
            <AppMark id={app.id} logo={app.logo} />
          )}
          <span className="cut" data-tooltip={title} data-tooltip-overflow="">
            {title}
          </span>
        </button>
      ))}
      <p role="status" className={result && !result.isCopied ? 'note' : 'unseen'}>
        {result && (result.isCopied ? 'Copied to clipboard.' : 'Couldn’t copy. Try again.')}
      </p>
    </section>
  );
}
