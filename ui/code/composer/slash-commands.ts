import type { ModelChoice } from '@varnok/desktop/shared/code-records';
import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { code } from '@varnok/shell/bridge';

export interface SlashCommand {
  name: `/${string}`;
  group: 'Task' | 'Ask';
  text: string;
  /** With what was typed behind the command, or nothing. A task that could not begin answers false. */
  run: (argument?: string) => void | Promise<boolean>;
}

/** What the commands act on. */
export interface CommandTarget {
  folder: string;
  session: string | undefined;
  choice: ModelChoice;
  /** Runs an action and shows its failure. */
  run: (action: () => Promise<unknown>) => Promise<unknown>;
  undo: () => void;
  redo: () => void;
  ask: (question?: string) => void;
  review: () => void;
  /** Asked when a command is given: what it answers belongs to the conversation of that moment. */
  submitted: () => (session: string | undefined, choice: ModelChoice) => void;
  /** Absent while no goal can be set. */
  setGoal?: () => void;
}

/** In the order in which the keys go through them. */
export function slashCommands(target: CommandTarget): SlashCommand[] {
  const { folder: directory, session, choice, run } = target;
  const request = (method: 'session.retry' | 'session.compact') => () =>
    void run(async () => {
      if (!session) throw new Error('There is no task here yet.');
      await code.call(method, { directory, session });
    });
  const command = (name: string) => async (argument?: string) => {
    const submitted = target.submitted();
    const hasBegun = await run(async () => {
      const args = argument ? { args: argument } : {};
      const reply: unknown = await code.call('session.command', { directory, session, name, choice, ...args });
      submitted(isPlainObject(reply) ? optionalString(reply.session) : undefined, choice);
      return true;
    });
    return hasBegun === true;
  };

  const commands: SlashCommand[] = [
    { name: '/retry', group: 'Task', text: 'Resume an interrupted task', run: request('session.retry') },
    { name: '/undo', group: 'Task', text: 'Undo the last task', run: () => target.undo() },
    { name: '/redo', group: 'Task', text: 'Restore an undone task', run: () => target.redo() },
    { name: '/compact', group: 'Task', text: 'Compact conversation context', run: request('session.compact') },
    { name: '/btw', group: 'Ask', text: 'Ask a side question without interrupting', run: target.ask },
    { name: '/review', group: 'Ask', text: 'Review project changes', run: command('review') },
    { name: '/init', group: 'Ask', text: 'Set up project instructions', run: () => command('init')() },
    { name: '/diff', group: 'Ask', text: 'Show the changes in this session', run: () => target.review() },
  ];
  const { setGoal } = target;
  if (setGoal) commands.push({ name: '/goal', group: 'Task', text: 'Work until an objective is met', run: setGoal });
  return commands;
}

/** A whole message that is a command with its argument; a goal is a message. */
export function typedCommand(
  text: string,
  commands: readonly SlashCommand[],
): { command: SlashCommand; argument?: string } | undefined {
  const [, word, rest] = /^(\/\S+)(?:\s+([\s\S]*))?$/.exec(text.trim()) ?? [];
  const name = word?.toLowerCase();
  const command = commands.find((known) => known.name === name && known.name !== '/goal');
  return command && { command, ...(rest && { argument: rest.trim() }) };
}
