import { useNewest } from '@varnok/shell/lib/newest';
import { useMemo } from 'react';
import type { ComposerDockProps } from './composer-dock';
import { type SlashCommand, slashCommands } from './slash-commands';

const NONE: readonly SlashCommand[] = [];

interface CommandsOptions extends ComposerDockProps {
  /** Absent while no goal can be set. */
  setGoal: (() => void) | undefined;
}

/** The commands of the conversation; the same ones until other commands are there. */
export function useSlashCommands(options: CommandsOptions): readonly SlashCommand[] {
  const { standaloneDraft, folder, session, choice, setGoal } = options;
  const canSetGoal = setGoal !== undefined;
  const newest = useNewest(options);
  return useMemo(
    () =>
      standaloneDraft
        ? NONE
        : slashCommands({
            folder,
            session,
            choice,
            run: (action) => newest().run(action),
            undo: () => newest().undo(),
            redo: () => newest().redo(),
            ask: (question) => newest().ask(question),
            review: () => newest().review(),
            submitted: () => newest().onSubmittedCommand,
            setGoal: canSetGoal ? () => newest().setGoal?.() : undefined,
          }),
    [standaloneDraft, folder, session, choice, canSetGoal, newest],
  );
}
