import { rm, symlink } from 'node:fs/promises';
import { writeFileAtomically } from '@varnok/common/atomic-file';
import { createSerialQueue } from '@varnok/common/serial-queue';
import { decodeText, encodeText, encodingOf, isBroken } from '@varnok/common/text-encoding';
import { isWriteProtected } from '@varnok/common/write-protected';
import type { DiffFile } from '@varnok/desktop/shared/code-records';
import { isRecord } from '@varnok/desktop/shared/values';
import { type FileContent, LINK, readContent } from '../files/file-content';
import { shownPath } from '../files/paths';
import { fileDiff } from '../sessions/change-diffs';
import { isOutdated, isUnknown, noteFile, noteWriter } from '../sessions/known-files';
import { closestLines } from './closest-lines';
import { fileError, reachFile } from './file-access';
import { type Tool, type ToolCall, ToolError, type ToolResult } from './tool';

const MAX_TEXT = 20 * 1024 * 1024;
/** So many places of a text are told. */
const MAX_PLACES = 20;

/** The new text of a file from its old one; null stands for no file. */
type Rewrite = (text: string | null) => string | null;
interface FileRewrite {
  rewrite: Rewrite;
  /** Leaves nothing of the old text. */
  isWhole?: boolean;
}
interface FileEdit extends FileRewrite {
  path: unknown;
}
/** By path. */
type Rewrites = Map<string, FileRewrite>;

const remove: Rewrite = () => null;

const path = { type: 'string', description: 'A path in the project folder' };
const replacement = {
  old: {
    type: 'string',
    description:
      'The text to replace, exactly as it stands in the file: with its indentation, without the line numbers of `read`. ' +
      'It must stand there once, so take in the lines around it if needed',
  },
  new: { type: 'string', description: 'The text in its place' },
  all: { type: 'boolean', description: 'Replace every place where `old` stands' },
};

export const editFile: Tool = {
  name: 'edit',
  description: 'Change a part of a text file by replacing one piece of its text. Read the file first.',
  parameters: { type: 'object', required: ['path', 'old', 'new'], properties: { path, ...replacement } },
  changes: true,
  run: (input, call) => change('edit', [{ path: input.path, rewrite: replaceText(input) }], call),
};

export const writeFile: Tool = {
  name: 'write',
  description:
    'Create a text file, with its folders, or replace all of one that you have read. It keeps its line endings, ' +
    'and its encoding unless the text names another. ' +
    'To change parts of a file, use `edit`.',
  parameters: {
    type: 'object',
    required: ['path', 'content'],
    properties: { path, content: { type: 'string', description: 'The whole text' } },
  },
  changes: true,
  run({ path: given, content }, call) {
    if (typeof content !== 'string') throw new ToolError('Give the whole text of the file as `content`.');
    return change('write', [{ path: given, rewrite: wholeText(content), isWhole: true }], call);
  },
};

export const patchFiles: Tool = {
  name: 'patch',
  description:
    'Change several places or files at once: either all changes are made or none. Each entry replaces `old` by `new`, ' +
    'writes a whole file (`content`) or deletes one (`delete`).',
  parameters: {
    type: 'object',
    required: ['changes'],
    properties: {
      changes: {
        type: 'array',
        items: {
          type: 'object',
          required: ['path'],
          properties: {
            path,
            ...replacement,
            content: { type: 'string', description: 'The whole text, for a new file' },
            delete: { type: 'boolean', description: 'Delete the file' },
          },
        },
      },
    },
  },
  changes: true,
  run({ changes }, call) {
    const edits = (Array.isArray(changes) ? changes.filter(isRecord) : []).map((entry): FileEdit => {
      const { content } = entry;
      if (entry.delete === true) return { path: entry.path, rewrite: remove, isWhole: true };
      return typeof content === 'string'
        ? { path: entry.path, rewrite: wholeText(content), isWhole: true }
        : { path: entry.path, rewrite: replaceText(entry) };
    });
    if (edits.length === 0) throw new ToolError('Give at least one entry in `changes`.');
    return change('patch', edits, call);
  },
};

