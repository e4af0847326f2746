/*
 * Puts the Plugins page together: a header that changes with the view, and below it the apps, the
 * skills, the library or one skill. One Shown object holds the whole navigation, and the current
 * view is derived from it rather than stored. A copy of it outside the component survives
 * unmounting and is taken up again for the same opening. Handlers that lead to another view call
 * leaveTo before show, so that useKeptPlaces can note the scroll position and the focus while the
 * old view is still there.
 */
import type { FeaturedSkill, SkillRecord } from '@varnok/desktop/shared/code-records';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { AppsTab, type OpenApp } from './apps-tab';
import { BackButton, PluginsSearchField, type PluginsTab, PluginsTabPill } from './plugins-bar';
import { type OpenSkill, SkillDetail } from './skill-detail';
import { SkillLibrary } from './skill-library';
import { appearanceOf, type LibraryKind } from './skill-lists';
import { SkillsTab } from './skills-tab';
import { useSkillSearch, useSkills } from './use-skills';
import './plugins-page.css';

interface PluginsPageProps {
  /** Tells one opening of the page from the next. */
  opening: string;
  folder: string;
  /** The folder is a project, which can have skills for itself. */
  projectSkills: boolean;
  startAppSession: (app: { id: string; name: string }) => Promise<unknown>;
  startSkillSession: () => Promise<unknown>;
  /** The app to show first. */
  initialApp?: string;
  /** Signs in to that app again at once. */
  reconnects: boolean;
  onReconnectStarted: () => void;
}

/** What the page shows, and what is searched there. */
interface Shown {
  tab: PluginsTab;
  app?: OpenApp;
  query: string;
  kind: LibraryKind;
  /**
   * Undefined means that the library is closed; an empty text means that it is open with nothing
   * searched.
   */
  libraryQuery?: string;
  skill?: OpenSkill;
}

/** The user may look at another product meanwhile. */
let left: { opening: string; shown: Shown } | undefined;

const LIBRARY_NAMES = { mine: 'Your skills', detected: 'Detected skills' };

