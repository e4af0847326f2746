import type { ReactNode } from 'react';
import type { useDictation } from '../dictation/use-dictation';
import { Icon } from '../kit/icon';

interface SendButtonProps {
  label: string;
  /** The label, unless there is more to say. */
  tooltip?: string;
  icon: ReactNode;
  shortcut?: string;
  busy?: boolean;
  disabled?: boolean;
  /** It stands beside the main one. */
  quiet?: boolean;
  /** Without it the button submits its form. */
  onClick?: () => void;
}

/** The main button of a composer, whatever it does at the moment. */
export function SendButton(props: SendButtonProps) {
  const { label, tooltip = label, icon, shortcut, busy = false, disabled = busy, quiet = false, onClick } = props;
  return (
    <button
      type={onClick ? 'button' : 'submit'}
      className={quiet ? 'icon-button' : 'icon-button composer-send'}
      aria-label={label}
      aria-busy={busy}
      data-tooltip={tooltip}
      data-tooltip-shortcut={shortcut}
      disabled={disabled}
      // After the first click of a double one it does the opposite. The second must not press it, nor lead
      // the keyboard to it, where the next space would.
      onMouseDown={(event) => event.detail > 1 && event.preventDefault()}
      onClick={(event) => {
        if (event.detail > 1) event.preventDefault();
        else onClick?.();
      }}
    >
      {icon}
    </button>
  );
}

export function StopSign() {
  return <span className="composer-stop" />;
}

interface DictationButtonsProps {
  dictation: Pick<ReturnType<typeof useDictation>, 'phase' | 'available' | 'cancel'> & {
    isRecording: boolean;
    isStarting: boolean;
    isProcessing: boolean;
    toggle: () => void;
  };
  /** The text must stay as it is. */
  locked: boolean;
}

/** Starts and stops a recording, and gives it up. */
export function DictationButtons({ dictation, locked }: DictationButtonsProps) {
  const { isRecording, isStarting, isProcessing, phase, available, toggle, cancel } = dictation;
  const tooltip = isRecording
    ? 'Stop and review'
    : available
      ? 'Dictate message'
      : 'Dictation is currently unavailable';
  return (
    <>
      {(isRecording || isStarting) && (
        <button
          type="button"
          className="icon-button"
          aria-label="Cancel recording"
          data-tooltip="Cancel recording"
          onClick={() => void cancel()}
        >
          <Icon name="x" />
        </button>
      )}
      <button
        type="button"
        className="icon-button"
        aria-label={isRecording ? 'Stop recording' : 'Dictate message'}
        data-tooltip={tooltip}
        disabled={!available || locked || isStarting || isProcessing || phase === 'recover'}
        onClick={toggle}
      >
        <Icon name={isRecording ? 'square' : 'mic'} />
      </button>
    </>
  );
}