/** Models write plain line feeds and no mark of the encoding, whatever the file has. */
const wholeText =
  (content: string): Rewrite =>
  (text) => {
    if (text === null) return content;
    const windows = text.includes('\r\n') && !/(?<!\r)\n/.test(text);
    const mark = text.startsWith('\uFEFF') && !content.startsWith('\uFEFF') ? '\uFEFF' : '';
    return mark + (windows ? content.replace(/\r?\n/g, '\r\n') : content);
  };

function replaceText({ old, new: next, all }: Record<string, unknown>): Rewrite {
  return (text) => {
    if (typeof old !== 'string' || typeof next !== 'string') throw new ToolError('Give both `old` and `new`.');
    if (text === null) throw new ToolError('The file doesn’t exist yet. Use `write` to create it.');
    if (old === '') throw new ToolError('`old` is empty. Give the text to replace.');
    if (old === next) throw new ToolError('`old` and `new` are the same.');
    // Models write plain line feeds, whatever the file has.
    const windows = text.includes('\r\n') && (!text.includes(old) || !/(?<!\r)\n/.test(text));
    const [from, to] = windows ? [old, next].map((each) => each.replace(/\r?\n/g, '\r\n')) : [old, next];
    const places = text.split(from ?? old);
    if (places.length === 1) throw new ToolError(notFound(text, old));
    if (places.length > 2 && all !== true) {
      const lines = places.slice(0, MAX_PLACES).map(
        (_, at) =>
          places
            .slice(0, at + 1)
            .join(from)
            .split('\n').length,
      );
      throw new ToolError(
        `\`old\` stands in ${places.length - 1} places, at the lines ${lines.slice(0, places.length - 1).join(', ')}. ` +
          'Take in more of the text around the one you mean, or set `all`.',
      );
    }
    return places.join(to);
  };
}

function notFound(text: string, old: string): string {
  const closest = closestLines(text, old);
  if (!closest) return '`old` is not in the file. Read it again and copy the text exactly.';
  const { first, lines } = closest;
  return `\`old\` is not in the file. What comes closest begins at line ${first} and reads exactly:\n${lines.join('\n')}`;
}

async function change(action: string, edits: FileEdit[], call: ToolCall): Promise<ToolResult> {
  const directory = call.session.directory;
  const files: Rewrites = new Map();
  const targets = new Map<unknown, string>();
  for (const { path: given, rewrite, isWhole } of edits) {
    const target = await reachFile(given, rewrite === remove ? 'delete' : 'change', call);
    // Deleted is a link itself, changed what it leads to: whoever puts a file in its place means only the first.
    if ((targets.get(given) ?? target) !== target) {
      throw new ToolError(`${String(given)} is a link. Delete it in a call of its own.`);
    }
    targets.set(given, target);
    const earlier = files.get(target);
    files.set(target, {
      rewrite: earlier ? (text) => rewrite(earlier.rewrite(text)) : rewrite,
      isWhole: isWhole || earlier?.isWhole,
    });
  }
  // Once to find mistakes before the user is bothered, and again afterwards: the file may have changed meanwhile.
  const planned = await newTexts(files, call);
  // "write" asks whether a file may be created.
  const isRewrite = action === 'write' && planned.every(({ before }) => before !== null);
  const diffs = planned.map(({ target, before, content }) =>
    fileDiff(shownPath(directory, target), before?.content ?? null, content),
  );
  call.progress({ metadata: { files: diffs } });
  const deleted = planned.filter(({ content }) => content === null).map(({ target }) => target);
  const written = planned.filter(({ content }) => content !== null).map(({ target }) => target);
  if (deleted.length > 0) await call.allow({ action: 'delete', resources: deleted });
  if (written.length > 0) await call.allow({ action: isRewrite ? 'edit' : action, resources: written });
  return writes.run('files', () => rewriteFiles(action, files, call));
}

/** Agents that work side by side may change the same file: each reads it when the one before has written. */
const writes = createSerialQueue();

