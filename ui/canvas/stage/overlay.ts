import { type Box, findLayerInDoc, type LineGeometry } from '@varnok/canvas-core/interface';
import type { CanvasParts } from '../state/canvas-state';
import { boxLines, type Handle, type Mark, MarkLayer } from './mark-layer';
import type { StageRect } from './stage-elements';
import type { Point } from './viewport';

export const RESIZE_HANDLES = ['tl', 't', 'tr', 'r', 'br', 'b', 'bl', 'l'] as const;
export type ResizeHandle = (typeof RESIZE_HANDLES)[number];

/** A line to which something was aligned, in whole stage pixels. */
export interface GuideLine {
  readonly orientation: 'vertical' | 'horizontal';
  /** The x of a vertical line, the y of a horizontal one. */
  readonly pos: number;
  readonly start: number;
  readonly end: number;
}

/** What a drawing tool is about to make, in world units. */
export type DrawPreview =
  | ({ readonly kind: 'frame' | 'rect' | 'ellipse' | 'text' } & Box)
  | { readonly kind: 'line'; readonly x1: number; readonly y1: number; readonly x2: number; readonly y2: number };

/** Where dragged layers would go. */
export interface DropIndicator {
  readonly mode: 'reorder' | 'detach' | 'reparent';
  readonly badge?: string;
  /** What is dragged, as the pointer holds it. */
  readonly ghosts: readonly StageRect[];
  readonly containerRing?: StageRect;
  readonly indicator?: StageRect & { readonly orientation: 'vertical' | 'horizontal' };
}

/** What a gesture shows while it runs. */
export interface GestureMarks {
  readonly marquee?: StageRect;
  readonly draw?: DrawPreview;
  readonly guides?: readonly GuideLine[];
  readonly drop?: DropIndicator;
  /** How far the selected items are dragged, in world units. */
  readonly shift?: Point;
  /** The line whose end is dragged. */
  readonly line?: LineGeometry;
}

const BOX_HANDLES: readonly Handle[] = RESIZE_HANDLES.map((name) => ({
  className: `cv-handle ${name}`,
  data: { handle: name },
}));
/** From here on the boxes of selected things are one drawing: thousands of elements take too long. */
const MANY = 200;
const LEVEL_LINE: LineGeometry = { x1: 0, y1: 0.5, x2: 1, y2: 0.5 };

/**
 * Boxes, handles, guides and drop marks over the designs. They follow view and
 * drags by calculation alone; boxes are measured when something has changed.
 */
export class StageOverlay {
  readonly #parts: Pick<CanvasParts, 'store' | 'live' | 'elements'>;
  /** Stands where the world does, so that panning moves all its marks at once. */
  readonly #items = new MarkLayer();
  readonly #gesture = new MarkLayer();
  #marks: GestureMarks = {};
  #zoom = 0;

  constructor(parts: Pick<CanvasParts, 'store' | 'live' | 'elements'>) {
    this.#parts = parts;
  }

  attach(root: HTMLElement): () => void {
    root.append(this.#items.element, this.#gesture.element);
    const stop = this.#parts.live.subscribe(() => this.#follow());
    this.update();
    return () => {
      stop();
      root.replaceChildren();
    };
  }

  get marks(): GestureMarks {
    return this.#marks;
  }

  /** Shows other marks of a gesture; none when it has ended. */
  mark(marks: GestureMarks): void {
    const last = this.#marks;
    this.#marks = marks;
    if (last.drop !== marks.drop || last.line !== marks.line) this.update();
    else this.#drawGesture();
    if (last.shift !== marks.shift) this.#place();
  }

  /** After a change of what is selected, hovered or drawn. */
  update(): void {
    const { live } = this.#parts;
    // New boxes are measured from where the stage is now.
    live.forgetPlace();
    const { zoom } = live.shown;
    this.#zoom = zoom;
    this.#place();
    this.#items.draw(this.#marks.drop ? [] : [...this.#hoverMarks(zoom), ...this.#selectionMarks(zoom)]);
    this.#drawGesture();
  }

  #follow(): void {
    if (this.#parts.live.shown.zoom === this.#zoom) {
      this.#place();
      this.#drawGesture();
    } else this.update();
  }

