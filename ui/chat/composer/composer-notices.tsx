/*
 * Tells the user why the message can't be sent with the current choice, in up to two alerts. The
 * first appears when the caller reports the message as incompatible; its sentence is worked out
 * here from the model list, the settings, the images and the creation part. Its button writes an
 * automatic model and default effort into the settings. The second reports missing web search and
 * offers no button.
 */
import { Icon } from '@varnok/shell/kit/icon';
import type { CreationPart } from '../conversation/creation-options';
import type { ChatComposerProps } from './chat-composer';

interface ComposerNoticesProps
  extends Pick<
    ChatComposerProps,
    'models' | 'settings' | 'setSettings' | 'hasImages' | 'incompatible' | 'searchAvailable' | 'loading'
  > {
  creation: CreationPart | undefined;
}

/** Why the message can't go out as it is. */
export function ComposerNotices(props: ComposerNoticesProps) {
  const { incompatible, searchAvailable, loading, setSettings } = props;
  // Compared with false itself, so an availability that is still undefined raises no alert.
  const isSearchMissing = searchAvailable === false && !loading;
  if (!incompatible && !isSearchMissing) return null;
  return (
    <div className="dock-notices">
      {incompatible && (
        <div className="alert chat-error" role="alert">
          <Icon name="triangle-alert" />
          <p>{reasonAgainst(props)}</p>
          <button
            type="button"
            className="button low"
            onClick={() => setSettings((before) => ({ ...before, model: 'auto', effort: 'default' }))}
          >
            Use Auto
          </button>
        </div>
      )}
      {isSearchMissing && (
        <div className="alert chat-error" role="alert">
          <Icon name="triangle-alert" />
          <p>Web search is currently unavailable. Try again later.</p>
        </div>
      )}
    </div>
  );
}

function reasonAgainst(props: ComposerNoticesProps): string {
  const { models, settings, hasImages, creation } = props;
  // Undefined when the settings name an id that isn't in the list. The checks below then skip the
  // first sentence but count vision and tools as lacking. Their order decides which reason is told
  // when several hold: images come before a creation part.
  const model = models.find(({ id }) => id === settings.model);
  if (model?.unavailable) return 'This model is unavailable.';
  if (hasImages && !model?.vision) return 'This chat contains images. Choose Auto or an image-compatible model.';
  if (creation && !model?.tools) {
    return `This model cannot create ${creation.type}s. Choose Auto or a model with tools.`;
  }
  return 'Choose a model that supports web search.';
}
