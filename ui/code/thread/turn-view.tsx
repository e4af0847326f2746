/*
 * Lays out one turn from top to bottom: the request, the work, a live status or the answer, an
 * error, and a footer with changes and reply actions. While the turn is live no block counts as
 * its answer, so its texts stay among the work; once settled, finalReply may pick the last block,
 * and the rest goes into TurnWork. The answer's element is shared through a ref with the copy
 * button in the footer. TurnView and Answer are memoized, which saves work only if callers hand
 * over the same objects again.
 */
import type { DiffFile } from '@varnok/desktop/shared/code-records';
import type { SessionView } from '@varnok/desktop/shared/session-records';
import { ProcessingLabel } from '@varnok/shell/activity/processing-label';
import { contextMenuHandler, keepNativeMenu } from '@varnok/shell/menu/menu-store';
import { ModelFamilyIcon } from '@varnok/shell/models/families';
import type { Following } from '@varnok/shell/thread/following';
import { memo, type RefObject, useMemo, useRef } from 'react';
import { askingSteps, isAskedCommand } from '../turns/permission-prompt';
import { canResumeFailure } from '../turns/resumable-failure';
import { runningStep, statusLine } from '../turns/status-line';
import { stepsOf, type TextBlock, type Turn, type TurnBlock } from '../turns/turn';
import { AppSourceCards } from './app-sources';
import { MarkdownText } from './markdown-text';
import { Request } from './request';
import { ImageViewerScope } from './steps/step-images';
import { Steps } from './steps/step-rows';
import { SubagentBranch } from './steps/subagent-branch';
import { copyElementText, ReplyActions, TurnChangesButton } from './turn-actions';
import { TurnError } from './turn-error';
import { TurnWork } from './turn-work';
import { WorkingShape } from './working-shape';
import './turn-view.css';

export interface TurnViewProps {
  turn: Turn;
  directory: string;
  /** Worked on now. */
  live: boolean;
  /**
   * Resuming is offered on the latest turn only. It also decides how absent changes are read: here
   * they mean no button, on an earlier turn they may still be fetched by a review.
   */
  latest: boolean;
  /** Given to the latest turn only: it changes with every word. */
  view?: SessionView;
  changes?: readonly DiffFile[];
  openReview: (turn?: string) => void;
  resume?: () => Promise<unknown> | void;
  /** Name of a model that answers for the first time. */
  intro?: string;
  following: Following;
  /** Second canvas of the working indicator. */
  jumpShape?: RefObject<HTMLCanvasElement | null>;
}

/** One request with the agent's work and answer. Every input must stay the same for a settled turn. */
export const TurnView = memo(function TurnView(props: TurnViewProps) {
  const { turn, directory, live, latest, view, changes, openReview, resume, intro, following, jumpShape } = props;
  const { blocks, error, outcome, edited, id } = turn;
  const answer = useRef<HTMLDivElement>(null);
  // Taken from all blocks and not from the filtered work, so the viewer also knows the images of
  // steps that shownWork leaves out.
  const images = useMemo(() => stepsOf(blocks).flatMap((step) => step.images ?? []), [blocks]);

  const final = live ? undefined : finalReply(turn);
  // Only the first asking step counts; shownWork leaves out the command that isAskedCommand
  // matches with it.
  const [asks] = askingSteps(view);
  // Cutting off the last block is right because finalReply returns nothing but the last block. A
  // settled turn without an answer keeps all its blocks as work.
  const work = useMemo(
    () => (live ? shownWork(blocks, asks) : final ? blocks.slice(0, -1) : blocks),
    [blocks, final, live, asks],
  );
  // Work made of app steps alone is shown without the fold; a single text among it brings the fold
  // back. Empty work passes this test too, but is not rendered at all.
  const onlyApps =
    final !== undefined && work.every((block) => block.kind === 'steps' && block.steps.every(({ app }) => app));
  const workRows = work.map((block) =>
    block.kind === 'steps' ? (
      <Steps key={block.id} steps={block.steps} Subagent={SubagentBranch} />
    ) : (
      <Answer key={block.id} block={block} directory={directory} />
    ),
  );
  // A turn may have an id that is no message's, such as "turn-5". The review is then opened
  // without naming a turn.
  const ownId = id.startsWith('msg_') ? id : undefined;
  const hasChanges = !live && changes !== undefined && changes.length > 0;
  // The changes of an earlier turn are not at hand, so its edited files are the sign that there is
  // something to review. It needs a message id, since the review has to be told which turn to
  // read.
  const hadChanges = !latest && changes === undefined && edited !== undefined && ownId !== undefined;

  return (
    <ImageViewerScope images={images}>
      <Request turn={turn} />
      {intro && (
        <p className="turn-model">
          <ModelFamilyIcon model={turn.model?.id ?? ''} />
          {intro}
        </p>
      )}
      {work.length > 0 &&
        (onlyApps ? (
          workRows
        ) : (
          <TurnWork turn={turn} blocks={work} expanded={!final} following={following}>
            {workRows}
          </TurnWork>
        ))}
      {live && <LiveStatus text={statusLine(view, runningStep(turn), blocks.at(-1))} mirror={jumpShape} />}
      {final && <Answer ref={answer} block={final} directory={directory} />}
      {final && turn.sources && <AppSourceCards sources={turn.sources} directory={directory} />}
      {error && !live && <TurnError issue={error} resume={latest && canResume(view, turn) ? resume : undefined} />}
      {outcome === 'interrupted' && !live && <p className="turn-stopped">Stopped</p>}
      {(final || hasChanges || hadChanges) && (
        <footer className="turn-end" data-latest={latest ? '' : undefined}>
          {hasChanges && <TurnChangesButton changes={changes} review={() => openReview(ownId)} />}
          {hadChanges && !hasChanges && <TurnChangesButton review={() => openReview(ownId)} />}
          {final && (
            <ReplyActions
              answer={answer}
              completed={final.completed ?? (outcome === 'succeeded' ? turn.finished : undefined)}
            />
          )}
        </footer>
      )}
    </ImageViewerScope>
  );
});

