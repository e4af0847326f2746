import type { CanvasSummary } from '@varnok/desktop/shared/canvas-records';
import { normalizeAddress } from '@varnok/desktop/shared/web-address';
import { desktop } from '@varnok/shell/bridge';
import { baseName } from '@varnok/shell/files/file-paths';
import { Icon, type IconName } from '@varnok/shell/kit/icon';
import { CanvasMark } from '@varnok/shell/kit/token-marks';
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { useUnsentText } from '../drafts/unsent';
import type { FileMatch } from '../records/code-queries';
import { counted } from '../steps/step-texts';
import type { TabContent, TabKind } from '../workspace/panel-tabs';
import { displayUrl, mayBeFileName, recentBrowserPages } from '../workspace/web-addresses';
import { FileResults, isWebPage, PanelSearch, useFileEntry } from './files-tab';
import './launch-page.css';

/** Something that runs or is open in the folder. */
export interface BackgroundItem {
  icon: IconName;
  label: string;
  /** A word or two. */
  state: string;
  running?: boolean;
  /** Leads to it. */
  open?: () => void;
}

interface LaunchPageProps {
  /** Of the tab. */
  id: string;
  folder: string;
  canvasFolder: string;
  open: (tab: TabContent) => void;
  openURL: (url: string) => void;
  openFile: (uri: string) => void;
  background: readonly BackgroundItem[];
  active: boolean;
  /** Changes whenever the agent may have changed files. */
  revision: string;
}

const TILES: readonly {
  kind: Extract<TabKind, 'terminal' | 'changes' | 'side' | 'files'>;
  icon: IconName;
  title: string;
  hint: string;
}[] = [
  { kind: 'terminal', icon: 'terminal', title: 'Terminal', hint: 'A shell in this folder' },
  { kind: 'changes', icon: 'file-diff', title: 'Changes', hint: 'Review and undo edits' },
  { kind: 'side', icon: 'messages-square', title: 'Side question', hint: 'Ask without interrupting' },
  { kind: 'files', icon: 'files', title: 'Files', hint: 'Find and open project files' },
];
const RECENT = 4;

/** On disk an accent may be a sign of its own. */
const asTyped = (name: string) => name.normalize().toLowerCase();

/** What a new tab can become. */
export function LaunchPage(props: LaunchPageProps) {
  const { id, folder, canvasFolder, open, openURL, openFile, background, active, revision } = props;
  const [query, setQuery] = useUnsentText(id);
  const canvases = useCanvases(canvasFolder);
  const words = query.trim();
  const isUrl = normalizeAddress(words) !== undefined;
  const namesFiles = words !== '' && (!isUrl || mayBeFileName(words));
  /** A file is meant rather than a web site of the same name. */
  const meant = (found: readonly FileMatch[]) =>
    found.find(({ path }) => !isUrl || asTyped(baseName(path)) === asTyped(words));
  const enter = (found: readonly FileMatch[]) => {
    const file = meant(found);
    if (file) openFile(file.uri);
    else if (isUrl) openURL(words);
  };
  const sought = namesFiles ? words : undefined;
  const { files, hasNone, submit } = useFileEntry(folder, sought, enter, { active, revision });
  const recent = useMemo(
    () =>
      recentBrowserPages()
        .filter((url) => url.includes(words))
        .slice(0, RECENT),
    [words],
  );
  const running = background.filter((item) => item.running).length;

  const named = isUrl ? meant(files) : undefined;
  // Nobody means a web site by the name of a page that lies here.
  const isPage = named !== undefined && isWebPage(named.path);
  const others = files.filter((file) => file !== named);
  const createCanvas = () => {
    desktop.canvas.create(canvasFolder, 'Untitled canvas').then(
      ({ id, name }) => open({ kind: 'canvas', canvasId: id, name }),
      () => undefined,
    );
  };

  return (
    <>
      <PanelSearch
        placeholder="Search files or enter a URL"
        label="Search files or enter a URL"
        query={query}
        setQuery={setQuery}
        submit={submit}
        active={active}
      />
      {words !== '' ? (
        <div className="panel-scroll panel-list" role="listbox" aria-label="Results">
          {isUrl ? (
            <>
              {named && <FileResults results={[named]} openFile={openFile} openURL={openURL} isEntered />}
              {!isPage && (
                <button
                  type="button"
                  className="row"
                  role="option"
                  aria-selected={!named}
                  onClick={() => openURL(words)}
                >
                  <Icon name="globe" />
                  <span className="cut">
                    Open <strong>{displayUrl(words)}</strong>
                  </span>
                  {!named && <kbd>Enter</kbd>}
                </button>
              )}
              {others.length > 0 && <h3 className="heading">Files</h3>}
              <FileResults results={others} openFile={openFile} openURL={openURL} />
              {recent.length > 0 && <h3 className="heading">Recent pages</h3>}
              {recent.map((url) => (
                <button
                  key={url}
                  type="button"
                  className="row"
                  role="option"
                  aria-selected={false}
                  onClick={() => openURL(url)}
                >
                  <Icon name="history" />
                  <span className="cut">{displayUrl(url)}</span>
                </button>
              ))}
            </>
          ) : (
            <>
              <h3 className="heading">Files</h3>
              <FileResults results={files} openFile={openFile} openURL={openURL} />
              {hasNone && <p className="panel-note">No files match.</p>}
            </>
          )}
        </div>
      ) : (
        <div className="panel-scroll panel-list">
          <h3 className="heading">Open</h3>
          <Tile icon={<CanvasMark />} title="New canvas" hint="Visual design workspace" open={createCanvas} />
          {TILES.map(({ kind, icon, title, hint }) => (
            <Tile key={kind} icon={<Icon name={icon} />} title={title} hint={hint} open={() => open({ kind })} />
          ))}
          {canvases.length > 0 && <h3 className="heading">Canvases</h3>}
          {canvases.map(({ id, name, frameCount, layerCount }) => (
            <button key={id} type="button" className="row" onClick={() => open({ kind: 'canvas', canvasId: id, name })}>
              <CanvasMark />
              <span className="cut">{name}</span>
              <span className="end">
                {frameCount > 0 ? counted(frameCount, 'frame') : counted(layerCount ?? 0, 'layer')}
              </span>
            </button>
          ))}
          {background.length > 0 && (
            <h3 className="heading">
              Background
              {running > 0 && <span>{running} running</span>}
            </h3>
          )}
          {background.map(({ icon, label, state, running: isRunning, open: show }, at) => (
            <button key={at} type="button" className="row" disabled={!show} onClick={show}>
              {isRunning ? <span className="spinner" aria-hidden="true" /> : <Icon name={icon} size={14} />}
              <span className="cut">{label}</span>
              <span className="end">{state}</span>
            </button>
          ))}
        </div>
      )}
    </>
  );
}

function Tile(props: { icon: ReactNode; title: string; hint: string; open: () => void }) {
  return (
    <button type="button" className="row tall launch-tile" onClick={props.open}>
      {props.icon}
      <span className="cut">
        <strong>{props.title}</strong>
        <small>{props.hint}</small>
      </span>
    </button>
  );
}

/** The designs of the folder, read once. */
function useCanvases(folder: string): readonly CanvasSummary[] {
  const [canvases, setCanvases] = useState<readonly CanvasSummary[]>([]);
  useEffect(() => {
    let isOver = false;
    desktop.canvas.list(folder).then(
      (listed) => !isOver && setCanvases(listed),
      () => undefined,
    );
    return () => {
      isOver = true;
    };
  }, [folder]);
  return canvases;
}
