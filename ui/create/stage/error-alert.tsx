import { DamagedChatsNotice } from '@varnok/shell/errors/damaged-chats-notice';
import { Icon } from '@varnok/shell/kit/icon';
import { placeAttachedImages } from '../actions/attach-images';
import { useStudio, useStudioState } from '../studio';
import './error-alert.css';

/** What went wrong last, or uploaded pictures that still have to get their place. */
export function ErrorAlert() {
  const studio = useStudio();
  const error = useStudioState((state) => state.error);
  const isBusy = useStudioState(({ saving, attaching }) => Boolean(saving ?? attaching));
  const placement = useStudioState((state) =>
    state.placement?.session === state.session?.id ? state.placement : undefined,
  );
  if (!error && (!placement || isBusy)) return <DamagedChatsNotice className="create-error" />;
  return (
    <div className="alert failed create-error" role="alert">
      <Icon name="circle-alert" />
      <p>{error || 'Images uploaded. Retry attaching them to the canvas.'}</p>
      {placement ? (
        <button
          type="button"
          className="button low"
          disabled={isBusy}
          onClick={() => void placeAttachedImages(studio, placement)}
        >
          Retry attaching images
        </button>
      ) : (
        <button
          type="button"
          className="icon-button"
          aria-label="Dismiss error"
          data-tooltip="Dismiss error"
          onClick={() => studio.store.setState({ error: '' })}
        >
          <Icon name="x" />
        </button>
      )}
    </div>
  );
}
