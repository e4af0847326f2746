/*
 * Derives what the summary shows from the turns and the plan of a session: a flat list of sources
 * with titles and image URLs, the most telling plan item, and short token counts. The functions
 * keep no state and leave their arguments unchanged.
 */
import type { ImageMarks } from '../images/marks-record';
import type { PlanItem } from '../turns/plan-and-context';
import type { Turn } from '../turns/turn';

/** A picture or appshot of the conversation. */
export interface SessionSource {
  id: string;
  kind: 'Appshot' | 'Image';
  /** Of an appshot its application. */
  name: string;
  /** Window title of an appshot. */
  title?: string;
  /** What the window said. */
  text?: string;
  complete?: boolean;
  /** Base64. */
  image?: string;
  mime?: string;
  marks?: ImageMarks;
  number?: number;
}

/** Newest first. */
export function sessionSources(turns: readonly Turn[]): SessionSource[] {
  // `at` is the place within the turn before reversing, so ids and names like `Image 2` don't
  // shift when later turns arrive. Reversing the flat list puts the pictures of a turn before its
  // appshots. The list is new, so the turns keep their order.
  return turns
    .flatMap(({ id, appshots = [], pictures }): SessionSource[] => [
      ...appshots.map(({ app, title, text, complete, image }, at) => ({
        id: JSON.stringify([id, 'appshot', at]),
        kind: 'Appshot' as const,
        name: app,
        title: title || undefined,
        text,
        complete,
        image: image?.data,
        mime: image?.mime,
      })),
      ...pictures.map(({ name, data, mime, marks, number }, at) => ({
        id: JSON.stringify([id, 'image', at]),
        kind: 'Image' as const,
        name: name || `Image ${at + 1}`,
        image: data,
        mime,
        marks,
        number,
      })),
    ])
    .reverse();
}

export function sourceTitle({ name, title }: Pick<SessionSource, 'name' | 'title'>): string {
  return title ? `${name} — ${title}` : name;
}

/**
 * Call it only for a source that has an image, as the data goes into the URL unchecked.
 */
export function sourceImageUrl({ image, mime = 'image/png' }: Pick<SessionSource, 'image' | 'mime'>): string {
  return `data:${mime};base64,${image}`;
}

/** The item of the plan that tells most about where it stands. */
export function planHighlight(plan: readonly PlanItem[]): { item: PlanItem; label: string } | undefined {
  const active = plan.find(({ status }) => status === 'in_progress');
  if (active) return { item: active, label: 'In progress' };
  const next = plan.find(({ status }) => status === 'pending');
  if (next) return { item: next, label: 'Up next' };
  // Reached only when nothing is in progress or pending. An item that wasn't completed is
  // preferred over the last one, and an empty plan gives undefined.
  const item = plan.findLast(({ status }) => status !== 'completed') ?? plan.at(-1);
  return item && { item, label: item.status === 'completed' ? 'Completed' : 'Cancelled' };
}

/**
 * Cancelled items don't count, so a finished plan can stay below its length.
 */
export function completedCount(plan: readonly PlanItem[]): number {
  return plan.filter(({ status }) => status === 'completed').length;
}

/** 999, 12.0k, 150k, 1.5M. */
export function compactTokens(count: number): string {
  // Rounds to two decimals and drops closing zeros: 1,500,000 gives 150, then 1.5.
  if (count >= 1_000_000) return `${Math.round(count / 10_000) / 100}M`;
  // `toFixed` keeps the zero, so 1000 gives `1.0k`. From 100,000 on there is no decimal: 150,000
  // gives `150k`.
  if (count >= 1000) return `${(count / 1000).toFixed(count < 100_000 ? 1 : 0)}k`;
  return String(count);
}
