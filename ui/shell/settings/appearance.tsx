/*
 * Lets the user choose theme, background and reading settings for Code, with a small preview.
 * Single choices go through save, which shows them before they are stored; import and reset go
 * through run, which locks the controls until the desktop has answered. Both end in settle, which
 * publishes the stored appearance to the rest of the interface and shows it here. A shared counter
 * of requests keeps late answers from overwriting newer choices.
 */
import { backgroundPresets, type CodeAppearance, readCodeAppearance } from '@varnok/desktop/shared/code-appearance';
import { useState } from 'react';
import { desktop, failure } from '../bridge';
import { Icon } from '../kit/icon';
import { backgroundSources, WelcomeBackground } from '../kit/welcome-background';
import { currentCodeAppearance, publishCodeAppearance } from '../lib/code-appearance';
import { newestAnswer } from '../lib/newest-answer';
import { useFocusAfter } from '../lib/use-focus-after';
import { SegmentedChoice, SettingsAlert, SettingsGroup, SettingsRow, ThemeRow } from './rows';
import './appearance.css';

const textSizes = [
  ['normal', 'Normal'],
  ['large', 'Large'],
] as const;
const threadWidths = [
  ['centered', 'Centered'],
  ['wide', 'Wide'],
] as const;

export function AppearanceSettings() {
  const { shown, busy, error, setError, save, run } = useAppearance();
  const [paused, setPaused] = useState(false);
  /** A new background shows how it moves. */
  const replace = async (action: () => Promise<CodeAppearance | null>) => {
    // Stays paused when the file dialog was cancelled or the action failed, as the background is
    // then the old one.
    if (await run(action)) setPaused(false);
  };
  const choose = (background: string) => {
    setPaused(false);
    void save({ background });
  };
  // The preview has the imported file's id as key, so another import builds it anew instead of
  // keeping the state of the previous file.
  return (
    <>
      {error && <SettingsAlert>{error}</SettingsAlert>}
      <SettingsGroup title="Theme">
        <ThemeRow />
      </SettingsGroup>
      <SettingsGroup title="Background">
        <Preview
          key={shown.imported?.id}
          appearance={shown}
          paused={paused}
          onPause={setPaused}
          onError={() => setError('This background could not be displayed. Try another file.')}
        />
        <Backgrounds appearance={shown} busy={busy} choose={choose} />
        <SettingsRow title="Your background" text="Choose a photo or video. It stays on this device.">
          <button
            type="button"
            className="button"
            disabled={busy}
            onClick={() => void replace(desktop.prefs.importCodeBackground)}
          >
            Import file…
          </button>
        </SettingsRow>
      </SettingsGroup>
      <SettingsGroup title="Reading">
        <SettingsRow title="Chat text size">
          <SegmentedChoice
            options={textSizes}
            value={shown.textSize}
            label="Chat text size"
            disabled={busy}
            change={(textSize) => void save({ textSize })}
          />
        </SettingsRow>
        <SettingsRow title="Conversation width">
          <SegmentedChoice
            options={threadWidths}
            value={shown.threadWidth}
            label="Conversation width"
            disabled={busy}
            change={(threadWidth) => void save({ threadWidth })}
          />
        </SettingsRow>
      </SettingsGroup>
      <SettingsGroup>
        <SettingsRow title="Code defaults" text="Restore the background and reading settings.">
          <button
            type="button"
            className="button"
            disabled={busy}
            onClick={() => void replace(desktop.prefs.resetCodeAppearance)}
          >
            Restore defaults
          </button>
        </SettingsRow>
      </SettingsGroup>
    </>
  );
}

