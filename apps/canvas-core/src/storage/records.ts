/** One canvas in a listing. */
export interface CanvasSummary {
  readonly id: string;
  readonly name: string;
  readonly revision: number;
  readonly pageCount: number;
  readonly frameCount: number;
  /** Loose layers of all pages; layers inside frames don't count. */
  readonly layerCount: number;
  readonly updatedAt: string;
  readonly filePath: string;
}

/** A note of taste that agents read: personal ones hold for every project. */
export interface CanvasPreference {
  readonly id: string;
  readonly text: string;
  /** A canvas reference to a design that the note speaks of; for projects only. */
  readonly reference?: string;
  /** What the reference points at, in words. */
  readonly sourceName?: string;
}

export type PreferenceScope = 'personal' | 'project';

export interface CanvasPreferences extends Readonly<Record<PreferenceScope, readonly CanvasPreference[]>> {
  /** Says that a list lacks entries that its file may hold. */
  readonly warning?: string;
}

export interface CanvasPreferenceChange {
  readonly scope: PreferenceScope;
  readonly action: 'add' | 'update' | 'remove';
  readonly text?: string;
  readonly reference?: string;
  /** The entry to update or remove, as the requester last saw it. */
  readonly previous?: CanvasPreference;
}
