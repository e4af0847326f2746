import type { DiffFile } from '@varnok/desktop/shared/code-records';
import { Icon } from '@varnok/shell/kit/icon';
import { LineCounts } from '@varnok/shell/kit/line-counts';
import { Skeleton } from '@varnok/shell/kit/loading';
import { memo, useEffect, useMemo, useRef, useState } from 'react';
import { FilePathLabel } from '../files/file-path-label';
import { useLeftPlace } from '../files/left-places';
import { useSessionDiff } from '../records/code-queries';
import { DiffLines } from '../thread/steps/diff-preview';
import { parseUnifiedDiff } from '../turns/diff-lines';
import './changes-review.css';

/** What the review knows of the open session. */
export interface ReviewedSession {
  session: string | undefined;
  /** Ids of the first and the latest message that changes can be asked for. */
  first: string | undefined;
  latest: string | undefined;
  /** The tab may still name a turn of another session of the folder. */
  hasTurn: (id: string) => boolean;
  /** A new text: the changes may have changed. */
  revision: string;
  /** Of the latest turn, which others show as well. */
  result: { value: DiffFile[]; error?: string } | undefined;
  undo: () => void;
  /** Absent while there is nothing to bring back. */
  redo: (() => void) | undefined;
}

interface ChangesReviewProps {
  /** Of the tab. */
  id: string;
  folder: string;
  changes: ReviewedSession;
  /** The latest turn unless one is named. */
  turn?: string;
  /** The latest one when that was asked for: the next takes its place. */
  since?: string;
  /** Shown unfolded, the others folded. */
  file?: string;
  active: boolean;
}

interface ReviewView {
  /** What was asked for. */
  asked: string;
  mode: 'turn' | 'session';
  /** Unfolded files; the first one unless the user has chosen. */
  chosen?: readonly string[];
  /** Name of the place in it. */
  place: string;
}
/** By tab: the user may look at another product meanwhile. What is asked for anew begins anew. */
const lastViews = new Map<string, ReviewView>();

/** The changes of a turn or of the whole session, file by file. */
export function ChangesReview({ id, folder, changes, turn, since, file, active }: ChangesReviewProps) {
  const { session, first, latest, hasTurn, revision, result, undo, redo } = changes;
  const [view, setView] = useState<ReviewView>(() => {
    const asked = JSON.stringify([session, turn, file]);
    const last = lastViews.get(id);
    if (last?.asked === asked) return last;
    return { asked, mode: 'turn', chosen: file === undefined ? undefined : [file], place: crypto.randomUUID() };
  });
  useEffect(() => void lastViews.set(id, view), [id, view]);
  const { mode, chosen } = view;
  const setMode = (next: ReviewView['mode']) => setView({ ...view, mode: next });
  const reviewed = turn !== undefined && since === latest && hasTurn(turn) ? turn : latest;
  const isShared = mode === 'turn' && reviewed === latest;
  // Shared changes are as old as the agent's last step, and the user may have written on among them since.
  const isWanted = !isShared || (result !== undefined && result.value.length > 0);
  const own = useSessionDiff(
    folder,
    session,
    mode === 'turn' ? reviewed : first,
    mode === 'turn' ? undefined : latest,
    isShared ? '' : revision,
    // Out of sight it doesn't ask after every step: comparing a whole session is much work.
    active && isWanted,
  );
  const shown = own ?? (isShared ? result : undefined);
  const files = shown?.value;
  const unfolded = chosen ?? (files?.[0] ? [files[0].file] : []);
  const toggle = (name: string) => {
    const next = unfolded.includes(name) ? unfolded.filter((other) => other !== name) : [...unfolded, name];
    setView({ ...view, chosen: next });
  };

  const page = useRef<HTMLDivElement>(null);
  const isThere = files !== undefined;
  useLeftPlace(page, view.place, active && isThere);
  useEffect(() => {
    if (file === undefined || !isThere) return;
    const section = [...(page.current?.querySelectorAll<HTMLElement>('[data-file]') ?? [])].find(
      ({ dataset }) => dataset.file === file,
    );
    section?.scrollIntoView({ block: 'nearest' });
  }, [file, isThere]);

  return (
    <>
      <div className="panel-tools">
        <div className="segments low" role="group" aria-label="Changes of">
          <button type="button" aria-pressed={mode === 'turn'} onClick={() => setMode('turn')}>
            This turn
          </button>
          <button type="button" aria-pressed={mode === 'session'} onClick={() => setMode('session')}>
            Session
          </button>
        </div>
        <span className="panel-space" />
        <button
          type="button"
          className="chip"
          aria-label="Undo last task"
          data-tooltip="Undo last task"
          // It takes back the latest turn, which must be the one that stands below.
          disabled={latest === undefined || (mode === 'turn' && reviewed !== latest)}
          onClick={undo}
        >
          <Icon name="undo-2" size={14} />
          <span>Undo last task</span>
        </button>
        <button type="button" className="chip" aria-label="Redo" data-tooltip="Redo" disabled={!redo} onClick={redo}>
          <Icon name="redo-2" size={14} />
          <span>Redo</span>
        </button>
      </div>
      <div ref={page} className="panel-scroll">
        {shown?.error !== undefined && (
          <p className="panel-note" role="alert">
            {shown.error}
          </p>
        )}
        {!shown &&
          (reviewed === undefined ? (
            <p className="panel-note">No changes yet.</p>
          ) : (
            <Skeleton label="Loading changes" rows={2} className="panel-note" />
          ))}
        {files?.length === 0 && shown?.error === undefined && (
          <p className="panel-note">{`No changes in this ${mode} yet.`}</p>
        )}
        {files?.map((change) => (
          <ChangedFile
            key={change.file}
            change={change}
            isUnfolded={unfolded.includes(change.file)}
            toggle={() => toggle(change.file)}
          />
        ))}
      </div>
    </>
  );
}

