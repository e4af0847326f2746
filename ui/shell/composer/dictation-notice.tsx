import type { useDictation } from '../dictation/use-dictation';
import { Icon } from '../kit/icon';

type Dictation = Pick<ReturnType<typeof useDictation>, 'error' | 'phase' | 'recover' | 'download' | 'cancel'>;

/** What went wrong with a recording, and how to get it back. */
export function DictationNotice({ dictation }: { dictation: Dictation }) {
  const { error, phase, recover, download, cancel } = dictation;
  if (!error) return null;
  return (
    <div className="alert dictation-notice" role="status">
      <Icon name="mic" />
      <p>{error}</p>
      {phase === 'recover' && (
        <>
          <button type="button" className="button low" onClick={() => void recover()}>
            Recover recording
          </button>
          <button type="button" className="button low" onClick={() => void download()}>
            Save recording
          </button>
        </>
      )}
      <button type="button" className="icon-button" aria-label="Dismiss dictation notice" onClick={() => void cancel()}>
        <Icon name="x" />
      </button>
    </div>
  );
}