  #place(): void {
    const { x, y, zoom } = this.#parts.live.shown;
    const { x: dx = 0, y: dy = 0 } = this.#marks.shift ?? {};
    this.#items.element.style.translate = `${x + dx * zoom}px ${y + dy * zoom}px`;
  }

  #rectOf(id: string, zoom: number): StageRect | undefined {
    const box = this.#parts.elements.boxOf(id);
    return box && { left: box.x * zoom, top: box.y * zoom, width: box.width * zoom, height: box.height * zoom };
  }

  #hoverMarks(zoom: number): Mark[] {
    const { hoverId, selection, editingId, altHeld } = this.#parts.store.getState();
    const rect = hoverId === undefined ? undefined : this.#rectOf(hoverId, zoom);
    if (!rect || hoverId === undefined || selection.includes(hoverId) || hoverId === editingId) return [];
    const marks: Mark[] = [{ key: 'hover', className: 'cv-hover-box', ...rect, data: { hoverId } }];
    const from = altHeld && selection.length === 1 ? this.#rectOf(selection[0] ?? '', zoom) : undefined;
    return from ? [...marks, ...distanceMarks(from, rect, zoom)] : marks;
  }

  #selectionMarks(zoom: number): Mark[] {
    const { selection, editingId, doc } = this.#parts.store.getState();
    const items = selection.flatMap((id) => {
      const rect = id === editingId ? undefined : this.#rectOf(id, zoom);
      return rect ? [{ id, rect }] : [];
    });
    const [first] = items;
    if (!first) return [];
    if (items.length > 1) {
      const rects = items.map(({ rect }) => rect);
      const members =
        items.length > MANY
          ? [
              {
                key: ' members',
                className: 'cv-many-boxes',
                left: 0,
                top: 0,
                lines: [1.5, 0.5].map((inset) => boxLines(rects, inset)),
              },
            ]
          : items.map(
              ({ id, rect }): Mark => ({
                key: id,
                className: 'cv-select-box member',
                ...rect,
                data: { selectedId: id, member: 'true' },
              }),
            );
      const group = unionRect(rects);
      const data = { groupSelectBox: 'true' };
      return [...members, { key: ' group', className: 'cv-group-select-box', ...group, handles: BOX_HANDLES, data }];
    }
    const { id, rect } = first;
    const layer = doc && findLayerInDoc(doc, id)?.layer;
    const data = { selectedId: id };
    if (layer?.kind === 'shape' && layer.shape === 'line' && layer.tag !== 'hr') {
      const { x1, y1, x2, y2 } = this.#marks.line ?? layer.line ?? LEVEL_LINE;
      const handles: Handle[] = [
        { className: 'cv-line-endpoint', data: { lineEndpoint: 'p1' }, at: { x: x1, y: y1 } },
        { className: 'cv-line-endpoint', data: { lineEndpoint: 'p2' }, at: { x: x2, y: y2 } },
      ];
      return [{ key: 'line', className: 'cv-line-ends', ...rect, handles, data }];
    }
    return [{ key: 'selected', className: 'cv-select-box', ...rect, handles: BOX_HANDLES, data }];
  }

  #drawGesture(): void {
    const { marquee, draw, guides = [], drop } = this.#marks;
    const marks: Mark[] = guides.map((guide) => {
      const { orientation, pos, start, end } = guide;
      const length = Math.max(1, end - start);
      const place =
        orientation === 'vertical'
          ? { left: pos, top: start, height: length }
          : { left: start, top: pos, width: length };
      return {
        key: orientation,
        className: 'cv-smart-guide',
        ...place,
        data: { orientation, smartGuide: orientation },
      };
    });
    if (drop) marks.push(...dropMarks(drop));
    if (draw) marks.push(...this.#drawMarks(draw));
    if (marquee) marks.push({ key: 'marquee', className: 'cv-marquee', ...marquee });
    this.#gesture.draw(marks);
  }

  #drawMarks(draw: DrawPreview): Mark[] {
    const { x, y, zoom } = this.#parts.live.shown;
    const data = { drawPreview: draw.kind, kind: draw.kind };
    if (draw.kind === 'line') {
      const [dx, dy] = [draw.x2 - draw.x1, draw.y2 - draw.y1];
      const length = Math.hypot(dx, dy);
      const from = { left: x + draw.x1 * zoom, top: y + draw.y1 * zoom };
      const line: Mark = {
        key: 'draw',
        className: 'cv-draw-preview-line',
        ...from,
        width: length * zoom,
        angle: Math.atan2(dy, dx),
        data,
      };
      if (Math.round(length) === 0) return [line];
      const under = { left: from.left + (dx * zoom) / 2, top: Math.max(from.top, from.top + dy * zoom) };
      return [line, dimension(under, `${Math.round(length)} px`)];
    }
    if (draw.width <= 0 && draw.height <= 0) return [];
    const box = {
      left: x + draw.x * zoom,
      top: y + draw.y * zoom,
      width: Math.max(1, draw.width) * zoom,
      height: Math.max(1, draw.height) * zoom,
    };
    const size = draw.kind === 'text' ? `${draw.width} px` : `${draw.width} × ${draw.height}`;
    const under = { left: box.left + box.width / 2, top: box.top + box.height };
    return [{ key: 'draw', className: 'cv-draw-preview', ...box, data }, dimension(under, size)];
  }
}

