/*
 * Holds the built-in looks, each a set of tokens with a few written principles, and a registry
 * that hands them out by id. The registry starts from the built-in list unless given another, and
 * further styles can be registered over or beside those. Ids are trimmed and lower-cased on
 * registering and on lookup, so both meet at the same key. Deep copies on the way in and out keep
 * callers from changing stored styles through an object they hold.
 */
import type { PartialTokens } from '../document/new-document';

/** A look that a design can start from. */
export interface CanvasStyle {
  /** Lower case. */
  readonly id: string;
  readonly name: string;
  /** One sentence. */
  readonly summary: string;
  readonly builtIn?: boolean;
  readonly tokens: PartialTokens;
  readonly principles: readonly string[];
}

/**
 * The ui font of all six built-in styles, and the display font of Varnok Graphite too. The generic
 * family at the end takes over when the named font is not available.
 */
const MANROPE = '"Manrope", sans-serif';
/**
 * Display font of Swiss Grid and Technical Mono. The serif display fonts are written out in their
 * styles, as each occurs once.
 */
const SPACE_GROTESK = '"Space Grotesk", sans-serif';
const PLEX_MONO = '"IBM Plex Mono", monospace';

/**
 * The order here is the order in which list() returns them. All six styles use the same token
 * names, apart from surfaceHover, which only Varnok Graphite has. In the other five the border is
 * the ink colour with a low alpha: rgba(23, 22, 20, 0.14) is #171614 at 14 percent. Change the ink
 * of one of these and its border has to follow.
 */
export const INITIAL_CANVAS_STYLES: readonly CanvasStyle[] = [
  {
    id: 'varnok-graphite',
    name: 'Varnok Graphite',
    summary:
      'Calm dark graphite workspace with crisp hairlines, Manrope UI typography, and disciplined monochrome contrast.',
    builtIn: true,
    tokens: {
      colors: {
        bg: '#121214',
        surface: '#18181b',
        surfaceHover: '#222226',
        ink: '#f4f4f5',
        muted: '#a1a1aa',
        border: 'rgba(255, 255, 255, 0.11)',
        accent: '#e4e4e7',
        accentInk: '#111113',
      },
      fonts: { display: MANROPE, ui: MANROPE, mono: PLEX_MONO },
      radii: { sm: '6px', md: '10px', lg: '14px', pill: '9999px' },
      spacing: { xs: '4px', sm: '8px', md: '12px', lg: '16px', xl: '24px' },
    },
    principles: [
      'Step through neutral luminance; no neon, no purple gradients.',
      'Paint strokes inside as inset hairlines, so that changing a border never moves its neighbours.',
      'Dense controls with labels of 12 to 13 px, and quiet and active states that differ clearly.',
    ],
  },
  {
    id: 'editorial-paper',
    name: 'Editorial Paper',
    summary:
      'Warm off-white editorial surface with Instrument Serif headlines, dark charcoal ink, and hairline dividers.',
    builtIn: true,
    tokens: {
      colors: {
        bg: '#faf7f2',
        surface: '#ffffff',
        ink: '#171614',
        muted: '#645f57',
        border: 'rgba(23, 22, 20, 0.14)',
        accent: '#171614',
        accentInk: '#faf7f2',
      },
      fonts: { display: '"Instrument Serif", Georgia, serif', ui: MANROPE, mono: PLEX_MONO },
      radii: { sm: '4px', md: '8px', lg: '12px', pill: '9999px' },
      spacing: { xs: '6px', sm: '12px', md: '20px', lg: '32px', xl: '48px' },
    },
    principles: [
      'Give display headlines room and tight tracking (-0.02em).',
      'Separate with hairlines and type scale, not with heavy drop shadows.',
    ],
  },
  {
    id: 'swiss-grid',
    name: 'Swiss Grid',
    summary: 'High-contrast modernist grid using Space Grotesk, strict alignment, and tabular figures.',
    builtIn: true,
    tokens: {
      colors: {
        bg: '#f7f7f5',
        surface: '#ffffff',
        ink: '#0c0c0d',
        muted: '#52525b',
        border: 'rgba(12, 12, 13, 0.18)',
        accent: '#d9381e',
        accentInk: '#ffffff',
      },
      fonts: { display: SPACE_GROTESK, ui: MANROPE, mono: PLEX_MONO },
      radii: { sm: '2px', md: '4px', lg: '6px', pill: '9999px' },
      spacing: { xs: '4px', sm: '8px', md: '16px', lg: '24px', xl: '40px' },
    },
    principles: [
      'Set every element on a grid column and the baseline rhythm.',
      'One strong signal accent, used sparingly.',
    ],
  },
  {
    id: 'warm-craft',
    name: 'Warm Craft',
    summary: 'Tactile studio palette in warm limestone, espresso ink, and terracotta accents with Fraunces + Manrope.',
    builtIn: true,
    tokens: {
      colors: {
        bg: '#f5f1ea',
        surface: '#fbf9f5',
        ink: '#1f1b16',
        muted: '#6d6459',
        border: 'rgba(31, 27, 22, 0.14)',
        accent: '#c2592c',
        accentInk: '#fffaf5',
      },
      fonts: { display: '"Fraunces", Georgia, serif', ui: MANROPE, mono: PLEX_MONO },
      radii: { sm: '8px', md: '12px', lg: '18px', pill: '9999px' },
      spacing: { xs: '6px', sm: '10px', md: '16px', lg: '24px', xl: '36px' },
    },
    principles: [
      'Balance the organic character of the serif with crisp controls.',
      'No pure black (#000) and no cold blue greys.',
    ],
  },
  {
    id: 'technical-mono',
    name: 'Technical Mono',
    summary: 'Precision instrumentation aesthetic on deep slate with IBM Plex Mono data labels and hairline frames.',
    builtIn: true,
    tokens: {
      colors: {
        bg: '#0e1013',
        surface: '#15181d',
        ink: '#ebeff5',
        muted: '#8b95a5',
        border: 'rgba(235, 239, 245, 0.12)',
        accent: '#38bdf8',
        accentInk: '#07131a',
      },
      fonts: { display: SPACE_GROTESK, ui: MANROPE, mono: PLEX_MONO },
      radii: { sm: '4px', md: '6px', lg: '10px', pill: '9999px' },
      spacing: { xs: '4px', sm: '8px', md: '12px', lg: '20px', xl: '28px' },
    },
    principles: [
      'Monospace for metrics, codes, shortcuts and tabular columns only.',
      'Borders of 1 px inside their boxes, high contrast on data text.',
    ],
  },
  {
    id: 'quiet-luxury',
    name: 'Quiet Luxury',
    summary: 'Airy stone canvas with Newsreader display typography, muted slate-bronze accents, and unhurried spacing.',
    builtIn: true,
    tokens: {
      colors: {
        bg: '#f7f6f3',
        surface: '#fcfbf9',
        ink: '#1c1b19',
        muted: '#706c64',
        border: 'rgba(28, 27, 25, 0.1)',
        accent: '#594e43',
        accentInk: '#fcfbf9',
      },
      fonts: { display: '"Newsreader", Georgia, serif', ui: MANROPE, mono: PLEX_MONO },
      radii: { sm: '6px', md: '10px', lg: '16px', pill: '9999px' },
      spacing: { xs: '8px', sm: '14px', md: '24px', lg: '36px', xl: '56px' },
    },
    principles: [
      'Whitespace carries the layout; no superfluous badges or pills.',
      'Subtle tonal contrast and refined changes of weight.',
    ],
  },
];

