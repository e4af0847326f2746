/** A page that is never shown. One job at a time uses it. */
export interface RenderPage {
  /** In CSS pixels. */
  setViewportSize(size: PageSize): Promise<void>;
  /** Replaces the document; completes when it has loaded. */
  setContent(html: string): Promise<void>;
  /** The value of an expression, which the page hands over as plain data; a promise is awaited. */
  evaluate(expression: string): Promise<unknown>;
  /** PNG of the viewport, in device pixels. */
  screenshot(): Promise<Uint8Array>;
  /** Never fails, and a second call does nothing. */
  close(): Promise<void>;
}

export interface PageSize {
  readonly width: number;
  readonly height: number;
}

/** Opens pages. They load nothing from outside and run no scripts but those of `evaluate`. */
export interface RenderPageProvider {
  newPage(options: { readonly viewport: PageSize; readonly deviceScaleFactor: number }): Promise<RenderPage>;
  /** Gets ready for a page that will soon be asked for. */
  prepare?(): void;
}