const dimension = (under: { left: number; top: number }, text: string): Mark => ({
  key: 'size',
  className: 'cv-dim-place',
  ...under,
  label: ['cv-draw-dim', text],
});

function dropMarks({ mode, badge, ghosts, containerRing, indicator }: DropIndicator): Mark[] {
  const marks: Mark[] = [];
  const drawn = ghosts.length > MANY ? [unionRect(ghosts)] : ghosts;
  if (containerRing) {
    marks.push({
      key: 'ring',
      className: 'cv-drop-container-ring',
      ...containerRing,
      data: { dropContainerRing: 'true' },
    });
  }
  const lowest = drawn.reduce((low, ghost) => (ghost.top + ghost.height > low.top + low.height ? ghost : low));
  drawn.forEach((ghost, at) => {
    marks.push({
      key: `ghost ${at}`,
      className: 'cv-flow-ghost',
      ...ghost,
      data: { mode, flowDragMode: mode },
      ...(badge && ghost === lowest && { label: ['cv-flow-detach-tag', badge] }),
    });
  });
  if (indicator) {
    const { orientation, ...bar } = indicator;
    marks.push({ key: 'bar', className: 'cv-flow-insert-bar', ...bar, data: { orientation, flowInsertBar: 'true' } });
  }
  return marks;
}

/** How far two items are apart, side by side and one over the other; figures are in world units. */
function distanceMarks(from: StageRect, to: StageRect, zoom: number): Mark[] {
  const marks: Mark[] = [];
  const [left, right] = from.left < to.left ? [from, to] : [to, from];
  const across = right.left - (left.left + left.width);
  if (across > 0) {
    marks.push({
      key: 'across',
      className: 'cv-distance',
      left: left.left + left.width,
      top: from.top + from.height / 2,
      width: across,
      height: 1,
      label: ['cv-distance-figure', String(Math.round(across / zoom))],
    });
  }
  const [upper, lower] = from.top < to.top ? [from, to] : [to, from];
  const down = lower.top - (upper.top + upper.height);
  if (down > 0) {
    marks.push({
      key: 'down',
      className: 'cv-distance',
      left: from.left + from.width / 2,
      top: upper.top + upper.height,
      width: 1,
      height: down,
      label: ['cv-distance-figure', String(Math.round(down / zoom))],
    });
  }
  return marks;
}

function unionRect(rects: readonly StageRect[]): StageRect {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const rect of rects) {
    left = Math.min(left, rect.left);
    top = Math.min(top, rect.top);
    right = Math.max(right, rect.left + rect.width);
    bottom = Math.max(bottom, rect.top + rect.height);
  }
  return { left, top, width: right - left, height: bottom - top };
}
