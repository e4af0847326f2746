import { cutText } from '@varnok/shell/lib/cut-text';
import { useMemo } from 'react';
import { isProse } from '../../files/viewer-kinds';
import { cutLongLines, type DiffLine, firstDiffLines } from '../../turns/diff-lines';
import './diff-preview.css';

const SHOWN = 400;
/** A minified file may be one endless line. */
const LINE_LENGTH = 20_000;
/** Code is hardly ever wider; paragraphs are, and nobody reads them sideways. */
const WIDEST = 120;

const CLASSES = { add: 'added', del: 'removed', hunk: 'hunk', context: undefined };

/** Lines of a diff. The gutter carries the colour, the text a breath of it, the sign the meaning. */
export function DiffLines({ file, lines, numbered }: { file: string; lines: readonly DiffLine[]; numbered?: boolean }) {
  const shown = useMemo(() => cutLongLines(lines), [lines]);
  const isWrapped = isProse(file) || shown.some(({ kind, text }) => kind !== 'hunk' && text.length > WIDEST);
  return (
    <ol className={numbered ? 'diff code-lines' : 'diff plain code-lines'} data-wrapped={isWrapped ? '' : undefined}>
      {shown.map(({ kind, number, text }, at) => (
        <li key={at} className={CLASSES[kind]} data-line={numbered ? number : undefined}>
          {text.length > LINE_LENGTH ? `${cutText(text, LINE_LENGTH)}…` : text}
        </li>
      ))}
    </ol>
  );
}

/** The first lines of a change, inside its step. */
export function TraceDiff({ file, patch }: { file: string; patch: string }) {
  const lines = useMemo(() => firstDiffLines(patch, SHOWN), [patch]);
  return <DiffLines file={file} lines={lines} />;
}
