import type { RecentApp } from '@varnok/desktop/shared/desktop-records';
import { Icon } from '@varnok/shell/kit/icon';
import { LoadingSignal } from '@varnok/shell/kit/loading';
import { SearchField } from '@varnok/shell/kit/search-field';
import { CanvasMark, ComputerMark } from '@varnok/shell/kit/token-marks';
import { stepFocus } from '@varnok/shell/lib/step-focus';
import { type KeyboardEvent, type ReactNode, useRef, useState } from 'react';
import { AppMark } from '../../apps/app-mark';
import type { AppMention } from '../../message/composer-tokens';
import { type CodeList, useConnectedApps, useSkills } from '../use-code-lists';

interface AddPopoverProps {
  folder: string;
  /** The application whose window an appshot would show. */
  recent?: RecentApp;
  attachRecent: (id: number) => void;
  /** Opens the file chooser. */
  pick: () => void;
  choose: (skill: { id: string; name: string; path: string }) => void;
  chooseApp?: (app: AppMention) => void;
  goal?: () => void;
  computer?: () => void;
  canvas?: () => void;
  close: () => void;
}

export function AddToMessagePopover(props: AddPopoverProps) {
  const { folder, recent, attachRecent, pick, choose, chooseApp, goal, computer, canvas, close } = props;
  const [search, setSearch] = useState('');
  const field = useRef<HTMLInputElement>(null);
  const options = useRef<HTMLDivElement>(null);
  const skills = useSkills(folder, true);
  const apps = useConnectedApps(folder, chooseApp !== undefined);

  const query = search.trim().toLowerCase();
  const found = <T extends { name: string }>(list: CodeList<T>) =>
    Array.isArray(list) ? list.filter(({ name }) => name.toLowerCase().includes(query)) : [];
  const foundApps = found(apps);
  const foundSkills = found(skills);
  const showsApps = chooseApp && (query === '' || !Array.isArray(apps) || foundApps.length > 0);
  const showsSkills = query === '' || !Array.isArray(skills) || foundSkills.length > 0;

  const searchFor = (text: string) => {
    setSearch(text);
    options.current?.scrollTo({ top: 0 });
  };
  const act = (work: () => void) => () => {
    close();
    work();
  };

  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    if (event.nativeEvent.isComposing) return;
    const rows = Array.from(event.currentTarget.querySelectorAll<HTMLElement>('.row'));
    if (event.key === 'Escape') {
      event.stopPropagation();
      close();
    } else if (event.key === 'Enter' && document.activeElement === field.current && query !== '') {
      rows[0]?.click();
    } else if (!stepFocus([field.current, ...rows], event.key)) {
      return;
    }
    event.preventDefault();
  };

  return (
    <div className="popover offers add-popover" role="dialog" aria-label="Add to message" onKeyDown={onKeyDown}>
      <SearchField ref={field} label="Search apps and skills" autoFocus value={search} change={searchFor} />
      <div className="add-options" ref={options}>
        {query === '' && (
          <section>
            <Row mark={<Icon name="paperclip" />} name="Add images and files" onClick={act(pick)} />
            {recent && (
              <Row
                mark={
                  recent.icon ? (
                    <img className="token-mark" src={`data:image/png;base64,${recent.icon}`} alt="" />
                  ) : (
                    <Icon name="app-window" />
                  )
                }
                name={`Attach ${recent.app}`}
                onClick={act(() => attachRecent(recent.id))}
              />
            )}
            {goal && <Row mark={<Icon name="mountain-flag" />} name="Set a goal" onClick={act(goal)} />}
            {computer && <Row mark={<ComputerMark />} name="Computer" onClick={act(computer)} />}
            {canvas && <Row mark={<CanvasMark />} name="Canvas" onClick={act(canvas)} />}
          </section>
        )}
        {showsApps && (
          <OfferSection
            title="Connected apps"
            list={apps}
            loading="Loading connected apps"
            failed="Couldn’t load apps. Reopen this panel to retry."
            none="No connected apps."
          >
            {foundApps.map(({ id, name, description, logo }) => (
              <Row
                key={id}
                mark={<AppMark id={id} logo={logo} />}
                name={<strong>{name}</strong>}
                detail={description}
                onClick={act(() => chooseApp({ id, name }))}
              />
            ))}
          </OfferSection>
        )}
        {showsSkills && (
          <OfferSection
            title="Skills"
            list={skills}
            loading="Loading skills"
            failed="Couldn’t load skills. Reopen this panel to retry."
            none="No skills available."
          >
            {foundSkills.map(({ id, name, path, description }) => (
              <Row
                key={path}
                mark={<Icon name="toolbox" />}
                name={<strong>{name}</strong>}
                detail={description}
                onClick={act(() => choose({ id, name, path }))}
              />
            ))}
          </OfferSection>
        )}
        {!showsApps && !showsSkills && (
          <p className="offers-note" role="status">
            No matching apps or skills.
          </p>
        )}
      </div>
    </div>
  );
}

interface RowProps {
  mark: ReactNode;
  name: ReactNode;
  detail?: string;
  onClick: () => void;
}

function Row({ mark, name, detail, onClick }: RowProps) {
  return (
    <button type="button" className="row" onClick={onClick}>
      {mark}
      <span className="cut">
        {name}
        {detail && <small>{detail}</small>}
      </span>
    </button>
  );
}

interface OfferSectionProps {
  title: string;
  list: CodeList<unknown>;
  loading: string;
  failed: string;
  none: string;
  children: ReactNode[];
}

function OfferSection({ title, list, loading, failed, none, children }: OfferSectionProps) {
  return (
    <section aria-label={title}>
      <h3 className="heading">{title}</h3>
      {list === undefined ? (
        <LoadingSignal className="offers-note" label={loading} />
      ) : children.length > 0 ? (
        children
      ) : (
        <p className="offers-note" role="status">
          {list === 'error' ? failed : none}
        </p>
      )}
    </section>
  );
}
