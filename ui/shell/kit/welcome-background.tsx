import { backgroundPresets, type CodeAppearance } from '@varnok/desktop/shared/code-appearance';
import { useEffect, useLayoutEffect, useRef, useSyncExternalStore } from 'react';
import { useReducedMotion } from '../lib/use-reduced-motion';
import { pickGreetingTone } from './greeting-tone';
import { Icon } from './icon';
import './welcome-background.css';

interface WelcomeBackgroundProps {
  appearance: CodeAppearance;
  /** Behind the greeting of a new session, or dimmed behind a conversation. */
  scene?: 'welcome' | 'conversation';
  /** The user stopped the animation. */
  paused: boolean;
  onPause: (paused: boolean) => void;
  /** Picture or video could not be loaded. */
  onError?: () => void;
}

/** The picture or video the user chose for Code. A video plays behind the greeting only. */
export function WelcomeBackground(props: WelcomeBackgroundProps) {
  const { appearance, scene = 'welcome', paused, onPause, onError } = props;
  const container = useRef<HTMLDivElement>(null);
  const still = useReducedMotion();
  const active = useSyncExternalStore(listenToWindow, windowIsActive);
  const { image, video } = backgroundSources(appearance);
  const moves = Boolean(video) && scene === 'welcome' && !still;
  const playing = moves && active && !paused;

  useEffect(() => {
    const film = container.current?.querySelector('video');
    if (playing) film?.play().catch(() => undefined);
    else film?.pause();
  }, [playing, video]);

  useLayoutEffect(() => {
    if (scene !== 'welcome' || !container.current) return;
    // A new picture has its own light.
    if (image || video) return pickGreetingTone(container.current);
  }, [scene, image, video]);

  if (!image && !video) return null;
  const pause = paused ? 'Resume background animation' : 'Pause background animation';
  return (
    <>
      <div
        ref={container}
        className="welcome-background"
        data-scene={scene}
        data-playing={playing ? '' : undefined}
        aria-hidden="true"
      >
        {video ? (
          <video
            key={video}
            src={video}
            poster={image}
            loop
            muted
            playsInline
            preload={scene === 'welcome' ? 'auto' : 'metadata'}
            onError={onError}
          />
        ) : (
          <img src={image} alt="" onError={onError} />
        )}
      </div>
      {moves && (
        <button
          type="button"
          className="icon-button welcome-background-pause"
          aria-label={pause}
          data-tooltip={pause}
          onClick={() => onPause(!paused)}
        >
          <Icon name={paused ? 'play' : 'pause'} size={15} />
        </button>
      )}
    </>
  );
}

/** Addresses of what an appearance shows; none of either for no background. */
export function backgroundSources({ background, imported }: CodeAppearance): { image?: string; video?: string } {
  if (background !== 'custom') return backgroundPresets.find(({ id }) => id === background) ?? {};
  if (!imported) return {};
  const address = `/code-background?id=${imported.id}`;
  return imported.format === 'mp4' || imported.format === 'webm' ? { video: address } : { image: address };
}

const windowIsActive = () => document.visibilityState === 'visible' && document.hasFocus();

function listenToWindow(changed: () => void) {
  document.addEventListener('visibilitychange', changed);
  window.addEventListener('focus', changed);
  window.addEventListener('blur', changed);
  return () => {
    document.removeEventListener('visibilitychange', changed);
    window.removeEventListener('focus', changed);
    window.removeEventListener('blur', changed);
  };
}
