/** Stands before and after crossed-out words. */
const STRUCK = '~~';

/** A text whose words are marked where they are crossed out, or where a tracked change is about them. */
export interface MarkedText {
  /** A mark goes on over all words that it is true of. */
  say(words: string, change: string, isStruck: boolean): void;
  endMarks(): void;
  /** What stands around the words, such as the end of a line. */
  add(text: string): void;
  read(): string;
}

export function createMarkedText(): MarkedText {
  const parts: string[] = [];
  let change = '';
  let isStruck = false;
  const strike = (value: boolean) => {
    if (value !== isStruck) parts.push(STRUCK);
    isStruck = value;
  };
  const say = (words: string, newChange: string, isNowStruck: boolean) => {
    if (newChange !== change) {
      strike(false);
      if (change) parts.push(']');
      if (newChange) parts.push(`[${newChange}: `);
      change = newChange;
    }
    strike(isNowStruck);
    parts.push(words);
  };
  return {
    say,
    endMarks: () => say('', '', false),
    add: (text) => void parts.push(text),
    read: () => parts.join(''),
  };
}
