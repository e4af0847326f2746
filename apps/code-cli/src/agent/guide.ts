import type { ChatMessage } from '../shared/model-client';
import type { ModelTask } from './models';
import type { ScriptedStep } from './scripted-model';

/*
 * What answers until a model is connected. It can't think, but it looks around
 * with the same tools, says plainly what it found, and names a next step that
 * works right now.
 */

/** A tool call of this turn and what came of it. */
interface Seen {
  tool: string;
  input: Record<string, unknown>;
  result: string;
}

export function guideStep(task: ModelTask, messages: readonly ChatMessage[]): ScriptedStep {
  const seen = callsOfTurn(messages);
  if (task.kind === 'compaction') return { text: digest(messages), pace: 0 };
  if (task.kind === 'side question') return { text: aside(task.asked, messages), pace: 8 };
  if (task.source === 'init') return writeInstructions(seen);
  if (task.source === 'review') return reviewChanges(seen);
  if (task.source === 'goal') return pursueGoal(task, seen);
  return lookAround(task, seen, messages);
}

function callsOfTurn(messages: readonly ChatMessage[]): Seen[] {
  const start = messages.findLastIndex(({ role }) => role === 'user');
  const turn = messages.slice(start + 1);
  const results = new Map(turn.flatMap((each) => (each.role === 'tool' ? [[each.tool_call_id, each.content]] : [])));
  return turn.flatMap((message) => {
    const calls = message.role === 'assistant' ? (message.tool_calls ?? []) : [];
    return calls.map((call) => ({
      tool: call.function.name,
      input: JSON.parse(call.function.arguments),
      result: results.get(call.id) ?? '',
    }));
  });
}

const resultOf = (seen: readonly Seen[], tool: string, path?: string) =>
  seen.find((each) => each.tool === tool && (path === undefined || each.input.path === path))?.result;

/* Looking around */

const MANIFESTS: Record<string, string> = {
  'package.json': 'JavaScript',
  'pyproject.toml': 'Python',
  'requirements.txt': 'Python',
  'Cargo.toml': 'Rust',
  'go.mod': 'Go',
  'pom.xml': 'Java',
  'build.gradle': 'Java',
  Gemfile: 'Ruby',
  'composer.json': 'PHP',
  Makefile: 'Make',
};
const README = /^readme(\.(md|txt|rst))?$/i;

const PLAN = ['Look at the folder', 'Read what describes it', 'Find what the request is about'];
const planCall = (done: number) => ({
  tool: 'todowrite',
  input: {
    todos: PLAN.map((content, place) => ({
      content,
      status: place < done ? 'completed' : place === done ? 'in_progress' : 'pending',
    })),
  },
});

