import type { ChatGeneratedFile, ChatMessage } from '@varnok/desktop/shared/service-records';
import { GenerationStatus } from '@varnok/shell/activity/generation-status';
import { classifyChatError } from '@varnok/shell/errors/classify';
import { FailureCard } from '@varnok/shell/errors/failure-card';
import { Icon } from '@varnok/shell/kit/icon';
import { onFirstUse } from '@varnok/shell/lib/on-first-use';
import { ModelFamilyIcon } from '@varnok/shell/models/families';
import { modelName } from '@varnok/shell/models/model-name';
import { type CSSProperties, memo, useCallback, useMemo } from 'react';
import { useChat, useChatState } from '../conversation/chat';
import { AnswerMarkdown } from './answer-markdown';
import { InlineVideo } from './inline-video';
import { ResponseActions, useRetry, type Versions } from './response-actions';

interface AnswerProps {
  message: ChatMessage;
  versions: Versions;
  /** Its model answers for the first time. */
  introduces: boolean;
}

/** One answer: words, sources, pictures, videos and files, or why there are none. */
export const Answer = memo(function Answer({ message, versions, introduces }: AnswerProps) {
  const { store } = useChat();
  const { id, model = '', text, state, sources, files, generated, image, video, error } = message;
  const addresses = useMemo(() => sources.map(({ url }) => url), [sources]);
  const showSource = useCallback(
    (selected: number) => store.setState({ sources: { list: sources, selected } }),
    [store, sources],
  );
  // What is being made already takes the room of what will stand there.
  const ratio = (image?.aspectRatio ?? video?.aspect_ratio ?? '16:9').replace(':', ' / ');
  return (
    <article data-role="assistant" style={{ '--ratio': ratio } as CSSProperties}>
      {introduces && <ModelName id={model} />}
      {text && (
        <AnswerMarkdown
          key={id}
          text={text}
          streaming={state === 'responding'}
          sources={addresses}
          onSource={showSource}
        />
      )}
      {files && files.length > 0 && <GeneratedFiles files={files} />}
      {generated && <GeneratedImage message={message} />}
      {video?.result && <AnswerVideo file={video.result} />}
      <GenerationStatus {...message} />
      {state === 'cancelled' && !error && <p className="answer-stopped">Stopped</p>}
      {error && <AnswerFailure message={message} text={error} />}
      <ResponseActions message={message} failed={Boolean(error)} versions={versions} />
    </article>
  );
});

function ModelName({ id }: { id: string }) {
  const name = useChatState(({ models }) => modelName(id, models));
  return (
    <p className="turn-model">
      <ModelFamilyIcon model={id} />
      {name}
    </p>
  );
}

const kibibytes = onFirstUse(() => new Intl.NumberFormat('en', { maximumFractionDigits: 1 }));

function GeneratedFiles({ files }: { files: readonly ChatGeneratedFile[] }) {
  const { files: viewer } = useChat();
  return (
    <div className="generated-files" role="group" aria-label="Generated files">
      {files.map(({ id, name, kind, bytes, reference }) => (
        <button
          key={id}
          type="button"
          className="row"
          onClick={({ currentTarget }) => void viewer.openChatFile(reference, currentTarget)}
        >
          <Icon name="file" />
          <span className="cut">
            <b className="cut">{name}</b>
            <small>
              {kind.toUpperCase()} · {kibibytes().format(bytes && Math.max(0.1, bytes / 1024))} KiB
            </small>
          </span>
        </button>
      ))}
    </div>
  );
}

function GeneratedImage({ message: { generated, image, text } }: { message: ChatMessage }) {
  const { files } = useChat();
  if (!generated) return null;
  const { id, width, height } = generated;
  return (
    <div className="media" style={{ '--ratio': width / height } as CSSProperties}>
      <button
        type="button"
        aria-label="Preview generated image"
        onClick={({ currentTarget }) => void files.openChatFile({ id, kind: 'generated' }, currentTarget)}
      >
        <img
          src={`/api/chat/generated/${encodeURIComponent(id)}`}
          width={width}
          height={height}
          alt={`Generated image: ${text || 'Chat request'}`}
          decoding="async"
        />
      </button>
      <footer>
        {width} × {height} · {image?.model === 'orlith' ? 'Orlith' : 'Ambrel'}
      </footer>
    </div>
  );
}

function AnswerVideo({ file }: Pick<Parameters<typeof InlineVideo>[0], 'file'>) {
  const { files } = useChat();
  const conversation = useChatState(({ id }) => id ?? '');
  const suspended = useChatState((state) => state.file !== undefined);
  return (
    <InlineVideo
      conversation={conversation}
      file={file}
      suspended={suspended}
      expand={(control) => void files.openChatFile(file.reference, control)}
    />
  );
}

/** Why an answer broke off. */
function AnswerFailure({ message, text }: { message: ChatMessage; text: string }) {
  const retry = useRetry(message);
  const error = classifyChatError(text);
  const isPlain = error.kind === 'unknown' || (error.kind === 'quota' && !error.reset);
  return <FailureCard error={error} text={isPlain ? text : undefined} retry={retry} />;
}
