/** What is known of a picture that an agent is about to judge. */
export interface VisualReviewInput {
  readonly task?: string;
  /** The canvas moved on since the picture. */
  readonly stale?: boolean;
  /** The picture shows a part of a piece. */
  readonly detail?: boolean;
  /** The picture shows one of several alternatives. */
  readonly variant?: boolean;
  readonly direction?: string;
}

export interface VisualReview {
  readonly scope: 'stale' | 'detail' | 'comparison' | 'composition';
  /** What the piece was meant to be. */
  readonly recorded_direction?: string;
  readonly guidance: string;
}

const BRIEF =
  "Judge the picture against the user's brief, also when there are no warnings; the recorded direction is only context.";
const COMPARISON =
  'Compare at equal scale: shared facts must be intact, and the requested difference visible in what draws attention and how the piece reads. Respect deliberately narrow variations.';
const COMPOSITION =
  'Where does the eye go first and next, and does that serve the purpose? Look for a detail specific to this subject, and for anything interchangeable, distracting or redundant.';
const RESTRAINT =
  'Respect deliberate choices. Asked only for critique, report visible evidence. When authorised, refine only where a concrete change helps, check its effect, and stop when the brief is met.';

/** What to judge in a picture. */
export function getCanvasVisualReview({ task, stale, detail, variant, direction }: VisualReviewInput): VisualReview {
  if (stale) {
    return { scope: 'stale', guidance: 'Check the latest revision before judging or changing this image.' };
  }
  if (detail || task === 'edit-by-id') {
    return {
      scope: 'detail',
      guidance:
        'Check the requested detail and any unintended changes to its neighbors. Stay within the requested scope.',
    };
  }
  const isComparison = variant || task === 'explore-variants';
  return {
    scope: isComparison ? 'comparison' : 'composition',
    ...(direction && { recorded_direction: direction }),
    guidance: [BRIEF, isComparison ? COMPARISON : COMPOSITION, RESTRAINT].join(' '),
  };
}