const entriesOf = (listing = '') =>
  listing
    .split('\n')
    .slice(1)
    .filter((name) => !/^\(|^It is empty/.test(name));
const LOOK = { tool: 'read', input: { path: '.' } };

function lookAround(task: ModelTask, seen: readonly Seen[], messages: readonly ChatMessage[]): ScriptedStep {
  const listing = resultOf(seen, 'read', '.');
  if (listing === undefined) {
    const again = messages.filter(({ role }) => role === 'user').length > 1;
    const text = again ? 'Let me look for that.' : 'Let me look around first.';
    return { reasoning: 'What is in this folder?', text, calls: [planCall(0), LOOK] };
  }
  const names = entriesOf(listing);
  if (names.length === 0) return { text: emptyFolder() };
  if (resultOf(seen, 'glob') === undefined) {
    const words = keywords(task.asked);
    const described = names.filter((name) => README.test(name) || name in MANIFESTS).slice(0, 3);
    return {
      reasoning: 'What is it, and where does it mention the request?',
      calls: [
        planCall(1),
        ...described.map((path) => ({ tool: 'read', input: { path, limit: 60 } })),
        { tool: 'glob', input: { pattern: '*' } },
        ...(words.length > 0 ? [{ tool: 'grep', input: { pattern: words.join('|'), ignoreCase: true } }] : []),
      ],
    };
  }
  if (seen.filter(({ tool }) => tool === 'todowrite').length < 3) return { calls: [planCall(PLAN.length)], pace: 5 };
  return { text: report(task, seen, names) };
}

const emptyFolder = () =>
  'This folder is empty, so there is nothing to read yet.\n\n' +
  'To see me work, open a project from the sidebar and ask about it. To have something built here, connect a model: ' +
  `${CONNECT}`;

const CONNECT =
  'set `VARNOK_MODEL_URL` to any server that speaks the chat completions protocol (one on this computer will do), ' +
  '`VARNOK_MODEL` to the model’s name and, if it needs one, `VARNOK_MODEL_KEY`, then start Varnok again.';

function report(task: ModelTask, seen: readonly Seen[], names: readonly string[]): string {
  const found = matches(resultOf(seen, 'grep'));
  const parts = [introduction(task.directory, seen, names)];
  if (found.length > 0) {
    const lines = found.slice(0, 4).map(({ path, line, text }) => `- \`${path}\`, line ${line}: ${code(text)}`);
    parts.push(`**Where your request comes up**\n\n${lines.join('\n')}`);
  } else if (keywords(task.asked).length > 0) parts.push('I found no line that mentions what you wrote about.');
  parts.push(
    `**What next?** I’m the built-in guide: I can read a project, but not write code for it. For that, connect a model: ${CONNECT}`,
    'What I can do right away: `/init` writes down how this project is built and laid out, so that every agent starts ' +
      'with it, and `/review` goes through your uncommitted changes.',
  );
  return parts.join('\n\n');
}

/** What a project is, in two or three sentences. */
function introduction(directory: string, seen: readonly Seen[], names: readonly string[]): string {
  const { name, about, language } = identity(directory, seen, names);
  const folders = names.filter((each) => each.endsWith('/') && !each.startsWith('.'));
  const files = fileCount(resultOf(seen, 'glob'));
  const kind = language ? `is a ${language} project` : 'is a folder';
  const sentences = [`**${name}** ${kind} with ${files === 1 ? 'one file' : `${files} files`}.`];
  if (about) sentences.push(`It describes itself as “${about}”.`);
  if (folders.length > 0)
    sentences.push(`The main ${folders.length === 1 ? 'folder is' : 'folders are'} ${some(folders)}.`);
  return sentences.join(' ');
}

function identity(directory: string, seen: readonly Seen[], names: readonly string[]) {
  const manifest = Object.keys(MANIFESTS).find((name) => names.includes(name));
  const text = plain(resultOf(seen, 'read', manifest));
  const member = (key: string) => new RegExp(`^\\s*"?${key}"?\\s*[:=]\\s*"([^"\\n]+)"`, 'm').exec(text)?.[1];
  const readme = plain(
    resultOf(
      seen,
      'read',
      names.find((name) => README.test(name)),
    ),
  );
  const paragraph = readme.split(/\n\s*\n/).find((part) => /^[\p{L}\d*_]/u.test(part.trim()));
  const files = resultOf(seen, 'glob') ?? '';
  return {
    name: member('name') ?? directory.split(/[\\/]/).findLast(Boolean) ?? 'This folder',
    about: member('description') ?? (paragraph && short(paragraph.replace(/\s+/g, ' '), 160)),
    language: /\.tsx?$/m.test(files) ? 'TypeScript' : manifest && MANIFESTS[manifest],
    scripts: [...text.matchAll(/^\s{4,}"([\w:-]+)":\s*"([^"\n]+)"/gm)].map(([, script = '', run = '']) => ({
      script,
      run,
    })),
  };
}

