import type { Box } from '@varnok/canvas-core/interface';
import type { LiveViewport } from './live-viewport';

/** In screen pixels from the stage's upper left corner. */
export interface StageRect {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

interface DrawnFrame {
  readonly wrap: HTMLElement;
  /** The box that the frame's layers are placed in. */
  readonly content: HTMLElement;
}

/** How far something is moved while it is dragged, and the size it has meanwhile; in world units. */
export interface Preview {
  readonly dx?: number;
  readonly dy?: number;
  readonly width?: number;
  readonly height?: number;
  readonly opacity?: number;
  /** Its own coordinates, in place of sides that hold it: it would grow away from them. */
  readonly place?: Pick<Box, 'x' | 'y'>;
  /** Styles that would keep it from its new size, with what they are instead. */
  readonly freed?: Readonly<Record<string, string | null>>;
  /** It is a copy that is shown so; the item itself stays. */
  readonly isCopy?: boolean;
}

/** A part of the stage that a press or a pointer over it doesn't mean a frame or layer by. */
const CONTROLS =
  '.cv-handle, .cv-line-endpoint, .cv-zoom-float, .cv-status-wrap, .cv-notice, .cv-drawing-bar, .cv-draft-text';

/**
 * What the stage has drawn, by id. Measuring is apart from drawing: a box is
 * read once after a change and kept in world units, so that panning, zooming
 * and dragging only calculate.
 */
export class StageElements {
  readonly #live: LiveViewport;
  readonly #frames = new Map<string, DrawnFrame>();
  /** The frames' names, which stand over the world in screen pixels. */
  readonly #labels = new Map<string, HTMLElement>();
  readonly #layers = new Map<string, Element>();
  /** What a loose layer stands in; it is moved by this, since the layer itself has no place. */
  readonly #wraps = new Map<string, HTMLElement>();
  readonly #boxes = new Map<string, Box>();
  /** Elements that look different from their record, with the style they go back to. */
  readonly #previewed = new Map<ElementCSSInlineStyle, string>();
  /** What is dragged in place of items that are about to be copied. */
  readonly #copies = new Map<Element, HTMLElement | SVGElement>();

  constructor(live: LiveViewport) {
    this.#live = live;
  }

