import { failure } from '@varnok/shell/bridge';
import { Icon, type IconName } from '@varnok/shell/kit/icon';
import { clientRouter } from '@varnok/shell/layout/client-router';
import { userInitials } from '@varnok/shell/settings/sections';
import { signOut } from '@varnok/shell/sign-in/auth-client';
import { useId, useRef, useState } from 'react';
import './account-popover.css';

const ACCOUNT_SECTIONS: readonly { section: string; label: string; icon: IconName }[] = [
  { section: 'general', label: 'Settings', icon: 'settings' },
  { section: 'account', label: 'Account', icon: 'user' },
  { section: 'appearance', label: 'Appearance', icon: 'image' },
];

/** At the foot of the sidebar: who is signed in, the settings, and the way out. */
export function AccountPopover({ name, image }: { name: string; image: string | null }) {
  const id = useId();
  const popover = useRef<HTMLDivElement>(null);
  const [isLeaving, setLeaving] = useState(false);
  const [problem, setProblem] = useState('');

  const leave = async () => {
    setLeaving(true);
    setProblem('');
    try {
      await signOut();
    } catch (error) {
      setProblem(failure(error) || 'Could not sign out. Try again.');
      setLeaving(false);
    }
  };

  return (
    <div className="code-account">
      <button type="button" className="chip" aria-label={`${name} account`} popoverTarget={id}>
        {image ? (
          <img className="avatar" src={image} alt="" referrerPolicy="no-referrer" />
        ) : (
          <span className="avatar">{userInitials(name)}</span>
        )}
        <span className="cut">{name}</span>
      </button>
      <div ref={popover} id={id} className="menu" popover="auto" role="dialog" aria-label={name}>
        <header>
          <strong>{name}</strong>
        </header>
        <nav aria-label="Account shortcuts">
          {ACCOUNT_SECTIONS.map(({ section, label, icon }) => (
            <button
              key={section}
              type="button"
              className="row"
              onClick={() => {
                popover.current?.hidePopover();
                clientRouter.push(`/settings/${section}`);
              }}
            >
              <Icon name={icon} size={14} />
              <span className="cut">{label}</span>
            </button>
          ))}
        </nav>
        <hr />
        <button type="button" className="row" disabled={isLeaving} onClick={() => void leave()}>
          <Icon name="log-out" size={14} />
          <span className="cut">Sign out</span>
        </button>
        <p role="status">{problem}</p>
      </div>
    </div>
  );
}
