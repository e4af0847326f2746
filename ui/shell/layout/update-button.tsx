import { useEffect, useRef, useState } from 'react';
import { desktop } from '../bridge';
import { Icon } from '../kit/icon';
import './update-button.css';

const BUSY_MS = 5000;
/** Pixels between the button and what stands beside it. */
const GAP = 8;

const labels = {
  idle: 'Restart to update',
  restarting: 'Restarting…',
  busy: 'Code is still working',
};

/** Stands in the title bar of every screen once an update is ready. */
export function UpdateButton() {
  const [version, setVersion] = useState<string | null>(null);
  useEffect(() => {
    let mounted = true;
    desktop.update.ready().then(
      (ready) => mounted && ready && setVersion(ready),
      () => {},
    );
    const stop = desktop.update.onReady(setVersion);
    return () => {
      mounted = false;
      stop();
    };
  }, []);
  return version && <ReadyButton version={version} />;
}

function ReadyButton({ version }: { version: string }) {
  const [state, setState] = useState<keyof typeof labels>('idle');
  const button = useRef<HTMLButtonElement>(null);

  useEffect(() => {
    if (state !== 'busy') return;
    const timer = setTimeout(() => setState('idle'), BUSY_MS);
    return () => clearTimeout(timer);
  }, [state]);

  // The bars under it keep their own buttons clear of it.
  useEffect(() => {
    const element = button.current;
    if (!element) return;
    const { style } = document.documentElement;
    const sizes = new ResizeObserver(() => {
      style.setProperty('--desktop-update-width', `${Math.ceil(element.offsetWidth) + GAP}px`);
    });
    sizes.observe(element);
    return () => {
      sizes.disconnect();
      style.setProperty('--desktop-update-width', '0px');
    };
  }, []);

  const restart = async () => {
    setState('restarting');
    const answer = await desktop.update.restart().catch(() => 'none');
    if (answer !== 'restarting') setState(answer === 'busy' ? 'busy' : 'idle');
  };
  const tooltip =
    state === 'busy'
      ? 'Finish or stop the running Code task, or close Code in the terminal, then restart.'
      : `Install Varnok ${version} and reopen`;
  return (
    <>
      <button
        ref={button}
        type="button"
        className="button update-button"
        data-tooltip={tooltip}
        data-tooltip-description=""
        disabled={state === 'restarting'}
        onClick={() => void restart()}
      >
        <Icon name="rotate-cw" size={14} />
        {labels[state]}
      </button>
      {/* A status inside the button would leave it without a name. */}
      <span className="unseen" role="status">
        {state === 'idle' ? '' : labels[state]}
      </span>
    </>
  );
}
