/*
 * Draws the frame around a sign-in step and, when the splash is still there, plays an intro that
 * brings its mark into the page. The scene goes from pending to playing once the window is shown,
 * or to still when motion is reduced or the video fails, and it never leaves still. The layout
 * effects rely on their order: the first sets an opacity on the mark, which the second clears when
 * nothing moves.
 */
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { desktop } from '../bridge';
import { prefersReducedMotion, useReducedMotion } from '../lib/use-reduced-motion';
import { playLogoIntro } from './logo-intro';
import { openPage, splashMark } from './splash-fade';
import './sign-in.css';

type SignInStep = 'signedOut' | 'waiting';

/**
 * "pending": the window isn't seen yet, the mark stands where the splash had it.
 * "playing": mark, words and horizon move to their places.
 * "still": nothing moves.
 */
type Scene = 'pending' | 'playing' | 'still';

/** The page around a step of signing in. Always dark. */
export function AuthScreen({ step, children }: { step: SignInStep; children: ReactNode }) {
  const page = useRef<HTMLDivElement>(null);
  const mark = useRef<HTMLDivElement>(null);
  const video = useRef<HTMLVideoElement>(null);
  const content = useRef<HTMLElement>(null);
  const startOpacity = useRef(1);
  // Without the startup element there is no splash to carry on from, so the page starts in its
  // final form.
  const [scene, setScene] = useState<Scene>(() =>
    document.getElementById('desktop-startup') && !prefersReducedMotion() ? 'pending' : 'still',
  );
  const isReduced = useReducedMotion();
  // Set during rendering, so React starts over before anything is shown; the comparison keeps it
  // from looping.
  if (isReduced && scene !== 'still') setScene('still');

  useLayoutEffect(() => {
    // The mark may be in the middle of a pulse.
    if (splashMark?.isConnected && !prefersReducedMotion())
      startOpacity.current = Number(getComputedStyle(splashMark).opacity);
    if (splashMark && mark.current) {
      // Appending moves the one node and makes no copy. Its opacity was read before the move, and
      // the wrapper goes on from it.
      mark.current.append(splashMark);
      mark.current.style.opacity = String(startOpacity.current);
    }
    openPage()?.remove();
  }, []);

  useLayoutEffect(() => {
    const sky = video.current;
    if (scene === 'pending' || !page.current) return;
    if (scene === 'still' || !sky) return mark.current?.removeAttribute('style');
    // The intro holds on to the main element of this moment. A new step replaces that element
    // through its key, and the intro then stops by itself.
    const stop = playLogoIntro(page.current, startOpacity.current);
    sky.src = '/sign-in/silhouette.mp4';
    // A rejected play ends the intro too: the change to still runs the cleanup and takes the video
    // away.
    sky.play().catch(() => setScene('still'));
    return () => {
      stop();
      sky.pause();
    };
  }, [scene]);

  useEffect(() => {
    let here = true;
    void desktop.whenWindowShown().then(() => {
      // Only a pending scene moves on; one that became still in the meantime isn't started.
      if (here) setScene((now) => (now === 'pending' ? 'playing' : now));
    });
    return () => {
      here = false;
    };
  }, []);

  useEffect(() => {
    if (step !== 'waiting' || prefersReducedMotion()) return;
    // The new main is already in the ref when the effect runs, so the fade is on the new step.
    content.current?.animate({ opacity: [0.55, 1] }, { duration: 140, easing: 'ease-out' });
  }, [step]);

  return (
    <div className="sign-in-frame" data-theme="dark">
      <div className="sign-in-titlebar" />
      <div ref={page} className={`sign-in ${scene}`} data-step={step}>
        <div className="horizon">
          {scene !== 'still' && (
            <video ref={video} muted playsInline disablePictureInPicture onError={() => setScene('still')} />
          )}
        </div>
        <div ref={mark} className="sign-in-mark" aria-hidden="true" />
        <main ref={content} key={step}>
          {children}
        </main>
      </div>
    </div>
  );
}
