import { isPlainObject } from '@varnok/desktop/shared/values';

/** Text of a program without its colours and other control characters; tabs and line feeds stay. */
export function stripTerminalCodes(text: string): string {
  return text.replace(/\u001b\[[0-?]*[ -/]*[@-~]/g, '').replace(/[\u0000-\u0008\u000b-\u001f\u007f]/g, '');
}

/** `stripTerminalCodes` for a text of any length of which only the beginning is shown. */
export function cleanBeginning(text: string, length: number): string {
  const sample = stripTerminalCodes(text.slice(0, length * 2));
  // A code cut in two at the end of the sample must not show.
  const enough = text.length <= length * 2 || sample.length > length + 100;
  return (enough ? sample : stripTerminalCodes(text)).slice(0, length);
}

const OUTPUT_START = 10_000;
const OUTPUT_END = 30_000;

/** Output of a program; of a very long one the beginning and, as errors stand there, more of the end. */
export function cleanOutput(text: string): string {
  if (text.length <= OUTPUT_START + OUTPUT_END) return stripTerminalCodes(text).trim();
  const start = text.slice(0, OUTPUT_START);
  const end = text.slice(-OUTPUT_END);
  return stripTerminalCodes(`${start}\n…\n${end.slice(end.indexOf('\n') + 1)}`).trim();
}

export function singleSpaced(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}

/** "1 file", "2 files". */
export function counted(number: number, one: string, many = `${one}s`): string {
  return `${number} ${number === 1 ? one : many}`;
}

export function nonBlankStrings(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === 'string' && item.trim() !== '') : [];
}

export function parseJsonObject(text: string): Record<string, unknown> | undefined {
  const trimmed = text.trim();
  if (!trimmed.startsWith('{')) return undefined;
  try {
    const value: unknown = JSON.parse(trimmed);
    return isPlainObject(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

/** The last part of a path, trailing separators aside. */
export function stepBaseName(path: string): string {
  return (
    path
      .replace(/[\\/]+$/, '')
      .split(/[\\/]/)
      .at(-1) || path
  );
}

export function hostOf(address: string): string {
  return URL.canParse(address) ? new URL(address).hostname : address;
}

/** One changed file of a step. */
export interface StepEdit {
  path: string;
  additions: number;
  deletions: number;
  patch: string;
  created?: boolean;
  deleted?: boolean;
}

/** A written file as a change: every line is new. */
export function createdFileDiff(path: string, content: string, created: boolean): StepEdit {
  const lines = content === '' ? [] : content.replace(/\r?\n$/, '').split(/\r?\n/);
  return { path, additions: lines.length, deletions: 0, patch: lines.map((line) => `+${line}`).join('\n'), created };
}
