import {
  closeSearchPanel,
  findNext,
  findPrevious,
  getSearchQuery,
  replaceAll,
  replaceNext,
  SearchQuery,
  search,
  setSearchQuery,
} from '@codemirror/search';
import type { EditorState } from '@codemirror/state';
import type { EditorView, Panel } from '@codemirror/view';
import { Icon } from '@varnok/shell/kit/icon';
import { createRoot } from 'react-dom/client';

/** Finding and replacing in the editor, in the product's own controls. */
export const findPanel = search({
  top: true,
  literal: true,
  createPanel(view): Panel {
    const dom = document.createElement('div');
    const root = createRoot(dom);
    let timer: ReturnType<typeof setTimeout> | undefined;
    const draw = () => {
      clearTimeout(timer);
      const query = getSearchQuery(view.state);
      root.render(<FindBar view={view} query={query} hasResults={hasResults(view.state, query)} />);
    };
    draw();
    return {
      dom,
      top: true,
      mount: () => {
        // Drawn in the next moment, and then already wanted.
        requestAnimationFrame(() => dom.querySelector<HTMLInputElement>('[main-field]')?.select());
      },
      update: ({ transactions, docChanged }) => {
        if (transactions.some(({ effects }) => effects.some((effect) => effect.is(setSearchQuery)))) draw();
        else if (docChanged) {
          // A search through a long text must not hold up the typing in it.
          clearTimeout(timer);
          timer = setTimeout(draw, PAUSE_MS);
        }
      },
      destroy: () => {
        clearTimeout(timer);
        // React must not end a tree while it draws another one.
        setTimeout(() => root.unmount());
      },
    };
  },
});

const PAUSE_MS = 300;

function hasResults(state: EditorState, query: SearchQuery): boolean {
  return query.valid && !query.getCursor(state).next().done;
}

const SWITCHES = [
  { field: 'caseSensitive', label: 'Match case', sign: 'Aa' },
  { field: 'wholeWord', label: 'Whole word', sign: 'ab' },
  { field: 'regexp', label: 'Regular expression', sign: '.*' },
] as const;

function FindBar({ view, query, hasResults }: { view: EditorView; query: SearchQuery; hasResults: boolean }) {
  const change = (values: Partial<SearchQuery>) => {
    const { search: text, replace, caseSensitive, wholeWord, regexp } = query;
    const next = { search: text, replace, caseSensitive, wholeWord, regexp, ...values };
    // Elsewhere than in an expression "\n" is what stands there, as in the path of a file.
    view.dispatch({ effects: setSearchQuery.of(new SearchQuery({ ...next, literal: !next.regexp })) });
  };
  const close = () => {
    closeSearchPanel(view);
    view.focus();
  };
  const button = (label: string, icon: 'chevron-up' | 'chevron-down' | 'x', run: () => void) => (
    <button type="button" className="icon-button" aria-label={label} data-tooltip={label} onClick={run}>
      <Icon name={icon} />
    </button>
  );
  return (
    <div
      className="editor-find"
      role="search"
      // Enter chooses a word of an input method first, and Escape drops it.
      onKeyDownCapture={(event) => event.nativeEvent.isComposing && event.stopPropagation()}
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return;
        event.preventDefault();
        close();
      }}
    >
      <label className="search">
        <Icon name="search" />
        <input
          {...{ 'main-field': 'true' }}
          placeholder="Find"
          aria-label="Find"
          value={query.search}
          onChange={(event) => change({ search: event.target.value })}
          onKeyDown={(event) => {
            if (event.key !== 'Enter') return;
            event.preventDefault();
            (event.shiftKey ? findPrevious : findNext)(view);
          }}
        />
        <span className="editor-find-none" role="status">
          {query.search !== '' && !hasResults && 'No results'}
        </span>
        {SWITCHES.map(({ field, label, sign }) => (
          <button
            key={field}
            type="button"
            aria-label={label}
            data-tooltip={label}
            aria-pressed={query[field]}
            onClick={() => change({ [field]: !query[field] })}
          >
            {sign}
          </button>
        ))}
      </label>
      {button('Previous result', 'chevron-up', () => findPrevious(view))}
      {button('Next result', 'chevron-down', () => findNext(view))}
      {button('Close search', 'x', close)}
      {!view.state.readOnly && (
        <>
          <label className="search">
            <Icon name="replace" />
            <input
              placeholder="Replace"
              aria-label="Replace"
              value={query.replace}
              onChange={(event) => change({ replace: event.target.value })}
              onKeyDown={(event) => {
                if (event.key !== 'Enter') return;
                event.preventDefault();
                replaceNext(view);
              }}
            />
          </label>
          <button type="button" className="chip" onClick={() => replaceNext(view)}>
            Replace
          </button>
          <button type="button" className="chip" onClick={() => replaceAll(view)}>
            All
          </button>
        </>
      )}
    </div>
  );
}
