/*
 * Draws one opened section of the summary: a header with a way back and a close button, and below
 * it the body of that section. `SummaryDetails` keeps no state itself; section, previewed source
 * and facts come in as props, and each click goes out through a callback. The sources section has
 * two levels, the gallery and the preview of one source, and `selected` decides which of them is
 * seen.
 */
import type { DiffFile } from '@varnok/desktop/shared/code-records';
import { Icon } from '@varnok/shell/kit/icon';
import { LineCounts } from '@varnok/shell/kit/line-counts';
import { FilePathLabel } from '../files/file-path-label';
import { counted } from '../steps/step-texts';
import { ProgressRing } from '../thread/steps/progress-ring';
import { lineTotals } from '../turns/diff-lines';
import type { ContextUsage, PlanItem } from '../turns/plan-and-context';
import { SourcesGallery } from './sources-gallery';
import { compactTokens, type SessionSource, sourceTitle } from './summary-data';
import { CloseButton, SourceThumb, SUMMARY_SECTION_TITLES, type SummarySection } from './summary-parts';

/** All that the Summary knows. */
export interface SummaryFacts {
  folder: string;
  /**
   * Without a branch its row is left out.
   */
  branch?: string;
  plan: readonly PlanItem[];
  /**
   * Without it the context section has a header but an empty body.
   */
  context?: ContextUsage;
  skills: readonly string[];
  servers: readonly string[];
  sources: readonly SessionSource[];
  changes: readonly DiffFile[];
}

/**
 * Two callbacks take a source: `select` is called from the gallery to preview it, `openSource`
 * from the preview to open it in the side panel.
 */
interface SummaryDetailsProps {
  section: SummarySection;
  /** Previewed. */
  selected: SessionSource | undefined;
  facts: SummaryFacts;
  /**
   * One callback serves both levels. Its label changes with `selected`, so the owner must clear
   * the preview first and leave the section only when there is none.
   */
  back: () => void;
  select: (source: SessionSource) => void;
  close: () => void;
  openChanges: (file: string) => void;
  openSource: (source: SessionSource) => void;
}

/**
 * `selected` belongs to the sources section only: the header says `Preview` whenever it is set,
 * whatever the section.
 */
export function SummaryDetails(props: SummaryDetailsProps) {
  const { section, selected, facts, back, select, close, openChanges, openSource } = props;
  const { sources, changes } = facts;
  const { additions, deletions } = lineTotals(changes);
  // During a preview the gallery is hidden and not removed, because its search text lives in its
  // own state and would be lost. Whoever goes back finds the same search.
  return (
    <>
      <header>
        <button
          type="button"
          className="icon-button"
          aria-label={selected ? 'Back to sources' : 'Back to summary'}
          data-back=""
          onClick={back}
        >
          <Icon name="arrow-left" />
        </button>
        <h2>{selected ? 'Preview' : SUMMARY_SECTION_TITLES[section]}</h2>
        {section === 'sources' && !selected && <small>{counted(sources.length, 'image')}</small>}
        {section === 'changes' && <LineCounts a={additions} d={deletions} />}
        <span className="summary-space" />
        <CloseButton close={close} />
      </header>
      <div className="summary-section">
        {section === 'environment' && <Environment {...facts} />}
        {section === 'progress' && <Plan plan={facts.plan} />}
        {section === 'changes' && <Changes changes={changes} open={openChanges} />}
        {section === 'context' && facts.context && <Context usage={facts.context} />}
        {section === 'inUse' && <InUse {...facts} />}
        {section === 'sources' && (
          <>
            {selected && (
              <button
                type="button"
                className="source-preview"
                aria-label={`Open ${sourceTitle(selected)} in side panel`}
                onClick={() => openSource(selected)}
              >
                <SourceThumb source={selected} />
                <span className="cut">{sourceTitle(selected)}</span>
              </button>
            )}
            <div hidden={selected !== undefined}>
              <SourcesGallery sources={sources} open={select} />
            </div>
          </>
        )}
      </div>
    </>
  );
}

/**
 * Receives all facts by spreading but reads only folder and branch; the first row is fixed text.
 */
function Environment({ folder, branch }: SummaryFacts) {
  return (
    <ul className="summary-rows">
      <li>
        <Icon name="monitor" />
        This computer
      </li>
      <li>
        <Icon name="folder" />
        <span>{folder}</span>
      </li>
      {branch && (
        <li>
          <Icon name="git-branch" />
          <span>{branch}</span>
        </li>
      )}
    </ul>
  );
}

/**
 * The key is the place in the plan, since two items may have the same content. The number shown is
 * that place plus one.
 */
function Plan({ plan }: { plan: readonly PlanItem[] }) {
  return (
    <ol className="summary-plan">
      {plan.map(({ content, status }, at) => (
        <li key={at} data-status={status}>
          <PlanMark status={status} number={at + 1} />
          {content}
        </li>
      ))}
    </ol>
  );
}

function PlanMark({ status, number }: { status: string; number: number }) {
  if (status === 'completed') return <Icon name="check" size={14} />;
  if (status === 'cancelled') return <Icon name="x" size={14} />;
  // An item in progress gets an empty mark that can be styled through `data-status` on its row; a
  // pending one shows its number.
  return <i>{status === 'in_progress' ? '' : number}</i>;
}

/**
 * The path is the key, so a file must occur only once in `changes`. The full path is also the
 * tooltip and what `open` receives.
 */
function Changes({ changes, open }: { changes: readonly DiffFile[]; open: (file: string) => void }) {
  return changes.map(({ file, additions, deletions }) => (
    <button
      key={file}
      type="button"
      className="row"
      data-tooltip={file}
      data-tooltip-overflow=""
      onClick={() => open(file)}
    >
      <Icon name="file-code" />
      <FilePathLabel file={file} />
      <LineCounts a={additions} d={deletions} />
    </button>
  ));
}

/**
 * An unknown percentage draws an empty ring and no text, while a real 0 still reads `0% used`,
 * hence the comparison with undefined. A missing or zero limit leaves the count alone: `15.2k
 * tokens` instead of `15.2k of 200k tokens`.
 */
function Context({ usage: { tokens, limit, percent } }: { usage: ContextUsage }) {
  return (
    <div className="summary-context">
      <ProgressRing percent={percent ?? 0} size={48} />
      <p>
        {percent !== undefined && <strong>{percent}% used</strong>}
        {limit ? `${compactTokens(tokens)} of ${compactTokens(limit)} tokens` : `${compactTokens(tokens)} tokens`}
      </p>
    </div>
  );
}

/**
 * Skills come first, then servers, each told apart by icon and label. Names serve as keys, so each
 * list must hold a name only once.
 */
function InUse({ skills, servers }: SummaryFacts) {
  return (
    <ul className="summary-rows">
      {skills.map((name) => (
        <li key={name}>
          <Icon name="toolbox" />
          <span>{name}</span>
          <small>Skill</small>
        </li>
      ))}
      {servers.map((name) => (
        <li key={`server ${name}`}>
          <Icon name="plug" />
          <span>{name}</span>
          <small>Connection</small>
        </li>
      ))}
    </ul>
  );
}
