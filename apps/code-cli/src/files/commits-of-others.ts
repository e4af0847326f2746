import { createHash } from 'node:crypto';
import { isText } from './file-content';
import { mergeChange } from './line-merge';

/*
 * Which commits came from elsewhere while a command ran, by the log of a
 * repository's head, and what a file is with their changes in it.
 */

export const lastLine = (log: string) => log.trimEnd().split('\n').at(-1) ?? '';

/** What came after a line of a log; undefined when that can't be told. Git drops old lines from time to time. */
export function logSince(log: string, line: string | undefined): string | undefined {
  if (!line) return line === undefined ? undefined : log;
  const place = log.lastIndexOf(`${line}\n`);
  if (place >= 0) return log.slice(place + line.length + 1);
  const [, commit = ''] = line.split(' ');
  return log.startsWith(`${commit} `) ? log : undefined;
}

/** A line in the log of a repository's head for commits that came from elsewhere. */
const BRINGS = /\t(?:commit \(merge\)|pull|merge|rebase)/;

/** A line for a commit that was made here. */
const MAKES = /\t(?:commit|cherry-pick|revert|am)\b/;

/** Whether somebody committed here, other than to end a merge. */
export const hasCommits = (log: string) => log.split('\n').some((line) => MAKES.test(line) && !BRINGS.test(line));

/**
 * Whether the log of a repository's head tells only of commits, of new branches at the same commit and
 * of what others brought. In the middle of a rebase the head is on no branch, and the user's own commits are away.
 */
export const staysInPlace = (log: string, head: string) =>
  log !== '' &&
  log
    .trimEnd()
    .split('\n')
    .every((line) => /^(\S+) \1 /.test(line) || MAKES.test(line) || (head.startsWith('ref:') && BRINGS.test(line)));

/** From which commit to which a repository's head was taken by commits from elsewhere. */
export function stepsOfOthers(log: string): { from: string; to: string }[] {
  const steps: { from: string; to: string; brings: boolean }[] = [];
  for (const line of log.split('\n').filter(Boolean)) {
    const [from = '', to = ''] = line.split(' ');
    const brings = BRINGS.test(line);
    const last = steps.at(-1);
    const back = brings ? -1 : steps.findIndex((step) => step.from === to);
    // Back where it was: a merge was given up, or another branch was only visited.
    if (back >= 0) steps.length = back;
    // A rebase goes to the commits of others first, and then makes those of the user anew.
    else if (brings && last?.brings && last.to === from) last.to = to;
    else steps.push({ from, to, brings });
  }
  return steps.filter(({ brings }) => brings);
}

/** A content on disk with what others changed in it; as it was when both changed the same words, since it may be in no history. */
export function withChange(content?: Buffer, from?: Buffer, to?: Buffer): Buffer | undefined {
  if (isCheckoutOf(content, from)) return to;
  if (!content || !from || !to || ![content, from, to].every(isText)) return content;
  // Keeps every byte, whatever the file's characters are.
  const [old = '', next = '', here = ''] = [from, to, content].map((each) => each.toString('latin1'));
  const onDisk = (text: string) => (here.includes('\r\n') ? text.replace(/\r?\n/g, '\r\n') : text);
  const { text, unclear } = mergeChange(onDisk(old), onDisk(next), here);
  return unclear.length > 0 ? content : Buffer.from(text, 'latin1');
}

/**
 * Whether a file on disk is what Git makes of a content that it keeps: the same, or with other line
 * ends, or for large files what the short text in their place names.
 */
export function isCheckoutOf(file: Buffer | undefined, kept: Buffer | undefined): boolean {
  if (!file || !kept) return file === kept;
  if (file.equals(kept)) return true;
  const [, large] = /^version https:\S+\noid sha256:(\w{64})\n/.exec(kept.toString('latin1', 0, 200)) ?? [];
  if (large) return createHash('sha256').update(file).digest('hex') === large;
  return plainLines(file) === plainLines(kept);
}

const plainLines = (content: Buffer) => content.toString('latin1').replaceAll('\r\n', '\n');