/**
 * The status line tells what runs. Steps that open keep their rows: subagents, commands
 * with their output, and what waits for the user.
 */
function shownWork(blocks: readonly TurnBlock[], asks: string | undefined): readonly TurnBlock[] {
  // Of a finished read, a running read and a running shell command whose input no longer streams,
  // the first and the last stay. A block left without steps disappears.
  return blocks.flatMap((block): TurnBlock[] => {
    if (block.kind !== 'steps') return [block];
    const steps = block.steps.filter(
      (step) =>
        !isAskedCommand(step, asks) &&
        (!step.running || step.waits || step.child || (step.shape === 'shell' && !step.streaming)),
    );
    // A block that lost nothing is passed on as the same object; only a filtered one is copied.
    return steps.length === 0 ? [] : [steps.length === block.steps.length ? block : { ...block, steps }];
  });
}

/**
 * The last block must also be the text the turn names as final. If a tool follows that text, the
 * last block holds steps and there is no answer.
 */
function finalReply({ blocks, final, error, outcome }: Turn): TextBlock | undefined {
  const last = blocks.at(-1);
  return last?.kind === 'text' && last.id === final && !error && outcome !== 'interrupted' ? last : undefined;
}

function canResume(view: SessionView | undefined, { failedMessage }: Turn): boolean {
  // The test for undefined must stay ahead of the comparison at the end: without it, a turn with
  // no failed message would equal a missing result there and seem resumable.
  if (!view || failedMessage === undefined || view.status !== 'ready' || view.session?.revert) return false;
  if (view.admissionUncertain || view.compactionFailed) return false;
  return canResumeFailure(view.messages) === failedMessage;
}

function LiveStatus({ text, mirror }: { text: string; mirror?: RefObject<HTMLCanvasElement | null> }) {
  return (
    <p className="turn-status" role="status" aria-label={text}>
      <WorkingShape state={text} size={16} mirror={mirror} />
      <ProcessingLabel label={text} />
    </p>
  );
}

interface AnswerProps {
  block: TextBlock;
  directory: string;
  ref?: RefObject<HTMLDivElement | null>;
}

/**
 * Used for texts within the work as well as for the final reply; only the latter gets the ref.
 */
const Answer = memo(function Answer({ block, directory, ref }: AnswerProps) {
  const menu = contextMenuHandler<HTMLDivElement>((event) => {
    if (keepNativeMenu(event)) return null;
    // Taken now because currentTarget is set only while the event is handled, and the menu items
    // run later.
    const element = event.currentTarget;
    const ignore = () => undefined;
    return {
      label: 'Response',
      items: [
        { label: 'Copy', run: () => void copyElementText(element).catch(ignore) },
        { label: 'Copy as Markdown', run: () => void navigator.clipboard.writeText(block.text).catch(ignore) },
      ],
    };
  });
  return (
    <div ref={ref} className="answer markdown" onContextMenu={menu}>
      <MarkdownText text={block.text} directory={directory} />
    </div>
  );
});
