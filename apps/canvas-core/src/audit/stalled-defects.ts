/*
 * Counts for each root how many attempts in a row left the same defects, and says when to stop. A
 * call of recordAttempt turns the warnings into one signature, compares it with the attempt stored
 * under that root id, replaces that entry and returns the verdict with its reason. The calls
 * therefore have to come in the order of the attempts, and after a reset a root begins at attempt
 * 1 again.
 */
import type { RenderWarning } from './warning-texts';

interface Attempt {
  readonly attempt: number;
  readonly signature: string;
  readonly count: number;
  /** Attempts in a row that changed nothing, the first included. */
  readonly stalled: number;
}

export interface CritiqueProgress {
  /** 1 for the first attempt of a root. */
  readonly attempt: number;
  readonly defectCount: number;
  readonly stalledOnSameDefect: boolean;
  readonly stalledDefectSignature: string | null;
  readonly consecutiveNoImprovement: number;
  readonly shouldStop: boolean;
  readonly reason: string;
}

/** Notices when an agent mends and mends, and the same defects stay. */
export class CritiqueTracker {
  readonly #limit: number;
  readonly #attempts = new Map<string, Attempt>();

  constructor(maxStalledAttempts = 3) {
    // Fractions are rounded down and the limit is at least 1: 2.9 gives 2, and 0 gives 1.
    this.#limit = Math.max(1, Math.floor(maxStalledAttempts));
  }

  recordAttempt(rootId: string, warnings: readonly RenderWarning[]): CritiqueProgress {
    const previous = this.#attempts.get(rootId);
    const attempt = (previous?.attempt ?? 0) + 1;
    const signature = signatureOf(warnings);
    const count = warnings.length;
    const isSame = previous !== undefined && previous.signature === signature && count >= previous.count;
    // With a limit of 3, the signatures A, B, B, B give 1, 1, 2, 3, and the last one stops. An
    // attempt without defects gives 0.
    const stalled = count === 0 ? 0 : isSame ? previous.stalled + 1 : 1;
    this.#attempts.set(rootId, { attempt, signature, count, stalled });
    const isStalled = stalled >= this.#limit;
    return {
      attempt,
      defectCount: count,
      stalledOnSameDefect: isStalled,
      stalledDefectSignature: isStalled ? signature : null,
      consecutiveNoImprovement: stalled,
      shouldStop: isStalled || count === 0,
      reason: reasonFor(count, isStalled, stalled, signature),
    };
  }

  /** Forgets one root, or all of them. */
  reset(rootId?: string): void {
    if (rootId) this.#attempts.delete(rootId);
    else this.#attempts.clear();
  }
}

function signatureOf(warnings: readonly RenderWarning[]): string {
  // The metric belongs to the signature, so a changed measurement starts the count anew. Sorting
  // below makes the order of the warnings irrelevant.
  const entries = warnings.map(({ code, layerId, metric }) => [code, layerId ?? '*', ...(metric ? [metric] : [])]);
  return entries
    .map((entry) => entry.join(':'))
    .sort()
    .join('|');
}

function reasonFor(count: number, isStalled: boolean, stalled: number, signature: string): string {
  if (count === 0) return 'All render defects resolved.';
  if (!isStalled) return 'Defects remain; continue directed fix.';
  return `Stopped after ${stalled} consecutive attempts with no improvement on defect(s): ${signature}.`;
}
