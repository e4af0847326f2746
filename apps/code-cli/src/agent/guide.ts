import type { ChatMessage } from '@varnok/common/model-client';
import { drawCard } from './guide-canvas';
import {
  callsOfTurn,
  code,
  connectText,
  describingCalls,
  entriesOf,
  fileCount,
  foldersOf,
  identity,
  LOOK,
  lookAround,
  resultOf,
  type Seen,
  short,
  wordsOf,
} from './guide-tour';
import type { ModelTask } from './models';
import type { ScriptedStep } from './scripted-model';

/*
 * What answers until a model is connected. It can't think, but it looks around
 * with the same tools, says plainly what it found, and names a next step that
 * works right now.
 */

export function guideStep(task: ModelTask, messages: readonly ChatMessage[]): ScriptedStep {
  const seen = callsOfTurn(messages);
  if (task.kind === 'compaction') return { text: digest(messages), pace: 0 };
  if (task.kind === 'side question') return { text: aside(task.asked, messages), pace: 8 };
  if (task.source === 'init') return writeInstructions(seen);
  if (task.source === 'review') return reviewChanges(seen, messages);
  if (task.source === 'goal') return pursueGoal(seen, messages);
  return drawCard(task, seen, messages) ?? lookAround(task, seen, messages);
}

function writeInstructions(seen: readonly Seen[]): ScriptedStep {
  const listing = resultOf(seen, 'read', '.');
  if (listing === undefined) return { text: 'I’ll read what this project says about itself.', calls: [LOOK] };
  const names = entriesOf(listing);
  if (names.includes('AGENTS.md')) return { text: 'There is an `AGENTS.md` already, so I leave it as it is.' };
  if (resultOf(seen, 'glob') === undefined) return { calls: describingCalls(names, 120) };
  const written = resultOf(seen, 'write', 'AGENTS.md');
  if (written === undefined) {
    return { calls: [{ tool: 'write', input: { path: 'AGENTS.md', content: instructions(seen, names) } }], pace: 5 };
  }
  return {
    text: written.startsWith('Created')
      ? 'I wrote `AGENTS.md` with the commands and folders of this project. Every agent reads it first, so add the ' +
        'habits that only you know.'
      : 'I left `AGENTS.md` unwritten. Ask again whenever you want it.',
  };
}

function instructions(seen: readonly Seen[], names: readonly string[]): string {
  const { name, about, language, scripts } = identity('', seen, names);
  const parts = [`# ${name}\n\n${about ?? `A ${language ?? 'small'} project.`}`];
  if (scripts.length > 0) {
    parts.push(`## Commands\n\n${scripts.map(({ script, run }) => `- \`npm run ${script}\`: \`${run}\``).join('\n')}`);
  }
  const folders = foldersOf(names).flatMap((folder) => {
    const count = fileCount(resultOf(seen, 'glob', folder));
    return count > 0 ? [`- \`${folder}\`: ${count === 1 ? 'one file' : `${count} files`}`] : [];
  });
  if (folders.length > 0) parts.push(`## Folders\n\n${folders.join('\n')}`);
  return `${parts.join('\n\n')}\n`;
}

function reviewChanges(seen: readonly Seen[], messages: readonly ChatMessage[]): ScriptedStep {
  const output = resultOf(seen, 'shell');
  if (output === undefined) {
    const command = 'git status --short && git diff HEAD';
    return { text: 'I’ll look at what isn’t committed yet.', calls: [{ tool: 'shell', input: { command } }] };
  }
  if (output === '(No output)') return { text: 'Everything is committed, so there is nothing to review.' };
  const lines = output.split('\n');
  const changed = lines.filter((line) => /^[ MADRCU?]{2} \S/.test(line)).map((line) => line.slice(3));
  if (changed.length === 0)
    return { text: 'I couldn’t see any changes here. Is this a Git repository with a first commit?' };
  const leftover = lines.filter((line) => /^\+.*(\b(console\.log|debugger|TODO|FIXME)\b|<<<<<<<|>>>>>>>)/.test(line));
  const notes = leftover.slice(0, 5).map((line) => `- This may be left over: ${code(line.slice(1))}`);
  if (!changed.some((path) => /test|spec/i.test(path))) notes.push('- No test is among the changes.');
  const count = changed.length === 1 ? 'One file differs' : `${changed.length} files differ`;
  const files = changed.slice(0, 12).map((path) => `- \`${path}\``);
  return {
    text: [
      `${count} from the last commit:`,
      files.join('\n'),
      notes.length > 0 ? `**What I noticed**\n\n${notes.join('\n')}` : 'Nothing in them looks left over.',
      `I only look for slips like these, not at what the code does.`,
      connectText(messages),
    ].join('\n\n'),
  };
}

function pursueGoal(seen: readonly Seen[], messages: readonly ChatMessage[]): ScriptedStep {
  if (seen.length === 0) return { text: 'Let me see where this starts.', calls: [LOOK] };
  if (resultOf(seen, 'goal') === undefined) {
    const input = { status: 'paused', reason: 'Working towards a goal takes a model.' };
    return { calls: [{ tool: 'goal', input }] };
  }
  return { text: `I paused the goal; it is kept until you resume it.\n\n${connectText(messages)}` };
}

/** What one side said, in a conversation that came as one text. */
const saidIn = (messages: readonly ChatMessage[], who: 'User' | 'Agent') =>
  wordsOf(messages, 'user').flatMap((text) =>
    [...text.matchAll(/^### (\w+).*\n([\s\S]*?)(?=\n\n### |\n<\/conversation>)/gm)].flatMap(([, name, words = '']) =>
      name === who ? [words] : [],
    ),
  );

function digest(messages: readonly ChatMessage[]): string {
  const asked = saidIn(messages, 'User').map((text) => `- ${short(text.replace(/\s+/g, ' '), 300)}`);
  return `The user asked:\n${asked.join('\n')}`;
}

function aside(question: string, messages: readonly ChatMessage[]): string {
  const said = saidIn(messages, 'Agent');
  const paths = [...new Set(said.flatMap((text) => text.match(/`[\w./-]+\.\w+`/g) ?? []))];
  // The page asks for suggestions with a fixed request of this form.
  if (question.startsWith('Suggest two short, distinct side questions')) {
    const [first] = paths;
    const about = first ? `What is ${first.replaceAll('`', '').slice(0, 80)} for?` : 'What is this project for?';
    return JSON.stringify([about, 'What do I need to connect a model?']);
  }
  const files = paths.length > 0 ? `In this session I came across ${paths.slice(0, 4).join(', ')}. ` : '';
  const conversation = said.map((content): ChatMessage => ({ role: 'assistant', content }));
  return `${files}More than that I can’t say by myself.\n\n${connectText(conversation)}`;
}
