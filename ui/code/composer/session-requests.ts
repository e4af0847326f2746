import type { PermissionProfile } from '@varnok/desktop/shared/session-records';
import { code } from '@varnok/shell/bridge';
import { useRef } from 'react';
import type { ComposerDockProps } from './composer-dock';
import type { GoalAction } from './goal-pill';
import type { PermissionDecision } from './permission-card';

type RequestsOptions = Pick<ComposerDockProps, 'folder' | 'session' | 'run' | 'openProject'> & {
  mode: 'build' | 'plan';
  /** Absent until the session may have a goal. */
  goalSession: string | undefined;
  goalChanged: () => void;
};

/** What the composer asks of the open session, beside taking its messages. */
export function useSessionRequests(options: RequestsOptions) {
  const { folder: directory, session, run, openProject, mode, goalSession, goalChanged } = options;
  const isChanging = useRef(false);
  return {
    stop() {
      if (session) void run(() => code.call('session.interrupt', { directory, session }));
    },
    cancelQueued(id: string) {
      if (session) void run(() => code.call('session.cancelQueued', { directory, session, id }));
    },
    switchMode: () =>
      void run(() => code.call('session.setMode', { directory, session, mode: mode === 'build' ? 'plan' : 'build' })),
    /** Answers whether the decision arrived. */
    async decide(id: string, decision: PermissionDecision): Promise<boolean> {
      let arrived = false;
      await run(async () => {
        await code.call('session.reply', { directory, session, id, decision });
        arrived = true;
      });
      return arrived;
    },
    /** One change at a time; answers whether this one was asked for. */
    async changePermissions(profile: PermissionProfile): Promise<boolean> {
      if (isChanging.current) return false;
      isChanging.current = true;
      await run(async () => {
        await code.call('session.setPermissions', { directory, session, profile });
        await openProject(directory, session);
      });
      isChanging.current = false;
      return true;
    },
    changeGoal: (action: GoalAction) =>
      void run(async () => {
        if (!goalSession) throw new Error('Set a goal in this session first.');
        await code.call('session.goal', { directory, session: goalSession, action });
        goalChanged();
      }),
  };
}
