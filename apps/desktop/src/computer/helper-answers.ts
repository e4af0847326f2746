import type { Rect } from '../host/application-host';
import { isPng, isRecord } from '../shared/values';

/*
 * What the Windows helper answers. It reads windows of other applications, so an answer
 * may be anything; one that makes no sense fails the action, not the task.
 */

export interface AppWindow {
  pid: number;
  hwnd: number;
  app: string;
  title: string;
  /** The same for all windows of an application, also after it was started anew. */
  identity?: string;
  /** All of it, as the helper wants it back. */
  entry: Record<string, unknown>;
}
export interface WindowStatus {
  /** The window is in front. */
  foreground: boolean;
  /** Short name of the one that is. */
  front?: string;
  frontPid?: number;
  /** In screen pixels. */
  area: Rect;
}
export interface ObservedWindow {
  area: Rect;
  controls: unknown[];
  /** PNG in base64. */
  image?: string;
}
export interface ActionPoint {
  point: { x: number; y: number };
  area: Rect;
}

const unreadable = () => new Error('The answer about this window could not be read. Observe it and try again.');
const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);
const textOf = (value: unknown) => (typeof value === 'string' && value !== '' ? value : undefined);

export function readWindows(answer: unknown): AppWindow[] {
  if (!Array.isArray(answer)) throw unreadable();
  return answer.filter(isRecord).flatMap((entry) => {
    const { pid, hwnd, app, title, identity } = entry;
    if (!isNumber(pid) || !isNumber(hwnd) || typeof app !== 'string') return [];
    return { pid, hwnd, app, title: textOf(title) ?? '', identity: textOf(identity), entry };
  });
}

export function readStatus(answer: unknown): WindowStatus {
  const { foreground, front, frontPid, area } = isRecord(answer) ? answer : {};
  if (typeof foreground !== 'boolean') throw unreadable();
  return {
    foreground,
    front: textOf(front),
    frontPid: isNumber(frontPid) ? frontPid : undefined,
    area: readArea(area),
  };
}

export function readObserved(answer: unknown): ObservedWindow {
  const { area, controls, image } = isRecord(answer) ? answer : {};
  if (!Array.isArray(controls)) throw unreadable();
  return { area: readArea(area), controls, image: isPng(image) ? image : undefined };
}

export function readPoint(answer: unknown): ActionPoint {
  const { point, area } = isRecord(answer) ? answer : {};
  const { x, y } = isRecord(point) ? point : {};
  if (!isNumber(x) || !isNumber(y)) throw unreadable();
  return { point: { x, y }, area: readArea(area) };
}

function readArea(area: unknown): Rect {
  const { x, y, width, height } = isRecord(area) ? area : {};
  if (!isNumber(x) || !isNumber(y) || !isNumber(width) || !isNumber(height)) throw unreadable();
  return { x, y, width, height };
}
