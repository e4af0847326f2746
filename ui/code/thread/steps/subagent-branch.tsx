import { SmallIcon } from '@varnok/shell/kit/icon';
import { useContext } from 'react';
import { isSummaryBusy, outcomeWord, subagentActivityLabel } from '../../records/subagents';
import type { ToolStep } from '../../steps/tool-step';
import { BranchContext } from './branch-context';
import { Disclosure } from './disclosure';
import { SubagentActivity } from './subagent-activity';
import { SubagentAvatar } from './subagent-avatar';

/** A subagent in the thread; it opens into its own work. */
export function SubagentBranch({ step, child }: { step: ToolStep; child: string }) {
  const branch = useContext(BranchContext);
  const summary = branch?.children.find(({ id }) => id === child);
  const busy = summary !== undefined && isSummaryBusy(summary);
  const ended = step.running ? 'Starting' : 'View activity';
  const state = busy ? subagentActivityLabel(summary) : (outcomeWord(summary?.outcome) ?? step.childOutcome ?? ended);

  return (
    <Disclosure
      className="steps subagent"
      summaryClass="step"
      keeps
      onKeyDown={(event, close) => {
        if (event.key !== 'Escape' || event.defaultPrevented || !event.currentTarget.open) return;
        event.preventDefault();
        event.stopPropagation();
        close();
        event.currentTarget.querySelector('summary')?.focus();
      }}
      summary={
        <>
          <SubagentAvatar animal={branch?.avatars.get(child)} active={busy && !summary.waiting} />
          <span className="cut" data-state={state}>
            <b>{summary?.title || step.subject || 'Subagent'}</b>
            <small>{state}</small>
          </span>
          <SmallIcon n="chevron-right" s={14} />
        </>
      }
    >
      {(isOpen) => (
        <SubagentActivity
          directory={branch?.directory}
          session={branch?.session}
          child={child}
          summary={summary}
          outcome={step.childOutcome}
          animal={branch?.avatars.get(child)}
          inline
          enabled={isOpen}
        />
      )}
    </Disclosure>
  );
}
