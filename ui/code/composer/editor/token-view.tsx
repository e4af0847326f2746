/*
 * Draws the blocks of a message as inline tokens, attachments as chips, and comments on web pages
 * as a row of removable notes. BlockTokenView hands attachments to AttachmentChip and draws the
 * other kinds itself, writing the block as JSON into the element so that a copy can restore it. A
 * chip takes its picture from the context, and one that can be removed also shows a preview while
 * the pointer is on it.
 */
import { FileIcon } from '@varnok/shell/files/file-icon';
import { Icon } from '@varnok/shell/kit/icon';
import { CanvasMark, ComputerMark } from '@varnok/shell/kit/token-marks';
import { sendWindowEvent } from '@varnok/shell/lib/window-events';
import { createContext, type ReactNode, useContext, useState } from 'react';
import { createPortal } from 'react-dom';
import { AppMark } from '../../apps/app-mark';
import { type AttachmentBlock, BLOCK_TOKEN_ICONS, blockLabel, isAttachmentBlock } from '../../message/composer-tokens';
import type { TokenBlock } from '../../message/composer-value';
import './token-view.css';

/** Pictures of a draft by the id of the image; there are none outside a composer. */
export const AttachmentPreviewContext = createContext<ReadonlyMap<string, string> | undefined>(undefined);

/** A token as it reads in the field and in sent messages; a copy of it finds its block again. */
export function BlockTokenView({ block }: { block: TokenBlock }) {
  // Leaving here also narrows the type: tokenMark accepts no attachment.
  if (isAttachmentBlock(block)) return <AttachmentChip block={block} />;
  // Undefined for the other kinds, and React then omits the canvas attributes and the click
  // handler.
  const canvas = block.kind === 'canvas' ? block.canvas : undefined;
  return (
    <span
      className="composer-tok"
      data-kind={block.kind}
      data-block={JSON.stringify(block)}
      data-app={block.kind === 'app' ? block.app.id : undefined}
      data-canvas={canvas?.canvasId}
      data-grouped={canvas?.grouped ? '' : undefined}
      data-tooltip={blockLabel(block)}
      data-tooltip-overflow=""
      onClick={canvas && (() => sendWindowEvent('varnok:focus-canvas', canvas))}
    >
      {tokenMark(block)}
      {blockLabel(block)}
    </span>
  );
}

function tokenMark(block: Exclude<TokenBlock, AttachmentBlock>): ReactNode {
  switch (block.kind) {
    case 'app':
      return <AppMark id={block.app.id} eager />;
    case 'canvas':
      return <CanvasMark />;
    case 'computer':
      return <ComputerMark />;
    case 'goal':
    case 'skill':
    case 'file':
      return <Icon name={BLOCK_TOKEN_ICONS[block.kind]} size={13} />;
  }
}

interface ChipProps {
  block: AttachmentBlock;
  /**
   * Without it the chip has no button and no pointer handlers, so its preview never opens.
   */
  remove?: () => void;
}

export function AttachmentChip({ block, remove }: ChipProps) {
  const previews = useContext(AttachmentPreviewContext);
  // Holds the element and not just a flag, because the preview measures it and looks for its
  // container from there.
  const [hovered, setHovered] = useState<Element>();
  const label = blockLabel(block);
  // Without a provider, or with an id the map doesn't know, the chip shows the file icon instead.
  const url = block.kind === 'attachment-image' ? previews?.get(block.id) : undefined;
  const picture = url ? <img src={url} alt="" draggable={false} /> : <FileIcon name={label} />;

  // An image gets no data-block, so copying walks into the chip and takes its label as text. The
  // button cancels mousedown so that pressing it doesn't take the focus from the field.
  return (
    <span
      className="composer-tok composer-chip"
      data-kind={block.kind}
      data-block={block.kind === 'attachment-file' ? JSON.stringify(block) : undefined}
      onPointerEnter={remove && ((event) => setHovered(event.currentTarget))}
      onPointerLeave={remove && (() => setHovered(undefined))}
    >
      {remove ? (
        <button
          type="button"
          aria-label={`Remove ${label}`}
          onMouseDown={(event) => event.preventDefault()}
          onClick={remove}
        >
          {picture}
          <Icon name="x" size={13} />
        </button>
      ) : (
        picture
      )}
      {label}
      {hovered && <ChipPreview chip={hovered} picture={picture} label={label} />}
    </span>
  );
}

/** Half of the preview's width and its distance from the window's edge. */
const PREVIEW_EDGE = 72;

function ChipPreview({ chip, picture, label }: { chip: Element; picture: ReactNode; label: string }) {
  const { left, right, top } = chip.getBoundingClientRect();
  // Keeps the centre at least 72 pixels from both sides. In a window 1000 wide, a chip from 0 to
  // 60 has its middle at 30, which becomes 72; one from 960 to 1000 has 980, which becomes 928.
  const centre = Math.max(PREVIEW_EDGE, Math.min((left + right) / 2, window.innerWidth - PREVIEW_EDGE));
  // The portal keeps the preview's label out of the token's own text, which the selection check
  // compares. The bottom offset counts from the window's lower edge: height 800 and chip top 700
  // give 108, eight pixels above the chip.
  return createPortal(
    <span className="composer-chip-preview" style={{ left: centre, bottom: window.innerHeight - top + 8 }}>
      {picture}
      <span className="cut">{label}</span>
    </span>,
    chip.closest('.code') ?? document.body,
  );
}

/** What the composer reads of a comment on an element of a web page. */
export interface DraftComment {
  /**
   * Key of the drawn note and the argument of remove, so it must be unique in the list.
   */
  id: string;
  url: string;
  comment: string;
  /** PNG in Base64. */
  image: string | null;
}

export function BrowserCommentChips({
  notes,
  remove,
}: {
  notes: readonly DraftComment[];
  remove: (id: string) => void;
}) {
  if (notes.length === 0) return null;
  return (
    <div className="composer-comments" role="group" aria-label="Browser comments">
      {notes.map(({ id, url, comment }) => (
        <span key={id} className="composer-comment">
          <Icon name="message-circle-plus" size={14} />
          <span className="cut" data-tooltip={comment} data-tooltip-overflow="">
            {comment}
          </span>
          <small data-tooltip={url}>· {shortAddress(url)}</small>
          <button type="button" className="icon-button" aria-label="Remove comment" onClick={() => remove(id)}>
            <Icon name="x" size={14} />
          </button>
        </span>
      ))}
    </div>
  );
}

/**
 * Drops the scheme and one closing slash, then keeps what stands before the first slash left. A
 * port stays: "localhost:3000/docs/" becomes "localhost:3000".
 */
function shortAddress(url: string): string {
  const [host = ''] = url
    .replace(/^https?:\/\//, '')
    .replace(/\/$/, '')
    .split('/');
  return host;
}
