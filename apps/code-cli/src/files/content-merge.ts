import { isAscii } from 'node:buffer';
import { decodeNarrow, decodeText, encodeText, encodingOf, isBroken } from '@varnok/common/text-encoding';
import { splitLines } from '@varnok/desktop/shared/hunks';
import { isText } from './file-content';
import { mergeChange } from './line-merge';

/* Takes back a change of a file that may have got another encoding, or other line ends, with it or since. */

const MARK = '\uFEFF';

/** By its name, behind the mark if there is one. Plain letters are the same in all that have none. */
function encodingIn(content: Buffer): string | undefined {
  if (isAscii(content)) return undefined;
  const mark = decodeText(content, { keepMark: true })?.startsWith(MARK) ? MARK : '';
  return `${mark}${encodingOf(content)}`;
}

const MIXED = 'mixed';
function lineEndIn(text: string): string | undefined {
  if (!text.includes('\n')) return undefined;
  if (!text.includes('\r\n')) return '\n';
  return /(?<!\r)\n/.test(text) ? MIXED : '\r\n';
}

/** Which encoding or line end the file is to have, by those of its three states, and whether they differ. */
function goalOf([from, to, now]: readonly (string | undefined)[], usual: string) {
  // Where a state shows none, it has that of the others.
  const any = [now, from, to].find((each) => each && !each.startsWith(MARK)) ?? usual;
  const [base, theirs, mine] = [from ?? any, to ?? any, now ?? any];
  // Someone else alone may have changed it.
  return { goal: base === theirs ? mine : theirs, differs: base !== theirs || base !== mine };
}

/**
 * The content `now` with the change from `from` to `to` taken in, and the lines of it that stay since they are
 * `unclear`. Null stands for no file. Undefined when it can't be merged, or not be written in the encoding that the
 * file goes back to.
 */
export function mergeContent(
  from: Buffer,
  to: Buffer | null,
  now: Buffer,
): { content: Buffer | null; unclear: number[] } | undefined {
  const contents = [from, to ?? Buffer.alloc(0), now];
  const { goal: encoding, differs } = goalOf([from, to ?? now, now].map(encodingIn), 'utf-8');
  const alike = contents.find((content) => encodingIn(content) === encoding);
  // Every byte stays where it can, whatever the file's characters are. A mark would move with the first line.
  const isPlain = !differs && !encoding.startsWith(MARK);
  const asBytes = (isPlain || (alike && isBroken(alike))) && contents.every(isText);
  const texts = contents.map((content) => (asBytes ? content : inUtf8(content, encoding))?.toString('latin1'));
  const [base, theirs, mine] = texts;
  if (base === undefined || theirs === undefined || mine === undefined) return undefined;
  const ends = goalOf([base, to ? theirs : mine, mine].map(lineEndIn), '\n');
  const changesEnds = ends.differs && ends.goal !== MIXED;
  const plain = (text: string) => (changesEnds ? text.replaceAll('\r\n', '\n') : text);
  const { text, unclear } = mergeChange(plain(base), plain(theirs), plain(mine));
  if (!to && !text.trim()) return { content: null, unclear: [] };
  const merged = Buffer.from(changesEnds ? text.replaceAll('\n', ends.goal) : text, 'latin1');
  if (asBytes) return { content: merged, unclear };
  const [mark, name] = encoding.startsWith(MARK) ? [MARK, encoding.slice(1)] : ['', encoding];
  try {
    return { content: encodeText(mark + merged.toString(), alike, name), unclear };
  } catch {
    return undefined;
  }
}

function inUtf8(content: Buffer, goal: string): Buffer | undefined {
  const encoding = encodingOf(content);
  const isMixed = isBroken(content);
  if (isMixed && encoding !== 'utf-8') return undefined;
  // Commands add lines in one encoding to a text that is in another. What goes back to its own can't be told apart.
  if (!isMixed && (encoding !== 'windows-1252' || encoding === goal)) {
    const text = decodeText(content);
    return text === undefined ? undefined : Buffer.from(text);
  }
  const lines = splitLines(content.toString('latin1'));
  return Buffer.from(lines.map((line) => decodeNarrow(Buffer.from(line, 'latin1'))).join(''));
}