  addFrame(id: string, frame: DrawnFrame): () => void {
    this.#frames.set(id, frame);
    return () => {
      if (this.#frames.get(id) === frame) this.#frames.delete(id);
    };
  }

  addLabel(frameId: string, label: HTMLElement): () => void {
    this.#labels.set(frameId, label);
    return () => this.#labels.delete(frameId);
  }

  addPageLayer(id: string, wrap: HTMLElement): () => void {
    this.#wraps.set(id, wrap);
    return () => {
      if (this.#wraps.get(id) === wrap) this.#wraps.delete(id);
    };
  }

  addLayer(id: string, element: Element): void {
    this.#layers.set(id, element);
  }

  removeLayer(id: string, element: Element): void {
    if (this.#layers.get(id) === element) this.#layers.delete(id);
  }

  layerElement(id: string): HTMLElement | SVGElement | undefined {
    return this.#layers.get(id) as HTMLElement | SVGElement | undefined;
  }

  /** All layers that are drawn, with their elements. */
  layers(): IterableIterator<[id: string, element: Element]> {
    return this.#layers.entries();
  }

  /** What stands on the page for a frame or loose layer. */
  wrapOf(id: string): HTMLElement | undefined {
    return this.#frames.get(id)?.wrap ?? this.#wraps.get(id);
  }

  /** The box that a frame's layers are placed in. */
  frameContent(id: string): HTMLElement | undefined {
    return this.#frames.get(id)?.content;
  }

  /** The drawn frame or layer; nothing for what is hidden or being drawn by an agent. */
  elementOf(id: string): HTMLElement | SVGElement | undefined {
    const frame = this.#frames.get(id);
    if (frame) return frame.wrap.dataset.drawing ? undefined : frame.content;
    const layer = this.layerElement(id);
    return layer && !hostWrap(layer)?.dataset.drawing ? layer : undefined;
  }

  /** In world units; nothing for what isn't drawn or takes no room. */
  boxOf(id: string): Box | undefined {
    const known = this.#boxes.get(id);
    if (known) return known;
    const element = this.elementOf(id);
    const box = element && this.measure(element);
    if (box) this.#boxes.set(id, box);
    return box;
  }

  stageRectOf(id: string): StageRect | undefined {
    const box = this.boxOf(id);
    return box && this.toStageRect(box);
  }

  toStageRect({ x, y, width, height }: Box): StageRect {
    const { zoom, ...origin } = this.#live.shown;
    return { left: origin.x + x * zoom, top: origin.y + y * zoom, width: width * zoom, height: height * zoom };
  }

  /** After a change of document, fonts or sizes. */
  forgetBoxes(): void {
    this.#live.forgetPlace();
    this.#boxes.clear();
  }

  /** The box that an element is seen in, in world units. */
  measure(element: Element): Box | undefined {
    const stage = this.#live.stageRect();
    const rect = element.getBoundingClientRect();
    if (!stage || stage.width * stage.height === 0 || rect.width + rect.height === 0) return undefined;
    const { x, y, zoom } = this.#live.shown;
    return {
      x: (rect.left - stage.left - x) / zoom,
      y: (rect.top - stage.top - y) / zoom,
      width: rect.width / zoom,
      height: rect.height / zoom,
    };
  }

  /**
   * Shows an item elsewhere or in another size until `endPreviews`. It moves by
   * the property `translate`, which changes neither layout nor its own place.
   */
  preview(id: string, { dx = 0, dy = 0, width, height, opacity, place, freed = {}, isCopy = false }: Preview): void {
    const frame = this.#frames.get(id);
    const mover = frame?.wrap ?? this.#wraps.get(id) ?? this.layerElement(id);
    const sized = frame?.wrap ?? this.layerElement(id);
    if (!mover || !sized) return;
    if (isCopy) {
      const copy = this.#copies.get(mover) ?? copyOf(mover);
      this.#copies.set(mover, copy);
      copy.style.translate = this.#movedBy(mover, dx, dy);
      return;
    }
    this.#keepStyle(mover);
    mover.style.translate = this.#movedBy(mover, dx, dy);
    const label = this.#labels.get(id);
    if (label) {
      const { zoom } = this.#live.shown;
      this.#keepStyle(label);
      label.style.translate = `${dx * zoom}px ${dy * zoom}px`;
    }
    if (width === undefined && height === undefined && opacity === undefined) return;
    this.#keepStyle(sized);
    if (place) Object.assign(sized.style, { inset: 'auto', left: `${place.x}px`, top: `${place.y}px` });
    for (const [name, value] of Object.entries(freed)) Reflect.set(sized.style, name, value ?? '');
    if (width !== undefined) sized.style.width = `${width}px`;
    if (height !== undefined) sized.style.height = `${height}px`;
    if (opacity !== undefined) sized.style.opacity = String(opacity);
  }

  endPreviews(): void {
    for (const [element, style] of this.#previewed) element.style.cssText = style;
    this.#previewed.clear();
    for (const copy of this.#copies.values()) copy.remove();
    this.#copies.clear();
  }

  /** An element was drawn anew while it is dragged: this is now the style it goes back to. */
  styled(element: ElementCSSInlineStyle): void {
    if (this.#previewed.has(element)) this.#previewed.set(element, element.style.cssText);
  }

  #keepStyle(element: ElementCSSInlineStyle): void {
    if (!this.#previewed.has(element)) this.#previewed.set(element, element.style.cssText);
  }

  #movedBy(element: ElementCSSInlineStyle, dx: number, dy: number): string {
    const style = this.#previewed.get(element) ?? element.style.cssText;
    const own = /(?:^|;)\s*translate:\s*([^;]+)/.exec(style)?.[1]?.trim() ?? 'none';
    const [across = '0px', down = '0px'] = own === 'none' ? [] : own.split(/\s+(?![^(]*\))/);
    return `calc(${across} + ${dx}px) calc(${down} + ${dy}px)`;
  }

  /** The frame or layer under the pointer, the innermost one; nothing over the stage's own controls. */
  itemAt(event: Event): string | undefined {
    let layer: string | undefined;
    for (const target of event.composedPath()) {
      if (target === this.#live.stage) break;
      if (!(target instanceof HTMLElement || target instanceof SVGElement)) continue;
      if (target.matches(CONTROLS)) return undefined;
      layer ??= target.dataset.layerId ?? target.dataset.pageLayerId;
      if (target.dataset.labelOf) return target.dataset.labelOf;
      if (target.classList.contains('cv-frame-wrap')) {
        return target.dataset.drawing ? undefined : (layer ?? target.dataset.frameId);
      }
    }
    return layer;
  }
}

/** The frame around a layer's element, which stands in a shadow root. */
function hostWrap(element: Element): HTMLElement | null | undefined {
  const root = element.getRootNode();
  return root instanceof ShadowRoot ? root.host.closest<HTMLElement>('.cv-frame-wrap') : undefined;
}

/** A copy of what is drawn, right over it. Unlike the browser's own it has what stands in a shadow root, too. */
function copyOf(element: HTMLElement | SVGElement): HTMLElement | SVGElement {
  const copy = element.cloneNode(true) as HTMLElement | SVGElement;
  const hosts = copy.querySelectorAll('.cv-artboard-shadow-host');
  element.querySelectorAll('.cv-artboard-shadow-host').forEach(({ shadowRoot }, at) => {
    const root = shadowRoot && hosts[at]?.attachShadow({ mode: 'open' });
    if (!root) return;
    root.adoptedStyleSheets = shadowRoot.adoptedStyleSheets;
    root.append(...Array.from(shadowRoot.childNodes, (child) => child.cloneNode(true)));
  });
  element.after(copy);
  return copy;
}

/** An element's box inside its container, in whole world units from the inner edge of the container's border. */
export function localRect(element: Element, container: Element, zoom: number): Box {
  const rect = element.getBoundingClientRect();
  const outer = container.getBoundingClientRect();
  const { borderLeftWidth, borderTopWidth } = getComputedStyle(container);
  const inner = (start: number, border: string) => start + (Number.parseFloat(border) || 0) * zoom;
  return {
    x: Math.round((rect.left - inner(outer.left, borderLeftWidth)) / zoom),
    y: Math.round((rect.top - inner(outer.top, borderTopWidth)) / zoom),
    width: Math.max(4, Math.round(rect.width / zoom)),
    height: Math.max(4, Math.round(rect.height / zoom)),
  };
}
