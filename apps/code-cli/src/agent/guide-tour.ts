import type { ChatMessage } from '@varnok/common/model-client';
import type { ModelTask } from './models';
import type { ScriptedStep } from './scripted-model';

/* What the built-in guide reads in a project, and what it says about it. */

/** A tool call of this turn and what came of it. */
export interface Seen {
  tool: string;
  input: Record<string, unknown>;
  result: string;
}

export function callsOfTurn(messages: readonly ChatMessage[]): Seen[] {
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

export const resultOf = (seen: readonly Seen[], tool: string, path?: string) =>
  seen.find((each) => each.tool === tool && each.input.path === path)?.result;

export const wordsOf = (messages: readonly ChatMessage[], role: 'user' | 'assistant') =>
  messages.flatMap((message) =>
    message.role === role && typeof message.content === 'string' && message.content ? [message.content] : [],
  );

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
};
const README = /^readme(\.(md|txt|rst))?$/i;
const MAX_FOLDERS = 8;
export const LOOK = { tool: 'read', input: { path: '.' } };

export const entriesOf = (listing = '') =>
  listing
    .split('\n')
    .slice(1)
    .filter((name) => !/^\(|^It is empty/.test(name));
/** Folders people work in; the others are made by tools. */
const MADE = /^(\.|(node_modules|dist|build|out|target|coverage|vendor|artifacts|venv|__pycache__)\/)/;
export const foldersOf = (names: readonly string[]) => names.filter((name) => name.endsWith('/') && !MADE.test(name));

/** The files that say what a project is, and how much is in each folder. */
export function describingCalls(names: readonly string[], lines: number) {
  const files = names.filter((name) => README.test(name) || name in MANIFESTS).slice(0, 3);
  return [
    ...files.map((path) => ({ tool: 'read', input: { path, limit: lines } })),
    ...foldersOf(names)
      .slice(0, MAX_FOLDERS)
      .map((path) => ({ tool: 'glob', input: { pattern: '*', path } })),
    { tool: 'glob', input: { pattern: '*' } },
  ];
}

function planCall(plan: readonly string[], done: number) {
  const status = (place: number) => (place < done ? 'completed' : place === done ? 'in_progress' : 'pending');
  return { tool: 'todowrite', input: { todos: plan.map((content, place) => ({ content, status: status(place) })) } };
}

export function lookAround(task: ModelTask, seen: readonly Seen[], messages: readonly ChatMessage[]): ScriptedStep {
  const words = keywords(task.asked);
  const mentioned = mentionedFiles(task.asked);
  const plan = [
    'Look at the folder',
    'Read what describes it',
    ...(words.length > 0 ? ['Find the places that matter'] : []),
  ];
  const listing = resultOf(seen, 'read', '.');
  if (listing === undefined) {
    return { reasoning: 'What is here?', text: 'Let me look around first.', calls: [planCall(plan, 0), LOOK] };
  }
  const names = entriesOf(listing);
  if (names.length === 0) return { text: `${emptyText(task.directory)}\n\n${connectText(messages)}` };
  if (resultOf(seen, 'glob') === undefined) {
    return { reasoning: 'What is it for?', calls: [planCall(plan, 1), ...describingCalls(names, 60)] };
  }
  const searches = seen.filter(({ tool }) => tool === 'grep');
  if (words.length > 0 && searches.length === 0) {
    const calls = words.map((pattern) => ({ tool: 'grep', input: { pattern, ignoreCase: true } }));
    return { reasoning: 'Where does that come up?', calls: [planCall(plan, 2), ...calls] };
  }
  const places = closestFiles(searches, words);
  if (seen.filter(({ tool }) => tool === 'todowrite').length < plan.length + 1) {
    const paths = new Set([...mentioned, ...places.map(({ path }) => path)]);
    const reads = [...paths].map((path) => ({ tool: 'read', input: { path, limit: 400 } }));
    return { calls: [...reads, planCall(plan, plan.length)] };
  }
  const shown = mentioned.map((path) => describeFile(path, plain(resultOf(seen, 'read', path))));
  const answer = places.length > 0 || shown.length === 0 ? [found(places, words, seen)] : [];
  return {
    text: [introduction(task.directory, seen, names), ...shown, ...answer, connectText(messages, names)].join('\n\n'),
  };
}

/** Paths that the composer put into the text behind an "@". */
const mentionedFiles = (asked: string) =>
  [...new Set([...asked.matchAll(/(?<=^|\s)@([^\s@]+\.\w+)/g)].map(([, path = '']) => path))].slice(0, 3);

function describeFile(path: string, text: string): string {
  const defined = definitions(text, ['']);
  if (defined.length > 0) return `\`${path}\` defines ${listed(defined)}.`;
  const first = text.split('\n').find((line) => line.trim());
  return first ? `\`${path}\` begins with ${code(first)}.` : `\`${path}\` is empty.`;
}

/** A conversation without a project has an empty folder of its own. */
const emptyText = (directory: string) =>
  `${/[\\/]conversations[\\/]session-\w+$/.test(directory) ? 'This conversation has no project' : 'This folder is empty'}, ` +
  'so there is nothing for me to read yet. Open a project from the sidebar, and I’ll show you around in it.';

/** The next step: once in full, then in a word. */
export function connectText(messages: readonly ChatMessage[], names?: readonly string[]): string {
  if (wordsOf(messages, 'assistant').some((text) => text.includes('VARNOK_MODEL_URL'))) {
    return 'To have this worked on, connect a model as described above. I’ll hand over what I found.';
  }
  const notes =
    names && !names.includes('AGENTS.md')
      ? '\n\nSomething I can do right now: type `/init`, and I write down how this project is built and laid out, for every agent to read first.'
      : '';
  return (
    '**Next step: connect a model.** I’m the guide that comes with Varnok. I can find my way around a project, but ' +
    'writing code takes a model. Set these and start Varnok again; this session goes on where it is.\n\n' +
    '- `VARNOK_MODEL_URL`: a server that speaks the chat completions protocol, on this computer or elsewhere\n' +
    '- `VARNOK_MODEL`: the name of the model\n' +
    `- \`VARNOK_MODEL_KEY\`: the key, if the server wants one${notes}`
  );
}

/** What a project is, in a few sentences. */
function introduction(directory: string, seen: readonly Seen[], names: readonly string[]): string {
  const { name, about, language } = identity(directory, seen, names);
  const count = fileCount(resultOf(seen, 'glob'));
  const kind = language ? `a ${language} project` : 'a folder';
  const sentences = [`**${name}** is ${kind} with ${count === 1 ? 'one file' : `${count} files`}.`];
  if (about) sentences.push(`In its own words: “${about.replace(/\.$/, '')}”.`);
  const folders = foldersOf(names)
    .map((folder) => ({ folder: folder.slice(0, -1), count: fileCount(resultOf(seen, 'glob', folder)) }))
    .filter((each) => each.count > 0)
    .sort((a, b) => b.count - a.count);
  const [largest, second] = folders;
  if (!largest || (largest.count + (second?.count ?? 0)) * 2 <= count) return sentences.join(' ');
  if (second) {
    sentences.push(
      `Most of it lies in \`${largest.folder}\` (${largest.count}) and \`${second.folder}\` (${second.count}).`,
    );
  } else sentences.push(`Most of it lies in \`${largest.folder}\`.`);
  return sentences.join(' ');
}

export function identity(directory: string, seen: readonly Seen[], names: readonly string[]) {
  const manifest = Object.keys(MANIFESTS).find((name) => names.includes(name));
  const text = manifest ? plain(resultOf(seen, 'read', manifest)) : '';
  const member = (key: string) => new RegExp(`^\\s*"?${key}"?\\s*[:=]\\s*"([^"\\n]+)"`, 'm').exec(text)?.[1];
  const readme = names.find((name) => README.test(name));
  const paragraphs = readme ? plain(resultOf(seen, 'read', readme)).split(/\n\s*\n/) : [];
  const paragraph = paragraphs.find((part) => /^[\p{L}\d]/u.test(part.trim()));
  const typed = /\.tsx?$/m.test(resultOf(seen, 'glob') ?? '');
  return {
    name: member('name') ?? directory.split(/[\\/]/).findLast(Boolean) ?? 'This folder',
    about: member('description') ?? (paragraph && short(paragraph.replace(/\s+/g, ' ').trim(), 160)),
    language: typed ? 'TypeScript' : manifest && MANIFESTS[manifest],
    scripts: [...text.matchAll(/^\s{4,}"([\w:-]+)":\s*"([^"\n]+)"/gm)].map(([, script = '', run = '']) => ({
      script,
      run,
    })),
  };
}

