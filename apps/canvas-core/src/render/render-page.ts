/** A page that is never shown. One job at a time uses it. */
export interface RenderPage {
  /** It can't be used any more: somebody closed it, or its browser has ended. */
  readonly closed: boolean;
  setViewport(viewport: Viewport): Promise<void>;
  /** Replaces the document; completes when it has loaded. */
  setContent(html: string): Promise<void>;
  /** The value of an expression, which the page hands over as plain data; a promise is awaited. */
  evaluate(expression: string): Promise<unknown>;
  /** Puts a file of this computer into the window's `varnokFile`, an input element. */
  giveFile(path: string): Promise<void>;
  /** PNG of the viewport, in device pixels. */
  screenshot(): Promise<Uint8Array>;
  /** Ends its work too; a second call does nothing. */
  close(): void;
}

export interface Viewport {
  /** CSS pixels. */
  readonly width: number;
  readonly height: number;
  /** Device pixels for one CSS pixel. */
  readonly scale: number;
}

/** Opens pages. They load nothing from outside and run no scripts but those of `evaluate`. */
export interface RenderPageProvider {
  newPage(): Promise<RenderPage>;
}