/** The styles that agents can choose from. What goes in and out is copied. */
export class CanvasStyleRegistry {
  /**
   * A Map keeps insertion order and one entry per key. The private field leaves the methods below
   * as the only way to the stored objects.
   */
  readonly #styles = new Map<string, CanvasStyle>();

  constructor(initial: readonly CanvasStyle[] = INITIAL_CANVAS_STYLES) {
    // The id is used as it stands, so styles passed in here need ids that are already trimmed and
    // lower case; get() looks for nothing else. When two share an id, the later one stays.
    for (const style of initial) this.#styles.set(style.id, structuredClone(style));
  }

  /** Takes the place of a style with the same id. */
  register(style: CanvasStyle): CanvasStyle {
    // ' Swiss-Grid ' becomes 'swiss-grid' and so replaces the built-in style.
    const id = keyOf(style.id);
    // Checked after trimming, so an id made only of spaces is refused as well.
    if (id === '') throw new Error('Style id cannot be empty.');
    // The cleaned id is written into the style too, so that its id and its key agree. A replaced
    // style keeps its old place in the list, because setting an existing Map key does not move it.
    // structuredClone throws on functions, so a style has to be plain data.
    this.#styles.set(id, structuredClone({ ...style, id }));
    // A second copy, since returning the stored one would let the caller edit the registry.
    return structuredClone({ ...style, id });
  }

  /**
   * Accepts ids in any case and with spaces around them. null and undefined look up a key that
   * register() refuses, and an unknown id gives undefined, which structuredClone passes through.
   */
  get(id: string | null | undefined): CanvasStyle | undefined {
    return structuredClone(this.#styles.get(keyOf(id ?? '')));
  }

  list(): CanvasStyle[] {
    // The array and the styles in it are new with each call, so callers may sort or edit them
    // freely.
    return structuredClone([...this.#styles.values()]);
  }
}

/**
 * Shared by register() and get(); a change made for one of them alone would leave styles that
 * cannot be found.
 */
function keyOf(id: string): string {
  return id.trim().toLowerCase();
}
