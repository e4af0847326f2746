/*
 * Draws the Code sidebar from the workspace's conversation entries, which it shows twice: grouped
 * under their project folders and as one flat list. Both lists build their rows with the same
 * helper, which also tells a row whether its conversation appears in the other list. A search that
 * isn't blank removes the Projects part and fills the flat list with matches, archived ones
 * included. Which folders are folded is read from storage at mount and written back on each
 * change, and a clock that ticks once a minute keeps the ages current.
 */
import type { ConversationEntry } from '@varnok/desktop/shared/code-records';
import { folderName } from '@varnok/shell/bridge';
import { Icon } from '@varnok/shell/kit/icon';
import { SearchField } from '@varnok/shell/kit/search-field';
import { UsageRing } from '@varnok/shell/sidebar/usage-ring';
import { useKeptFocus } from '@varnok/shell/sidebar/use-kept-focus';
import { memo, type ReactNode, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { writeAfter } from '../composer/dock-place';
import { PluginsNavButton } from '../plugins/plugins-button';
import { useClosingByEscape } from '../workspace/closing-keys';
import { currentPlace } from '../workspace/current-session';
import { useWorkspace, useWorkspaceState } from '../workspace/workspace';
import { readFoldedFolders, storeFoldedFolders } from '../workspace/workspace-storage';
import { AccountPopover } from './account-popover';
import { FolderRow } from './folder-row';
import { relativeAge, searchConversations, sessionsByProject, uniqueConversations } from './session-labels';
import { SessionRow } from './session-row';
import './workspace-sidebar.css';

/**
 * Both the first length of the flat list and the step of "Show more". With 12 rows the limit goes
 * 5, 10, 15; at 15 all 12 are drawn and the button is gone.
 */
const FIRST_SHOWN = 5;
const NO_SESSIONS: readonly ConversationEntry[] = [];

/** Projects and conversations. Only lists and the open place concern it; each row follows its own session. */
export const WorkspaceSidebar = memo(function WorkspaceSidebar({
  user,
}: {
  user: { name: string; image: string | null };
}) {
  const { store, conversations } = useWorkspace();
  const folders = useWorkspaceState((state) => state.folders);
  const entries = useWorkspaceState((state) => state.conversations);
  const archived = useWorkspaceState((state) => state.archived);
  const starting = useWorkspaceState((state) => state.starting);
  const page = useWorkspaceState((state) => state.page);
  const usage = useWorkspaceState((state) => state.usage);
  const openFolder = useWorkspaceState((state) => currentPlace(state).folder);
  // Null while a page is open, so no row is marked as current then.
  const openSession = useWorkspaceState((state) => (state.page ? null : state.active.session));
  const now = useMinutes();
  useKeptFocus();

  const [query, setQuery] = useState('');
  const [shown, setShown] = useState(FIRST_SHOWN);
  const [folded, setFolded] = useState(readFoldedFolders);
  // Works from the last list and not from folded, so the callback needs no dependencies and keeps
  // its identity between renders. With ['a', 'b'], fold('a') leaves ['b']; a second call gives
  // ['b', 'a'].
  const fold = useCallback((folder: string) => {
    setFolded((last) => {
      const next = last.includes(folder) ? last.filter((other) => other !== folder) : [...last, folder];
      storeFoldedFolders(next);
      return next;
    });
  }, []);

  // Undefined folders are not yet known, while an empty list is a real answer and shows "No
  // folders yet."
  const ready = !starting && folders !== undefined;
  // Both views depend on entries alone, so typing in the search or a tick of the clock doesn't
  // work them out again.
  const rows = useMemo(() => uniqueConversations(entries), [entries]);
  const projects = useMemo(() => sessionsByProject(entries), [entries]);
  const isSearch = query.trim() !== '';
  // Matches are not cut to the shown limit. The marks are read at render without a subscription,
  // so a change to them alone doesn't redraw the sidebar.
  const found = isSearch
    ? searchConversations([...rows, ...archived], query, store.getState().marks)
    : rows.slice(0, shown);

  const row = (entry: ConversationEntry, context: 'project' | 'history') => {
    // A standalone entry has no project; others fall back to their directory. Take an entry with
    // no project and directory '/a/b', with '/a/b' among the folders: inBoth is true for both of
    // its rows. Its history row also has inTree true, until that folder is folded or a search
    // hides the tree. The project row never has inTree.
    const project = entry.standalone ? undefined : (entry.project ?? entry.directory);
    const inBoth = project !== undefined && !entry.archived && folders?.includes(project) === true;
    const isHistory = context === 'history';
    return (
      <SessionRow
        key={entry.id}
        entry={entry}
        context={context}
        current={entry.id === openSession && entry.directory === openFolder}
        inBoth={inBoth}
        inTree={isHistory && inBoth && !isSearch && !folded.includes(project)}
        age={entry.archived ? 'Archived' : relativeAge(entry.activityAt, now)}
        projectName={isHistory && project ? folderName(project) : undefined}
      />
    );
  };

  return (
    <aside className="code-side" aria-label="Code">
      <nav aria-label="Code">
        <button
          type="button"
          className="row"
          disabled={!ready}
          onClick={() => void writeAfter(conversations.createAnywhere())}
        >
          <Icon name="square-pen" />
          <span className="cut">New session</span>
        </button>
        <SessionSearch query={query} setQuery={setQuery} />
        <PluginsNavButton active={page === 'skills'} open={store.openPlugins} />
      </nav>

      <div className="code-side-lists">
        {!isSearch && (
          <nav aria-label="Projects">
            <h2 className="heading">
              Projects
              <button
                type="button"
                className="icon-button"
                aria-label="Open folder"
                data-tooltip="Open folder"
                onClick={() => void writeAfter(conversations.addFolder())}
              >
                <Icon name="folder-plus" />
              </button>
            </h2>
            {folders?.length === 0 && <p className="code-side-none">No folders yet.</p>}
            {folders?.map((folder) => {
              const sessions = projects.get(folder) ?? NO_SESSIONS;
              // Storage lists the folded folders, not the open ones, so a newly added folder
              // starts expanded.
              const expanded = !folded.includes(folder);
              return (
                <section key={folder}>
                  <FolderRow folder={folder} sessions={sessions.length} expanded={expanded} fold={fold} ready={ready} />
                  <Folding expanded={expanded}>
                    {sessions.map((entry) => row(entry, 'project'))}
                    {ready && sessions.length === 0 && <p className="code-side-none">No sessions yet.</p>}
                  </Folding>
                </section>
              );
            })}
          </nav>
        )}
        <nav aria-label="Conversations" data-search-keeps="">
          <h2 className="heading">Conversations</h2>
          {found.map((entry) => row(entry, 'history'))}
          {isSearch && found.length === 0 && <p className="code-side-none">No sessions found.</p>}
          {!isSearch && rows.length > shown && (
            <button type="button" className="row code-side-more" onClick={() => setShown(shown + FIRST_SHOWN)}>
              Show more
            </button>
          )}
        </nav>
      </div>

      <footer>
        <AccountPopover name={user.name} image={user.image} />
        {usage?.enabled && <UsageRing usage={usage} />}
      </footer>
    </aside>
  );
});

/** Folded sessions stay in the page, out of reach. */
function Folding({ expanded, children }: { expanded: boolean; children: ReactNode }) {
  // The children are rendered in either state, so rows keep their own state through a fold. While
  // folded, inert keeps focus and clicks away from them.
  return (
    <div className="code-side-fold" data-folded={expanded ? undefined : ''} inert={!expanded}>
      <div>{children}</div>
    </div>
  );
}

function SessionSearch({ query, setQuery }: { query: string; setQuery: (query: string) => void }) {
  const field = useRef<HTMLInputElement>(null);
  // Spaces alone count as used here, though the sidebar doesn't search for them, so Escape and a
  // click elsewhere clear them too.
  const isUsed = query !== '';
  useClosingByEscape(isUsed, () => setQuery(''));

  // A click elsewhere is the end of the search, unless it goes to what was found.
  useEffect(() => {
    // Listens only while there is text. The effect depends on isUsed and not on query, so further
    // typing doesn't attach the listener again.
    if (!isUsed) return;
    const clicked = ({ target }: Event) => {
      // Clicks inside the field's own label are part of the search. The next check spares the
      // Conversations list, which carries data-search-keeps, and anything within a .menu, so a
      // result can be used without losing the query.
      if (!(target instanceof Element) || field.current?.closest('label')?.contains(target)) return;
      if (!target.closest('[data-search-keeps], .menu')) setQuery('');
    };
    // Capturing on window hears the click even if an element below stops it. Removal must pass the
    // same true, or the listener would stay attached.
    window.addEventListener('click', clicked, true);
    return () => window.removeEventListener('click', clicked, true);
  }, [isUsed, setQuery]);

  return <SearchField ref={field} label="Search sessions" value={query} change={setQuery} clearOnEscape />;
}

const MINUTE = 60_000;

/** The time, once a minute. */
function useMinutes(): number {
  // Between ticks this value trails the real clock, by up to a minute or so, and relativeAge may
  // therefore be given an activityAt later than now.
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), MINUTE);
    return () => clearInterval(timer);
  }, []);
  return now;
}
