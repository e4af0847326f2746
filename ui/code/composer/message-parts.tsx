import { Fragment, type ReactNode } from 'react';
import type { ComposerSegment } from '../message/composer-value';
import { BlockTokenView } from './editor/token-view';

interface MessagePartsProps {
  parts: readonly ComposerSegment[];
  renderText?: (text: string) => ReactNode;
}

/** A sent or queued text with its tokens. */
export function MessageParts({ parts, renderText = (text) => text }: MessagePartsProps) {
  return parts.map((part, at) =>
    part.kind === 'text' ? (
      <Fragment key={at}>{renderText(part.text)}</Fragment>
    ) : (
      <BlockTokenView key={at} block={part.block} />
    ),
  );
}
