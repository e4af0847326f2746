import type { ModelEntry } from '@varnok/desktop/shared/code-records';
import { cutText } from '@varnok/shell/lib/cut-text';
import { effortLabel } from '@varnok/shell/models/efforts';
import { modelName } from '@varnok/shell/models/model-name';
import type { SentPicture } from '../images/sent-images';
import type { Turn } from './turn';

/** Nothing without a start, an end, or time between them: the built-in guide answers at once. */
export function workDuration(start: number | undefined, end: number | undefined): string | undefined {
  if (!start || !end) return undefined;
  const text = durationText(end - start);
  return end < start || text === '0s' ? undefined : text;
}

export function durationText(milliseconds: number): string {
  const seconds = Math.round(milliseconds / 1000);
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${seconds % 60}s`;
}

/** Each model is introduced once, where it first answers: turn id to the model's name and effort. */
export function modelIntroductions(turns: readonly Turn[], models: readonly ModelEntry[]): ReadonlyMap<string, string> {
  const seen = new Set<string>();
  const texts = new Map<string, string>();
  for (const turn of turns) {
    const { model } = turn;
    if (!model || seen.has(model.id) || turn.blocks.length === 0) continue;
    seen.add(model.id);
    const name = modelName(model.id, models);
    texts.set(turn.id, model.effort && model.effort !== 'default' ? `${name} ${effortLabel(model.effort)}` : name);
  }
  return texts;
}

/** A marked zone of a picture that the user's text names. */
export interface ZoneReference {
  /** Number of the picture. */
  number: number;
  zone: number;
}
type ZoneSegment = { text: string; reference?: ZoneReference };

/** Splits a text at "Zone B in Image 2" where that picture has that zone. */
export function splitZoneReferences(text: string, pictures: readonly SentPicture[]): ZoneSegment[] {
  const segments: ZoneSegment[] = [];
  let from = 0;
  for (const match of text.matchAll(/\bZone ([a-z]) in Image (\d+)\b/gi)) {
    const reference = { number: Number(match[2]), zone: (match[1] ?? 'A').toUpperCase().charCodeAt(0) - 65 };
    const picture = pictures.find(({ number }) => number === reference.number);
    if (!picture?.marks?.items.some((item) => 'zone' in item && item.zone === reference.zone)) continue;
    if (match.index > from) segments.push({ text: text.slice(from, match.index) });
    segments.push({ text: match[0], reference });
    from = match.index + match[0].length;
  }
  if (from < text.length) segments.push({ text: text.slice(from) });
  return segments;
}

/** The first words of a text on one line. */
export function clipText(text: string, length: number): string {
  const short = text
    .slice(0, length + 1)
    .replace(/\s+/g, ' ')
    .trim();
  return text.length > length ? `${cutText(short, length).trimEnd()}…` : short;
}

/** Markdown as one reads it aloud: without code blocks and signs. */
export function plainWords(text: string): string {
  return text
    .replace(/^(```|~~~)[\s\S]*?(?:^\1.*$|$(?![\s\S]))/gm, '')
    .replace(/!?\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/^\s*(?:#+|>|[-*+]) /gm, '')
    .replace(/\*\*|`/g, '');
}

/** What a turn is called in the list of turns. */
export function turnHeadline({ text, goal, skill, skills }: Turn): string {
  return clipText(text, 160) || (goal ? 'Goal' : (skill ?? skills?.[0] ?? 'Attachments'));
}
