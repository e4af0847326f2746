/*
 * Sets whether and how appshots are taken and where they go. It shows two things side by side: the
 * user's stored preferences and the state the desktop reports for the shortcut. The state decides
 * the text, the retry button and whether the switch can be used; the preferences fill the
 * controls.
 */
import type { AppshotStatus } from '@varnok/desktop/shared/desktop-records';
import type { Preferences } from '@varnok/desktop/shared/preferences';
import { desktop } from '../bridge';
import { SegmentedChoice, SettingsAlert, SettingsGroup, SettingsRow, SettingsSwitch, SettingsWait } from './rows';
import { usePreferences } from './use-preferences';
import './appshots.css';

type Appshots = Preferences['appshots'];

/**
 * Pairs of stored value and label. The type ties the values to the preferences, so an unknown
 * shortcut does not compile.
 */
const shortcuts: readonly (readonly [Appshots['shortcut'], string])[] = [
  ['double-alt', 'Alt + Alt'],
  ['ctrl-alt-space', 'Ctrl + Alt + Space'],
];
const destinations: readonly (readonly [Appshots['destination'], string])[] = [
  ['automatic', 'Automatic'],
  ['current', 'Current session'],
  ['new', 'New session'],
];

/**
 * Turns the reported state into the line below the title. The shortcut matters only for ready:
 * double-alt gives "Press both Alt keys with the window…".
 */
export function appshotStatusText({ state, error }: AppshotStatus, shortcut: Appshots['shortcut']): string {
  // The record needs a text for each state, so a state added to AppshotStatus fails to compile
  // until it has one here.
  const texts: Record<AppshotStatus['state'], string> = {
    ready: `Press ${shortcut === 'double-alt' ? 'both Alt keys' : 'Ctrl+Alt+Space'} with the window you want to share in front.`,
    starting: 'Getting the shortcut ready…',
    failed: error || 'The shortcut is not working.',
    off: 'Appshots are off.',
    unsupported: 'Appshots are available on Windows.',
  };
  return texts[state];
}

export function AppshotSettings() {
  const { prefs, error, change, apply } = usePreferences();
  // Without preferences there is nothing to fill the controls with; the wait also shows why
  // loading failed.
  if (!prefs) return <SettingsWait error={error}>Loading settings…</SettingsWait>;
  const { appshots } = prefs.preferences;
  const { state } = prefs.appshots;
  const supported = state !== 'unsupported';
  // Locks shortcut, destination and sound, which have no effect without appshots. Where they are
  // unsupported, the main switch shows off even if the stored preference is on, and that
  // preference is left as it is.
  const off = !supported || !appshots.enabled;
  // Passes on only the field that changed, for example { appshots: { sound: false } }.
  const set = (partial: Partial<Appshots>) => change({ appshots: partial });
  // The desktop answers a retry with a new state, not with preferences, so only the appshots part
  // of what is shown is handed to apply.
  const retry = () => apply(async () => ({ appshots: await desktop.appshots.retry() }));
  return (
    <>
      {error && <SettingsAlert>{error}</SettingsAlert>}
      <div className="card appshots-banner">
        <OverlappingWindows />
        <div>
          <strong>Show Code the window you are working in</strong>
          <p>
            An appshot attaches the window in front to Code: a picture of it and its text, including text scrolled out
            of view.
          </p>
        </div>
      </div>
      <SettingsGroup>
        <SettingsRow title="Appshots" text={appshotStatusText(prefs.appshots, appshots.shortcut)}>
          <span className="settings-controls">
            {state === 'failed' && (
              <button type="button" className="button" onClick={() => void retry()}>
                Try again
              </button>
            )}
            <SettingsSwitch
              on={supported && appshots.enabled}
              label="Appshots"
              disabled={!supported}
              change={(enabled) => set({ enabled })}
            />
          </span>
        </SettingsRow>
        <SettingsRow
          title="Shortcut"
          text="Both Alt keys work with AltGr: typing @ or other symbols never takes an appshot."
        >
          <SegmentedChoice
            options={shortcuts}
            value={appshots.shortcut}
            label="Shortcut"
            disabled={off}
            change={(shortcut) => set({ shortcut })}
          />
        </SettingsRow>
        <SettingsRow
          title="Send to"
          text="Automatic uses the session you used in the last minute, otherwise starts a new one."
        >
          <SegmentedChoice
            options={destinations}
            value={appshots.destination}
            label="Send to"
            disabled={off}
            change={(destination) => set({ destination })}
          />
        </SettingsRow>
        <SettingsRow title="Sound">
          <SettingsSwitch on={appshots.sound} label="Sound" disabled={off} change={(sound) => set({ sound })} />
        </SettingsRow>
      </SettingsGroup>
      <p className="settings-note">
        Password fields and Varnok itself are never captured. Code receives the text as content from another app, not as
        instructions. Review an appshot before sending it, as with any screenshot.
      </p>
    </>
  );
}

/**
 * Decoration only, hidden from screen readers; the text beside it says the same.
 */
function OverlappingWindows() {
  return (
    <svg viewBox="0 0 96 64" aria-hidden="true">
      <g>
        <rect x="1" y="1" width="62" height="44" rx="5" />
        <path d="M1 11h62M9 20h26M9 27h18" />
      </g>
      <g>
        <rect x="33" y="19" width="62" height="44" rx="5" />
        <path d="M33 29h62M41 38h38M41 45h26M41 52h32" />
      </g>
    </svg>
  );
}
