import type { UserMessage } from '@varnok/desktop/shared/session-records';
import { goalMessage } from './goals';

interface CommandMessage extends Pick<UserMessage, 'text' | 'metadata'> {
  title: string;
}

/** What a slash command asks of the agent. */
export function commandMessage(name: string, args: string): CommandMessage {
  if (name === 'goal') {
    if (!args.trim()) throw new Error('Write what the goal is first.');
    return { ...goalMessage(args), title: args };
  }
  if (name === 'review') {
    const focus = args.trim() ? ` Look at this in particular: ${args.trim()}` : '';
    return {
      title: 'Review changes',
      text:
        'Review the changes in this project that are not committed yet. Tell me what could break, what is missing and ' +
        `what could be simpler, most important first, with file and line. Change nothing.${focus}`,
      metadata: { source: 'review' },
    };
  }
  if (name === 'init') {
    return {
      title: 'Set up project instructions',
      text:
        'Set up instructions for agents in this project: write AGENTS.md with how to build, test and run it, how the ' +
        'folders are laid out and which habits its code follows. Keep what an existing AGENTS.md says if it still holds.',
      metadata: { source: 'init' },
    };
  }
  throw new Error(`There is no command “${name}”.`);
}