interface Place {
  path: string;
  line: string;
  text: string;
}

/** Where the request comes up, with what is defined there. */
function found(places: readonly Place[], words: readonly string[], seen: readonly Seen[]): string {
  if (words.length === 0) return 'Ask about anything in it, and I look for the places that matter.';
  if (places.length === 0) return 'Nothing in it mentions what you wrote about, by these words at least.';
  const rows = places.map(({ path, line, text }) => {
    const defined = definitions(plain(resultOf(seen, 'read', path)), words);
    return `- \`${path}\`${defined.length > 0 ? `, which has ${listed(defined)}` : `, line ${line}: ${code(text)}`}`;
  });
  return `Your request comes up ${places.length === 1 ? 'here' : 'in these places'}:\n\n${rows.join('\n')}`;
}

const DEFINITION =
  /^(?:export |pub |public |default |async |abstract )*(?:function\*?|class|interface|const|def|fn|func|struct|enum|trait|type) +([\p{L}_$][\w$]*)/gmu;
/** Names defined in a file that hold one of the words. */
function definitions(text: string, words: readonly string[]): string[] {
  const names = new Set([...text.matchAll(DEFINITION)].map(([, name = '']) => name));
  return [...names].filter((name) => words.some((word) => name.toLowerCase().includes(word.toLowerCase()))).slice(0, 3);
}

