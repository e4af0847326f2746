import { Fragment, type ReactNode } from 'react';
import { BlockTokenView } from '../composer/editor/token-view';
import type { ComposerSegment } from '../composer/value/composer-value';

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