/** The text of a file that was read with line numbers. */
const plain = (numbered = '') => numbered.replace(/^ *\d+ {2}/gm, '').replace(/\n\(\d+ lines in all.*$/, '');
const short = (text: string, length: number) =>
  text.length > length ? `${text.slice(0, length - 1).trimEnd()}…` : text;
const code = (text: string) => `\`${short(text.replaceAll('`', '’').trim(), 90)}\``;

function some(names: readonly string[]): string {
  const shown = names.slice(0, 4).map((name) => `\`${name.replace(/\/$/, '')}\``);
  const last = shown.pop();
  return shown.length > 0 ? `${shown.join(', ')} and ${last}` : `${last}`;
}

function fileCount(listing = ''): number {
  const lines = listing.split('\n').filter(Boolean);
  const more = /^\(and (\d+) more\)$/.exec(lines.at(-1) ?? '')?.[1];
  return more ? lines.length - 1 + Number(more) : lines.length;
}

/** Lines a search found, at most one a file, the files with most hits first. */
function matches(found = ''): { path: string; line: string; text: string }[] {
  const files = new Map<string, { path: string; line: string; text: string; count: number }>();
  for (const row of found.split('\n')) {
    const [, path, line, text] = /^(.+?):(\d+): (.*)$/.exec(row) ?? [];
    if (!path || !line || !text) continue;
    const file = files.get(path) ?? { path, line, text, count: 0 };
    file.count++;
    files.set(path, file);
  }
  return [...files.values()].sort((a, b) => b.count - a.count);
}

const COMMON = new Set(
  (
    'about after also and any are ask been before but can could create does done each file files find for from get give ' +
    'have hello help here how into its just like look make many more most much must need new not now only other our out ' +
    'over please project should show some tell than thanks that the their them then there these they thing this those ' +
    'use was way were what when where which who why will with work would write you your add fix change update'
  ).split(' '),
);

/** Words of the request worth searching for, as one pattern each. */
function keywords(asked: string): string[] {
  const words = asked.match(/[\p{L}\d_][\p{L}\d_.-]{2,40}/gu) ?? [];
  const telling = words.map((word) => word.replace(/[.-]+$/, '')).filter((word) => !COMMON.has(word.toLowerCase()));
  return [...new Set(telling)].slice(0, 4).map((word) => word.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'));
}

/* Commands */

function writeInstructions(seen: readonly Seen[]): ScriptedStep {
  const listing = resultOf(seen, 'read', '.');
  if (listing === undefined) return { text: 'I’ll read what this project says about itself.', calls: [LOOK] };
  const names = entriesOf(listing);
  if (names.includes('AGENTS.md')) return { text: 'There is an `AGENTS.md` already. I leave it as it is.' };
  if (resultOf(seen, 'glob') === undefined) {
    const described = names.filter((name) => README.test(name) || name in MANIFESTS).slice(0, 3);
    const reads = described.map((path) => ({ tool: 'read', input: { path, limit: 120 } }));
    return { calls: [...reads, { tool: 'glob', input: { pattern: '*' } }] };
  }
  const written = resultOf(seen, 'write');
  if (written === undefined) {
    return { calls: [{ tool: 'write', input: { path: 'AGENTS.md', content: instructions(seen, names) } }], pace: 5 };
  }
  return {
    text: written.startsWith('Created')
      ? 'I wrote `AGENTS.md` with the commands and folders of this project. Every agent reads it first. ' +
        'Add the habits that only you know, and it will save you explanations.'
      : 'I didn’t write `AGENTS.md`. Ask again whenever you want it.',
  };
}

function instructions(seen: readonly Seen[], names: readonly string[]): string {
  const { name, about, language, scripts } = identity('', seen, names);
  const folders = names.filter((each) => each.endsWith('/') && !each.startsWith('.'));
  const files = (resultOf(seen, 'glob') ?? '').split('\n');
  const parts = [`# ${name}\n\n${about ?? `A ${language ?? 'small'} project.`}`];
  if (scripts.length > 0) {
    parts.push(`## Commands\n\n${scripts.map(({ script, run }) => `- \`npm run ${script}\`: \`${run}\``).join('\n')}`);
  }
  if (folders.length > 0) {
    const rows = folders.map((folder) => {
      const count = files.filter((file) => file.startsWith(folder)).length;
      return `- \`${folder}\`${count > 0 ? `: ${count} ${count === 1 ? 'file' : 'files'}` : ''}`;
    });
    parts.push(`## Folders\n\n${rows.join('\n')}`);
  }
  return `${parts.join('\n\n')}\n`;
}

