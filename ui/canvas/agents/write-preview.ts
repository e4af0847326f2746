import { validateHtmlCssSubset } from '@varnok/canvas-core/interface';
import type { CanvasToolDelta } from '@varnok/desktop/shared/code-protocol';
import { isPlainObject } from '@varnok/desktop/shared/values';
import type { FramePreviewState, FrameWrite, PreviewSection } from '../state/canvas-state';
import {
  findTopLevelValue,
  readClosedString,
  readPartialString,
  skipJsonWhitespace,
  sliceJsonObject,
} from './partial-json';

/** So many ended writes are remembered, for pieces that come late. */
const MAX_SETTLED_CALLS = 256;

/** The Code host may put the name of the canvas's server in front. */
const WRITE_SECTIONS = /^(?:varnok[-_]canvas_|varnok_)?canvas_write_sections$/;

/** What can be told of a write from the arguments that have arrived. */
interface WriteSectionsPreview {
  readonly canvasId?: string;
  readonly frameId?: string;
  /** Those that may be drawn. */
  readonly completedSections: readonly PreviewSection[];
  /** HTML of a further section has begun to arrive. */
  readonly hasBegun: boolean;
  /** Behind the last complete section; what stands before it is not read again. */
  readonly readTo: number;
}

const NOTHING: WriteSectionsPreview = { completedSections: [], hasBegun: false, readTo: 0 };

/** Reads on from what the shorter text has told. */
function parseWriteSectionsPreview(text: string, last = NOTHING): WriteSectionsPreview {
  const canvasId = last.canvasId ?? readClosedString(text, 'canvas_id');
  const frameId = last.frameId ?? readClosedString(text, 'frame_id');
  const completed: PreviewSection[] = [];
  let { readTo } = last;
  let hasBegun = false;
  let at = readTo;
  if (at === 0) {
    const list = findTopLevelValue(text, 'sections');
    at = text[list] === '[' ? list + 1 : text.length;
  }
  for (;;) {
    at = skipJsonWhitespace(text, at);
    if (text[at] === ',') at = skipJsonWhitespace(text, at + 1);
    if (text[at] !== '{') break;
    const object = sliceJsonObject(text, at);
    if (!object.closed) {
      hasBegun = Boolean(readPartialString(object.text, 'html')?.trim());
      break;
    }
    const section = readSection(object.text);
    if (section) completed.push(section);
    at = object.end;
    readTo = at;
  }
  const completedSections = completed.length > 0 ? [...last.completedSections, ...completed] : last.completedSections;
  return { canvasId, frameId, completedSections, hasBegun, readTo };
}

/** Nothing for what is no section, or holds what a design can't; the agent hears of it by its answer. */
function readSection(text: string): PreviewSection | undefined {
  let section: unknown;
  try {
    section = JSON.parse(text);
  } catch {
    return undefined;
  }
  if (!isPlainObject(section)) return undefined;
  const { id, html, css } = section;
  if (typeof id !== 'string' || typeof html !== 'string') return undefined;
  const styles = typeof css === 'string' ? css : '';
  return validateHtmlCssSubset(html, styles).valid ? { id, html, ...(styles && { css: styles }) } : undefined;
}

interface PreviewCall {
  readonly sessionID: string;
  readonly assistantMessageID: string;
  text: string;
  parsed: WriteSectionsPreview;
  /** What the frame shows of it; the same record until there is more to see. */
  shown: FrameWrite;
}

/** Follows the writes into one canvas while their arguments arrive. */
export class WriteSectionsPreviewTracker {
  readonly #canvasId: string;
  readonly #calls = new Map<string, PreviewCall>();
  readonly #settled = new Set<string>();
  #frames: ReadonlyMap<string, FramePreviewState> = new Map();

  constructor(canvasId: string) {
    this.#canvasId = canvasId;
  }

  applyDelta({ toolName, sessionID, callID, assistantMessageID, phase, delta }: CanvasToolDelta): void {
    if (!WRITE_SECTIONS.test(toolName)) return;
    const key = JSON.stringify([sessionID, callID]);
    if (phase === 'settled') return this.#settle(key);
    if (this.#settled.has(key)) return;
    let call = this.#calls.get(key);
    if (!call) {
      if (phase === 'ended') return this.#settle(key);
      const shown = { sessionID, sections: NOTHING.completedSections, hasBegun: false };
      call = { sessionID, assistantMessageID, text: '', parsed: NOTHING, shown };
      this.#calls.set(key, call);
    }
    if (!delta) return;
    call.text += delta;
    call.parsed = parseWriteSectionsPreview(call.text, call.parsed);
    const { canvasId = this.#canvasId, completedSections: sections } = call.parsed;
    if (canvasId !== this.#canvasId) return this.#settle(key);
    const hasBegun = call.shown.hasBegun || call.parsed.hasBegun || sections.length > 0;
    if (sections !== call.shown.sections || hasBegun !== call.shown.hasBegun) {
      call.shown = { sessionID, sections, hasBegun };
    }
  }

  /** The agent's answer is written anew. */
  discardStep(assistantMessageID: string, sessionID: string): void {
    this.#end((call) => call.assistantMessageID === assistantMessageID && call.sessionID === sessionID);
  }

  /** The frame's write is saved, or has failed. Without a session everybody's. */
  commitFrame(frameId: string, sessionID: string | undefined): void {
    this.#end((call) => call.parsed.frameId === frameId && (!sessionID || call.sessionID === sessionID));
  }

  /** Ends the writes of all sessions that have stopped. */
  keepSessions(isWorking: (sessionID: string) => boolean): void {
    this.#end((call) => !isWorking(call.sessionID));
  }

  /** By frame; the same records as before where nothing new can be seen. */
  frames(): ReadonlyMap<string, FramePreviewState> {
    const writes = new Map<string, FrameWrite[]>();
    for (const { parsed, shown } of this.#calls.values()) {
      if (parsed.canvasId === undefined || parsed.frameId === undefined) continue;
      writes.set(parsed.frameId, [...(writes.get(parsed.frameId) ?? []), shown]);
    }
    const last = this.#frames;
    const next = [...writes].map(([id, list]) => [id, keptState(last.get(id), list)] as const);
    const isSame = next.length === last.size && next.every(([id, state]) => last.get(id) === state);
    if (!isSame) this.#frames = new Map(next);
    return this.#frames;
  }

  #end(isOver: (call: PreviewCall) => boolean): void {
    for (const [key, call] of this.#calls) if (isOver(call)) this.#settle(key);
  }

  #settle(key: string): void {
    this.#calls.delete(key);
    this.#settled.delete(key);
    this.#settled.add(key);
    const [oldest] = this.#settled;
    if (this.#settled.size > MAX_SETTLED_CALLS && oldest !== undefined) this.#settled.delete(oldest);
  }
}

function keptState(last: FramePreviewState | undefined, writes: readonly FrameWrite[]): FramePreviewState {
  if (last?.writes.length === writes.length && writes.every((write, at) => write === last.writes[at])) return last;
  return { writes, sections: writes.flatMap(({ sections }) => sections) };
}