async function rewriteFiles(action: string, files: Rewrites, call: ToolCall): Promise<ToolResult> {
  const directory = call.session.directory;
  const texts = await newTexts(files, call);
  const diffs: DiffFile[] = [];
  const made: (() => Promise<void>)[] = [];
  try {
    for (const { target, before, content } of texts) {
      call.signal.throwIfAborted();
      made.push(await writeChange(target, before, content, call));
      diffs.push(fileDiff(shownPath(directory, target), before?.content ?? null, content));
    }
  } catch (error) {
    // All changes or none. Undo knows those that can't be taken back here.
    for (const takeBack of made.reverse()) await takeBack().catch(() => {});
    throw error;
  }
  for (const { target, content, isNews } of texts) {
    // What somebody else added before an edit, the agent still hasn't seen.
    if (!isNews) noteFile(call, target, content);
  }
  const told = texts.map(({ target, before, content }) => {
    const verb =
      before === null ? 'Created file' : content === null ? 'Deleted' : action === 'write' ? 'Wrote' : 'Edited';
    const encoding = (content && encodingOf(content)) ?? 'utf-8';
    return `${verb} ${shownPath(directory, target)}${encoding === 'utf-8' ? '' : ` in ${encoding}`}`;
  });
  return { content: told.join('\n'), metadata: { files: diffs }, changed: diffs.map(({ file }) => file) };
}

async function newTexts(files: Rewrites, { session }: ToolCall) {
  return Promise.all(
    [...files].map(async ([target, { rewrite, isWhole }]) => {
      const shown = shownPath(session.directory, target);
      try {
        const before = await readContent(target);
        if (before === undefined) throw new ToolError(`${shown} is a folder.`);
        if (before?.mode === LINK && rewrite !== remove) throw new ToolError(`${shown} is a link that leads nowhere.`);
        if (before && before.mode !== LINK && (await isWriteProtected(target))) {
          throw new ToolError(`${shown} is write-protected. Leave it as it is, or ask the user.`);
        }
        const isNews = before !== null && isOutdated(session, target, before.content);
        if (isNews && isWhole) {
          throw new ToolError(`${shown} has changed since you saw it. Get it by \`read\`, and keep what is new there.`);
        }
        const content = rewriteContent(before?.content, rewrite);
        // To delete a file nobody has to read it. What holds no text, which can't be read, was refused already.
        if (isWhole && content && before && isUnknown(session, target, before.content)) {
          throw new ToolError(
            `${shown} exists, and you don’t know its text. Get it by \`read\`, and keep what is to stay.`,
          );
        }
        return { target, before, isNews, content };
      } catch (error) {
        const failure = fileError(error, shown);
        throw failure.message.includes(shown) ? failure : new ToolError(`${shown}: ${failure.message}`);
      }
    }),
  );
}

/** The new content of a file, in the encoding that it has unless the new text names another. */
function rewriteContent(before: Buffer | undefined, rewrite: Rewrite): Buffer | null {
  const old = before ? decodeText(before, { keepMark: true }) : null;
  if (old === undefined) throw new ToolError('It holds no text.');
  const text = rewrite(old);
  if (text === null) return null;
  if (text.length > MAX_TEXT) throw new ToolError('It would be too large.');
  if (before && text.includes('\uFFFD') && isBroken(before)) {
    throw new ToolError('The file holds broken characters, which this would spoil. Change it with a command.');
  }
  return encodeText(text, before);
}

/**
 * The checkpoint comes first: after a kill in between, undo still knows the old content.
 * Answers how to take the change back.
 */
async function writeChange(target: string, before: FileContent | null, content: Buffer | null, call: ToolCall) {
  const checkpoint = await call.checkpoints.of(target, before, content && { content, mode: before?.mode ?? 0o644 });
  noteWriter(target, call.session);
  const shown = shownPath(call.session.directory, target);
  /** Whoever types in the same file saves every other second. */
  const mayReplace = async () => {
    const now = await readContent(target);
    if (before ? now?.content.equals(before.content) : now === null) return true;
    throw new ToolError(`${shown} was changed just now. Try again.`);
  };
  try {
    if (content === null) {
      await mayReplace();
      await rm(target);
    } else await writeFileAtomically(target, content, { usersFile: true, mayReplace });
  } catch (error) {
    checkpoint.withdraw();
    throw fileError(error, shown);
  }
  return async () => {
    if (before?.mode === LINK) await symlink(before.content.toString('utf8'), target);
    else if (before) await writeFileAtomically(target, before.content, { usersFile: true, mode: before.mode });
    else await rm(target);
    checkpoint.withdraw();
  };
}
