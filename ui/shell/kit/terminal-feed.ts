/** A piece the emulator reads in about a millisecond: it looks at the clock only between two. */
const PIECE = 16 * 1024;
/** Handed to the emulator and not read yet. */
const AHEAD = 16 * PIECE;
/**
 * What may wait behind it. Far more than the emulator keeps to scroll back to, and
 * little enough that a program the user stops has stopped a moment later.
 */
const WAITING = 4 * 1024 * 1024;

/** Switches of the screen, the cursor and the keys. They hold for all that comes after them. */
// oxlint-disable-next-line no-control-regex -- escape sequences begin so
const SWITCHES = /\x1b(?:\[[?!>][\d;]*[a-z]|[78=>c]|\([0AB])/g;

type Write = (bytes: Uint8Array, read: () => void) => void;

/**
 * Gives the output of a terminal to its emulator in small pieces. Of a program that
 * writes faster than it can be read, lines are left out that would have scrolled away unseen.
 */
export class TerminalFeed {
  private waiting: Uint8Array[] = [];
  private size = 0;
  private ahead = 0;

  constructor(private readonly write: Write) {}

  push(output: Uint8Array) {
    this.waiting.push(output);
    this.size += output.length;
    while (this.size > WAITING && this.waiting.length > 1) this.leaveOut();
    this.proceed();
  }

  private proceed() {
    while (this.ahead < AHEAD) {
      const [next] = this.waiting;
      if (!next) return;
      const piece = next.subarray(0, PIECE);
      if (next.length > PIECE) this.waiting[0] = next.subarray(PIECE);
      else this.waiting.shift();
      this.size -= piece.length;
      this.ahead += piece.length;
      this.write(piece, () => {
        this.ahead -= piece.length;
        this.proceed();
      });
    }
  }

  /** Drops the oldest output up to the end of a line; what was shown of a line before ends there. */
  private leaveOut() {
    const [oldest, next] = this.waiting.splice(0, 2);
    if (!oldest || !next) return;
    const latin = new TextDecoder('latin1');
    const lineEnd = next.indexOf(10) + 1;
    const dropped = latin.decode(oldest) + latin.decode(next.subarray(0, lineEnd));
    const start = new TextEncoder().encode(`\r\n${dropped.match(SWITCHES)?.join('') ?? ''}`);
    const kept = new Uint8Array(start.length + next.length - lineEnd);
    kept.set(start);
    kept.set(next.subarray(lineEnd), start.length);
    this.size += kept.length - oldest.length - next.length;
    this.waiting.unshift(kept);
  }
}
