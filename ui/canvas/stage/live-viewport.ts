import {
  FIRST_VIEW,
  isSignificantZoomChange,
  type Point,
  shownView,
  type Viewport,
  viewportTransform,
} from './viewport';

/** Milliseconds after the last step of the wheel until the world is drawn anew. */
const SETTLE_DELAY = 120;

/**
 * Zoom and place of the world, outside React: a step of the wheel writes one
 * transform, and whoever has something to move with it listens.
 */
export class LiveViewport {
  #view = FIRST_VIEW;
  /** The world is moved as it was drawn last, also between whole pixels. */
  #gesturing = false;
  #settledZoom = 1;
  #timer: number | undefined;
  #stage: HTMLElement | undefined;
  #world: HTMLElement | undefined;
  /** Client rectangle of the stage; read again when it may have changed. */
  #stageRect: DOMRect | undefined;
  /** What the stage measured when it was last drawn. */
  #size: Pick<DOMRect, 'width' | 'height'> | undefined;
  readonly #listeners = new Set<(view: Viewport) => void>();
  readonly #sized = new Set<HTMLElement>();
  readonly #settled = new Set<HTMLElement>();

  /** Always the newest, for whatever calculates with it. */
  get current(): Viewport {
    return this.#view;
  }

  /** The view as it is drawn: at rest on whole pixels. */
  get shown(): Viewport {
    return shownView(this.#view, this.#gesturing);
  }

  get isGesturing(): boolean {
    return this.#gesturing;
  }

  get stage(): HTMLElement | undefined {
    return this.#stage;
  }

  /** Decides what a stage of another size shows, before that is painted. */
  resized: () => void = () => this.keepMiddle();

  /** Answers what ends the connection. */
  attach(stage: HTMLElement, world: HTMLElement): () => void {
    this.#stage = stage;
    this.#world = world;
    const observer = new ResizeObserver(() => {
      this.#stageRect = undefined;
      this.resized();
      const rect = this.stageRect();
      // Out of sight it has no size, and comes back to what was in its middle.
      if (rect && rect.width > 0) this.#size = rect;
      this.#tell();
    });
    observer.observe(stage);
    this.#draw();
    return () => {
      observer.disconnect();
      clearTimeout(this.#timer);
      this.#stage = undefined;
      this.#world = undefined;
      this.#stageRect = undefined;
      this.#size = undefined;
    };
  }

  /** What stood in the middle of a stage that has got another size does so again. */
  keepMiddle(): void {
    const last = this.#size;
    const now = this.stageRect();
    if (!last || !now || last.width * now.width === 0) return;
    const { x, y, zoom } = this.#view;
    this.set({ x: x + (now.width - last.width) / 2, y: y + (now.height - last.height) / 2, zoom });
  }

  /** Told after each change of the view or of the stage's size. */
  subscribe(listener: (view: Viewport) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /**
   * For elements of the world that keep their size on screen: they carry the
   * zoom as `--zoom`. On the world itself it would restyle every layer. Fits `ref`.
   */
  readonly keepSize = (element: HTMLElement | null): (() => void) | undefined => {
    if (!element) return undefined;
    this.#sized.add(element);
    element.style.setProperty('--zoom', String(this.#view.zoom));
    return () => this.#sized.delete(element);
  };

  /** The same for what may wait until the zooming ends, as hairlines can: every change of them costs a repaint. */
  readonly keepSizeAtRest = (element: HTMLElement | null): (() => void) | undefined => {
    if (!element) return undefined;
    this.#settled.add(element);
    element.style.setProperty('--zoom', String(this.#view.zoom));
    return () => this.#settled.delete(element);
  };

  /** Gives the keys to the canvas. Whoever came by the keyboard sees by the ring where they go. */
  focusStage(isByKey = false): void {
    // With the focus already, it would keep the ring that keys have left.
    if (!isByKey && this.#stage?.matches(':focus-visible')) this.#stage.blur();
    this.#stage?.focus({ preventScroll: true, focusVisible: isByKey } as FocusOptions);
  }

  /** The canvas is used while nobody has the keys: from now on it has them, and nothing that comes up takes them. */
  takeFreeKeys(): void {
    if (document.activeElement === document.body) this.focusStage();
  }

  /** The stage may have moved without changing its size. */
  forgetPlace(): void {
    this.#stageRect = undefined;
  }

  stageRect(): DOMRect | undefined {
    this.#stageRect ??= this.#stage?.getBoundingClientRect();
    return this.#stageRect;
  }

  toStage(clientX: number, clientY: number): Point {
    const { left = 0, top = 0 } = this.stageRect() ?? {};
    return { x: clientX - left, y: clientY - top };
  }

  set(view: Viewport): void {
    const isZoomed = view.zoom !== this.#view.zoom;
    this.#view = view;
    if (isZoomed) this.#resize(this.#sized);
    this.#draw();
    this.#tell();
  }

  /** A continuous change goes on; it ends by itself unless something holds it, such as a pressed button. */
  noteZoomChange(zoom: number, holding: boolean): void {
    clearTimeout(this.#timer);
    const isFar = isSignificantZoomChange(zoom, this.#settledZoom);
    if (isFar) this.#settledZoom = zoom;
    this.#setGesturing(!isFar);
    if (!holding) this.#timer = window.setTimeout(() => this.settleZoom(this.#view.zoom), SETTLE_DELAY);
  }

  settleZoom(zoom: number): void {
    clearTimeout(this.#timer);
    this.#settledZoom = zoom;
    this.#setGesturing(false);
  }

  #setGesturing(gesturing: boolean): void {
    if (!gesturing) this.#resize(this.#settled);
    if (gesturing === this.#gesturing) return;
    this.#gesturing = gesturing;
    this.#draw();
    this.#tell();
  }

  #resize(elements: ReadonlySet<HTMLElement>): void {
    const zoom = String(this.#view.zoom);
    for (const { style } of elements) {
      if (style.getPropertyValue('--zoom') !== zoom) style.setProperty('--zoom', zoom);
    }
  }

  #draw(): void {
    if (!this.#world) return;
    this.#world.style.transform = viewportTransform(this.#view, this.#gesturing);
    this.#world.toggleAttribute('data-gesturing', this.#gesturing);
    // Moved and scaled as it was painted last. Of a world seen from afar the browser would paint all of it at full size.
    this.#world.style.willChange = this.#gesturing && this.#settledZoom >= 1 ? 'transform' : '';
  }

  #tell(): void {
    for (const listener of this.#listeners) listener(this.#view);
  }
}
