/*
 * Shows a finished clip in its bubble, with three separate controls: the preview, the name that
 * opens the actions, and the port that connects the result to something new. The preview writes to
 * the studio's store, the name calls back to the parent, and the port starts connectResult. The
 * clip itself isn't preloaded; a poster frame stands in for it.
 */
import type { CreateNode, CreateReference } from '@varnok/desktop/shared/service-records';
import { Icon } from '@varnok/shell/kit/icon';
import { chatFileUrl } from '@varnok/shell/viewers/file-urls';
import { connectResult } from '../actions/new-nodes';
import { isLocked } from '../actions/node-actions';
import { frameUrl } from '../session/create-requests';
import { useStudio, useStudioState } from '../studio';
import type { BubbleBody } from './bubble-body';
import { useControl } from './use-control';
import { useFade } from './use-fade';
import './video-card.css';

/** What a clip shows at rest. */
export const posterUrl = (session: string, { id }: CreateReference) => frameUrl(session, id, 1);

interface VideoCardProps {
  body: BubbleBody;
  /**
   * Its prompt is the visible name, with 'Video' in place of an empty one; its id ties the preview
   * and the lock to this bubble.
   */
  node: CreateNode;
  session: string;
  /**
   * The clip that is shown. The same reference goes into the store for the preview, so both mean
   * the same result.
   */
  reference: CreateReference;
  openActions: () => void;
  /** False while it makes room for the mist. */
  visible: boolean;
  /**
   * Called when the card has faded in whole. There is no counterpart for leaving: useFade falls
   * back to a callback that does nothing.
   */
  entered: () => void;
}

/** A clip keeps its shape and its name; its result is drawn out at the right. */
export function VideoCard({ body, node, session, reference, openActions, visible, entered }: VideoCardProps) {
  const studio = useStudio();
  // A lock disables just the port. The clip can still be previewed and its actions opened.
  const isResting = useStudioState((state) => isLocked(state, node.id));
  // Of the three buttons, the preview is the one that stands for the bubble and takes part in
  // keeping the keyboard there.
  const preview = useControl(body);
  const card = useFade(body, { visible, entered });
  return (
    <div ref={card} className="create-film">
      <button
        ref={preview}
        type="button"
        className="create-preview"
        aria-label="Preview video"
        onClick={() => studio.store.setState({ previewed: { node: node.id, reference } })}
      >
        {/* oxlint-disable-next-line media-has-caption -- it is silent */}
        <video
          src={chatFileUrl(session, reference, 'content')}
          poster={posterUrl(session, reference)}
          preload="none"
          muted
          playsInline
        />
        <Icon name="video" />
      </button>
      <button type="button" className="create-node-label" onClick={openActions}>
        <span>{node.prompt || 'Video'}</span>
      </button>
      <button
        type="button"
        className="create-port"
        aria-label="Connect result"
        data-tooltip="Connect result"
        disabled={isResting}
        onClick={() => void connectResult(studio, node)}
      >
        <Icon name="plus" size={14} />
      </button>
    </div>
  );
}