function reviewChanges(seen: readonly Seen[]): ScriptedStep {
  const output = resultOf(seen, 'shell');
  if (output === undefined) {
    const command = 'git status --short && git diff HEAD --stat && git diff HEAD';
    return { text: 'I’ll look at what isn’t committed yet.', calls: [{ tool: 'shell', input: { command } }] };
  }
  const changed = output.split('\n').filter((line) => /^[ MADRCU?]{2} \S/.test(line));
  if (/^fatal|not a git repository/im.test(output))
    return { text: 'This folder is no Git repository, so I can’t tell what changed.' };
  if (changed.length === 0) {
    return {
      text:
        output === '(No output)'
          ? 'Everything is committed. There is nothing to review.'
          : 'I couldn’t see the changes.',
    };
  }
  const added = output.split('\n').filter((line) => /^\+(?!\+\+)/.test(line));
  const leftover = added.filter((line) => /\b(console\.log|debugger|TODO|FIXME|XXX)\b|<<<<<<<|>>>>>>>/.test(line));
  const tests = changed.some((line) => /test|spec/i.test(line));
  const notes = [
    ...leftover.slice(0, 5).map((line) => `- This may be left over: ${code(line.slice(1))}`),
    ...(tests ? [] : ['- No test is among the changes.']),
  ];
  const files = changed.slice(0, 12).map((line) => `- \`${line.slice(3)}\``);
  return {
    text:
      `**${changed.length === 1 ? 'One file differs' : `${changed.length} files differ`}** from the last commit:\n\n${files.join('\n')}\n\n` +
      `${notes.length > 0 ? `**What I noticed**\n\n${notes.join('\n')}` : 'Nothing in them looks left over.'}\n\n` +
      `I only look for slips like these. For a review of the code itself, connect a model: ${CONNECT}`,
  };
}

function pursueGoal(task: ModelTask, seen: readonly Seen[]): ScriptedStep {
  if (seen.length === 0) return { text: 'Let me see where this starts.', calls: [LOOK] };
  if (resultOf(seen, 'goal') === undefined) {
    const input = { status: 'paused', reason: 'A model has to be connected first.' };
    return { calls: [{ tool: 'goal', input }] };
  }
  return {
    text: `I looked at ${task.directory}, but reaching a goal takes a model. Connect one, then resume the goal: ${CONNECT}`,
  };
}

/* Beside the task */

const wordsOf = (messages: readonly ChatMessage[], role: 'user' | 'assistant') =>
  messages.flatMap((message) =>
    message.role === role && typeof message.content === 'string' && message.content ? [message.content] : [],
  );

function digest(messages: readonly ChatMessage[]): string {
  const asked = wordsOf(messages, 'user').slice(0, -1);
  return `The user asked:\n${asked.map((text) => `- ${short(text.replace(/\s+/g, ' '), 300)}`).join('\n')}`;
}

function aside(question: string, messages: readonly ChatMessage[]): string {
  const paths = [...new Set(wordsOf(messages, 'assistant').flatMap((text) => text.match(/`[\w./-]+\.\w+`/g) ?? []))];
  if (question.includes('JSON array')) {
    const [first] = paths;
    return JSON.stringify([
      first ? `What does ${first.replaceAll('`', '')} do?` : 'What is this project for?',
      'How do I run it?',
    ]);
  }
  const asked = wordsOf(messages, 'user').slice(0, -1).at(-1);
  const about = asked
    ? `This session is about “${short(asked.replace(/\s+/g, ' '), 120)}”.`
    : 'This session has only begun.';
  const files = paths.length > 0 ? ` So far it came across ${paths.slice(0, 4).join(', ')}.` : '';
  return `${about}${files} For a real answer, connect a model: ${CONNECT}`;
}