function listed(names: readonly string[]): string {
  const shown = names.map((name) => `\`${name}\``);
  const last = shown.pop();
  return shown.length > 0 ? `${shown.join(', ')} and ${last}` : `${last}`;
}

/** The text of a file that was read with line numbers. */
const plain = (numbered = '') => numbered.replace(/^ *\d+ {2}/gm, '').replace(/\n\(\d+ lines in all.*$/, '');
export const short = (text: string, length: number) =>
  text.length > length ? `${text.slice(0, length - 1).trimEnd()}…` : text;
export const code = (text: string) => `\`${short(text.replaceAll('`', '’').trim(), 90)}\``;

export function fileCount(listing = ''): number {
  const lines = listing.split('\n').filter((line) => line && line !== 'No file matches.');
  const more = /^\(and (\d+) more\)$/.exec(lines.at(-1) ?? '')?.[1];
  return more ? lines.length - 1 + Number(more) : lines.length;
}

/** The files that hold most of the words, names counting more than lines. */
function closestFiles(searches: readonly Seen[], words: readonly string[]): Place[] {
  const files = new Map<string, Place & { words: Set<unknown>; hits: number }>();
  for (const { input, result } of searches) {
    for (const row of result.split('\n')) {
      const [, path, line, text] = /^(.+?):(\d+): (.*)$/.exec(row) ?? [];
      if (!path || !line || !text) continue;
      const file = files.get(path) ?? { path, line, text, words: new Set(), hits: 0 };
      file.words.add(input.pattern);
      file.hits++;
      files.set(path, file);
    }
  }
  const named = (path: string) => words.filter((word) => path.toLowerCase().includes(word.toLowerCase())).length;
  const score = (file: { path: string; words: Set<unknown>; hits: number }) =>
    10 * file.words.size +
    15 * named(file.path) +
    Math.min(file.hits, 9) -
    (/test|spec|\.(md|json|lock)$/.test(file.path) ? 12 : 0);
  return [...files.values()].sort((a, b) => score(b) - score(a)).slice(0, 3);
}

const COMMON = new Set(
  (
    'a about add after all also and any are around ask be been before better but can change could create do does done each every ' +
    'faster file files find fix for from get give good have hello help here how improve in into is it its just like look ' +
    'make many me more most much must my need new not now of on only or other our out over please project quickly show ' +
    'slower so some tell than thank thanks that the their them then there these they thing things this those to too ' +
    'understand update us use want was way we were what when where which who why will with work works would write you your'
  ).split(' '),
);

/** Words of the request worth searching for. */
function keywords(asked: string): string[] {
  // Tokens of canvases and apps carry addresses.
  const text = asked.replace(/\]\(varnok:[^)]*\)|(?<=^|\s)@\S+/g, ' ');
  const words = text.match(/[\p{L}\d_][\p{L}\d_.-]{2,40}/gu) ?? [];
  const telling = words.map((word) => word.replace(/[.-]+$/, '')).filter((word) => !COMMON.has(word.toLowerCase()));
  return [...new Set(telling)].slice(0, 3).map((word) => word.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'));
}