const STATUS_WORDS = new Map<string | undefined, string>([
  ['added', 'Added'],
  ['deleted', 'Deleted'],
]);

interface ChangedFileProps {
  change: DiffFile;
  isUnfolded: boolean;
  toggle: () => void;
}

function ChangedFile({ change, isUnfolded, toggle }: ChangedFileProps) {
  const { file, patch, status, additions, deletions } = change;
  const content = (
    <>
      <FilePathLabel file={file} />
      <span className="end">{STATUS_WORDS.get(status) ?? 'Edited'}</span>
      <LineCounts a={additions} d={deletions} />
    </>
  );
  // A picture, for example: there are no lines to show.
  if (patch === '') {
    return (
      <section className="changed-file" data-file={file}>
        <div className="row" data-tooltip={file} data-tooltip-overflow="">
          <Icon name="file" size={14} />
          {content}
        </div>
      </section>
    );
  }
  return (
    <section className="changed-file" data-file={file}>
      <button
        type="button"
        className="row"
        aria-expanded={isUnfolded}
        data-tooltip={file}
        data-tooltip-overflow=""
        onClick={toggle}
      >
        <Icon name={isUnfolded ? 'chevron-down' : 'chevron-right'} size={14} />
        {content}
      </button>
      {isUnfolded && <Patch file={file} patch={patch} />}
    </section>
  );
}

/** Lines that are drawn at a time; a generated file may have a hundred thousand. */
const STEP = 600;

const Patch = memo(function Patch({ file, patch }: { file: string; patch: string }) {
  const [limit, setLimit] = useState(STEP);
  // One more than is drawn tells whether there are more.
  const lines = useMemo(() => parseUnifiedDiff(patch, limit + 1), [patch, limit]);
  const end = useRef<HTMLDivElement>(null);
  const hasMore = lines.length > limit;
  useEffect(() => {
    if (!hasMore || !end.current) return;
    const near = new IntersectionObserver(
      (entries) => entries.some(({ isIntersecting }) => isIntersecting) && setLimit((last) => last + STEP),
      { rootMargin: '600px' },
    );
    near.observe(end.current);
    return () => near.disconnect();
  }, [hasMore, limit]);
  return (
    <>
      <DiffLines file={file} lines={hasMore ? lines.slice(0, limit) : lines} numbered />
      {hasMore && <div ref={end} className="changed-more" />}
    </>
  );
});