/** Apps and skills: what agents may use beyond the project. */
export function PluginsPage(props: PluginsPageProps) {
  const { opening, folder, projectSkills, startAppSession, startSkillSession, initialApp, reconnects } = props;
  const project = projectSkills ? folder : undefined;
  const [shown, setShown] = useState((): Shown => {
    // The kept state wins over initialApp, so coming back within one opening doesn't jump to that
    // app again.
    if (left?.opening === opening) return left.shown;
    return { tab: 'apps', app: initialApp === undefined ? undefined : { id: initialApp }, query: '', kind: 'mine' };
  });
  // Saved after every change, so nothing has to be done when the page goes away.
  useEffect(() => {
    left = { opening, shown };
  }, [opening, shown]);
  const show = (change: Partial<Shown>) => setShown((last) => ({ ...last, ...change }));
  const { tab, app, query, kind, libraryQuery, skill } = shown;
  const skills = useSkills(folder);
  // One query serves both tabs. The hook has to run on each render, so on the apps tab it gets an
  // empty text instead of being skipped.
  const search = useSkillSearch(folder, tab === 'skills' ? query : '');

  const isLibrary = libraryQuery !== undefined;
  // An open skill goes before the library. Opened from there, it leaves libraryQuery set, so
  // clearing the skill gives 'library' again rather than 'skills'.
  const view = tab === 'apps' ? (app ? 'app' : 'apps') : skill ? 'skill' : isLibrary ? 'library' : 'skills';
  const { scroller, leaveTo, toTop } = useKeptPlaces(view);

  const openSkill = (opened: SkillRecord) => {
    leaveTo('skill');
    // The featured skills may not be there yet; the appearance is then looked up in an empty list.
    show({ skill: { skill: opened, appearance: appearanceOf(opened, skills.featured ?? []) } });
  };
  const openHit = (hit: FeaturedSkill) => {
    leaveTo('skill');
    show({ skill: { hit } });
  };

  return (
    <main className="plugins">
      <header className="code-header">
        <div className="column">
          {view === 'apps' || view === 'skills' ? (
            <>
              <PluginsTabPill
                tab={tab}
                choose={(next) => {
                  // Without a next view, the place kept for the other tab isn't cleared, and no
                  // focus is noted for this one.
                  leaveTo();
                  show({ tab: next });
                }}
              />
              <span className="space" />
              <PluginsSearchField
                value={query}
                change={(text) => {
                  show({ query: text });
                  toTop();
                }}
                isLoading={search?.isPending}
              />
            </>
          ) : view === 'app' ? (
            <BackButton label="Apps" back={() => show({ app: undefined })} />
          ) : view === 'skill' ? (
            <BackButton
              label={isLibrary ? LIBRARY_NAMES[kind] : 'Skills'}
              back={() => {
                // Going back needs no leaveTo: the place of the view returned to was noted on the
                // way in.
                show({ skill: undefined });
                void skills.reload();
              }}
            />
          ) : (
            <>
              <BackButton label="Skills" back={() => show({ libraryQuery: undefined })} />
              <span className="space" />
              <PluginsSearchField
                value={libraryQuery ?? ''}
                change={(text) => {
                  // This text is also the key of the library, so each change mounts it afresh,
                  // without its earlier state.
                  show({ libraryQuery: text });
                  toTop();
                }}
                label="Search by name or folder"
              />
            </>
          )}
        </div>
      </header>
      <div ref={scroller} className="scroll-page">
        <div className="column">
          {/* What is left keeps its place, its texts and what it has loaded. */}
          <div hidden={tab !== 'apps'}>
            <AppsTab
              folder={folder}
              query={query}
              detail={app}
              setDetail={(next) => {
                if (!app) leaveTo('app');
                show({ app: next });
              }}
              startSession={startAppSession}
              reconnects={reconnects}
              onReconnectStarted={props.onReconnectStarted}
            />
          </div>
          <div hidden={view !== 'skills'}>
            <SkillsTab
              folder={folder}
              project={project}
              skills={skills}
              query={query}
              search={search}
              kind={kind}
              setKind={(next) => show({ kind: next })}
              startSession={startSkillSession}
              openSkill={openSkill}
              openHit={openHit}
              openLibrary={() => {
                leaveTo('library');
                show({ libraryQuery: '' });
              }}
            />
          </div>
          {isLibrary && (
            <div hidden={view !== 'library'}>
              <SkillLibrary
                key={libraryQuery}
                folder={folder}
                kind={kind}
                skills={skills}
                query={libraryQuery}
                open={openSkill}
              />
            </div>
          )}
          {view === 'skill' && skill && <SkillDetail folder={folder} project={project} open={skill} skills={skills} />}
        </div>
      </div>
    </main>
  );
}

/** Each view is found again where it was left, with the focus on what led away. */
function useKeptPlaces(view: string) {
  const scroller = useRef<HTMLDivElement>(null);
  // A ref, because noting a place must not cause a render.
  const places = useRef(new Map<string, { top: number; focused?: Element | null }>());
  // Runs before the browser paints, so the view isn't seen at the wrong position first. If the
  // skills were left at 480 for a skill, the skill starts at 0 with the focus on its back button,
  // and the return finds 480 and the card again.
  useLayoutEffect(() => {
    const { top = 0, focused } = places.current.get(view) ?? {};
    const { current } = scroller;
    if (current) current.scrollTop = top;
    // This works because the lists are hidden rather than unmounted, so the noted element is still
    // in the document.
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true });
    else if (top === 0) current?.parentElement?.querySelector<HTMLElement>('.back')?.focus({ preventScroll: true });
    // What led away may be out of use while the apps are read again.
    if (document.activeElement !== document.body) return;
    // Reached when nothing has taken the focus. The back button or the chosen tab gets it, so the
    // keyboard isn't left on the body.
    current?.parentElement?.querySelector<HTMLElement>('.back, [aria-selected="true"]')?.focus({ preventScroll: true });
  }, [view]);
  return {
    scroller,
    toTop: () => scroller.current?.scrollTo(0, 0),
    /** The next view begins at its top; a tab, without one, where it was. */
    leaveTo(next?: string) {
      const top = scroller.current?.scrollTop ?? 0;
      // Reads the live page, so it must run before the state changes. The place is filed under the
      // view of the current render, the one being left.
      places.current.set(view, { top, focused: next === undefined ? undefined : document.activeElement });
      if (next !== undefined) places.current.delete(next);
    },
  };
}
