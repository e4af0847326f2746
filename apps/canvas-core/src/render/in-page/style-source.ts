import type { AuthoredStyles } from './authored-styles';
import type { Counters } from './counters';
import type { ReadStyle } from './read-style';
import type { TagDefaults } from './tag-defaults';

/** A map of a layer's look while it is being filled. */
export type Fields = Record<string, unknown>;

/** What all layers of one section are read with. */
export interface PageStyles {
  readonly authored: AuthoredStyles;
  readonly defaults: TagDefaults;
  /** Counted when somebody asks for the first time. */
  readonly counters: () => Counters;
  /** Tells the agent what no layer can hold. */
  readonly warn: (text: string) => void;
}

/** An element or pseudo-element and what is around the layer that it becomes. */
export interface StyleSource {
  /** Absent for pseudo-elements. */
  readonly element?: Element;
  readonly read: ReadStyle;
  /** The elements as which the layer may be drawn. */
  readonly tags: readonly string[];
  /** Of the layer around it, or of the frame for a root. */
  readonly parent: ReadStyle;
  /** Drawn in a place of its own, it inherits nothing that can be relied on. */
  readonly isRoot: boolean;
  /** Whether its layer wouldn't get its size by itself: a field, or a loose box with nothing in it. */
  readonly needsSize: boolean;
}

export interface LayerStyles {
  readonly layout?: Fields;
  readonly style?: Fields;
  readonly effects?: Fields;
  readonly typography?: Fields;
}

export function filled(fields: Fields): Fields | undefined {
  return Object.keys(fields).length > 0 ? fields : undefined;
}

/** An element, its styles and what is around its layer. */
export interface Found<E extends Element = Element> {
  readonly element: E;
  readonly read: ReadStyle;
  readonly parent: ReadStyle;
  readonly isRoot: boolean;
  readonly common: { readonly id: string; readonly sectionId: string; readonly visible?: false };
}