/** Shows a choice at once. The rest of the page follows when it is stored. */
function useAppearance() {
  const [shown, setShown] = useState(currentCodeAppearance);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  // Passed as a function, so React calls it once and the same counter serves all renders.
  const [newest] = useState(newestAnswer);
  useFocusAfter(busy);
  // Call this only with what the desktop has stored, since it reaches the whole interface; a
  // choice not yet stored goes to setShown alone.
  const settle = (stored: CodeAppearance) => {
    publishCodeAppearance(stored);
    setShown(stored);
  };

  const save = async (partial: Partial<CodeAppearance>) => {
    // Makes earlier requests outdated. If Large is chosen and then Wide, the answer to Large no
    // longer settles, as it would take Wide off the screen for a moment.
    const isNewest = newest.begin();
    setError('');
    // Builds on the state before, not on the rendered value, so two quick choices both show.
    setShown((before) => readCodeAppearance(partial, before));
    try {
      const { codeAppearance } = await desktop.prefs.set({ codeAppearance: partial });
      if (isNewest()) settle(codeAppearance);
    } catch (reason) {
      // Reading takes time too, so whether this is still the newest change is checked after it and
      // not before.
      const stored = await readStored();
      if (!isNewest()) return;
      settle(stored);
      // Comes after settle, so the message appears together with the values that really hold.
      setError(failure(reason));
    }
  };

  /** Import and reset answer the new appearance; null when the user chose no file. */
  const run = async (action: () => Promise<CodeAppearance | null>) => {
    // Only outdates saves still under way. The result needs no check of its own, because busy
    // disables the choices that call save.
    newest.begin();
    setBusy(true);
    setError('');
    let next: CodeAppearance | null = null;
    try {
      next = await action();
    } catch (reason) {
      setError(failure(reason));
    }
    // Runs after a cancelled or failed action as well: a save outdated above may have been stored
    // without being shown, and this brings the page back in line.
    settle(next ?? (await readStored()));
    setBusy(false);
    // False for a cancelled dialog and for an error alike; the error is already shown by then.
    return next !== null;
  };
  return { shown, busy, error, setError, save, run };
}

/** What holds when a change came to nothing; earlier ones may have been stored meanwhile. */
async function readStored(): Promise<CodeAppearance> {
  try {
    return (await desktop.prefs.get()).preferences.codeAppearance;
  } catch {
    // When even reading fails, the appearance last published is the best known one.
    return currentCodeAppearance();
  }
}

interface PreviewProps {
  appearance: CodeAppearance;
  paused: boolean;
  onPause: (paused: boolean) => void;
  onError: () => void;
}

/** The new-session screen of Code in small. */
function Preview({ appearance, ...background }: PreviewProps) {
  // Without a background the greeting loses its special class and the extra element behind it.
  const isPlain = appearance.background === 'none';
  return (
    <div className="appearance-preview" role="group" aria-label="New chat background preview">
      <WelcomeBackground appearance={appearance} {...background} />
      <div className={isPlain ? undefined : 'code-background-greeting'} aria-hidden="true">
        {!isPlain && <i />}
        <strong>What do you want to build?</strong>
      </div>
      <span aria-hidden="true">Describe a task</span>
    </div>
  );
}

interface BackgroundsProps {
  appearance: CodeAppearance;
  busy: boolean;
  choose: (background: string) => void;
}

function Backgrounds({ appearance, busy, choose }: BackgroundsProps) {
  const { background, imported } = appearance;
  // The imported background has the fixed id custom and is offered only while there is one, also
  // when another background is chosen.
  const swatches = [
    { id: 'none', name: 'No background' },
    ...backgroundPresets,
    ...(imported ? [{ id: 'custom', name: imported.name }] : []),
  ];
  return (
    <div className="appearance-backgrounds" role="group" aria-label="Backgrounds">
      {swatches.map(({ id, name }) => {
        // Asks for the sources as if this swatch were the chosen background. A video without a
        // still image shows itself as the thumbnail, loading only its metadata.
        const { image, video } = backgroundSources({ ...appearance, background: id });
        const label = video ? `${name} (animated)` : name;
        return (
          <button
            type="button"
            key={id === 'custom' ? imported?.id : id}
            aria-label={label}
            aria-pressed={id === background}
            data-tooltip={label}
            disabled={busy}
            onClick={() => choose(id)}
          >
            {image ? <img src={image} alt="" /> : video && <video src={video} muted preload="metadata" />}
            {video && <Icon name="play" size={14} filled />}
          </button>
        );
      })}
    </div>
  );
}
