import type { UserMessage } from '@varnok/desktop/shared/session-records';
import { goalMessage } from '../agent/goals';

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
        'Review the changes in this project that are not committed yet, new files included. Read enough around them to ' +
        'judge them, and check what you suspect. Tell me what is wrong or could break, most important first, each with ' +
        'file and line, when it happens and how to mend it; then what is missing and what could be simpler. Leave out ' +
        `praise and matters of taste. Change nothing.${focus}`,
      metadata: { source: 'review' },
    };
  }
  if (name === 'init') {
    return {
      title: 'Set up project instructions',
      text:
        'Set up instructions for agents in this project: write AGENTS.md with the commands that build, test and run it, ' +
        'one test alone too, how the folders are laid out, and which habits its code follows that nobody would guess. Find ' +
        'all of that out here, and try the commands that do no harm. One page at most. Keep what an existing AGENTS.md ' +
        'says if it still holds.',
      metadata: { source: 'init' },
    };
  }
  throw new Error(`There is no command “${name}”.`);
}
