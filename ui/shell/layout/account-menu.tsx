import { type ReactNode, useId, useRef, useState } from 'react';
import { failure } from '../bridge';
import { Icon } from '../kit/icon';
import { signOut } from '../sign-in/auth-client';
import './account-menu.css';

interface AccountMenuProps {
  /** The picture in the button. */
  children: ReactNode;
  name: string;
  settings: () => void;
}

/** At the foot of the sidebar of Chat and Create: settings and sign-out. */
export function AccountMenu({ children, name, settings }: AccountMenuProps) {
  const id = useId();
  const button = useRef<HTMLButtonElement>(null);
  const popover = useRef<HTMLDivElement>(null);
  const [leaving, setLeaving] = useState(false);
  const [problem, setProblem] = useState('');

  const leave = async () => {
    setLeaving(true);
    setProblem('');
    try {
      await signOut();
    } catch (error) {
      setProblem(failure(error));
      setLeaving(false);
    }
  };

  return (
    <div className="account-menu">
      <button
        ref={button}
        type="button"
        className="chip account-button"
        aria-label={`${name} account`}
        data-tooltip={name}
        data-tooltip-overflow=""
        popoverTarget={id}
      >
        {children}
        <span className="cut" data-tooltip-label="">
          {name}
        </span>
      </button>
      <div ref={popover} id={id} className="menu" popover="auto">
        <button
          type="button"
          className="row"
          onClick={() => {
            popover.current?.hidePopover();
            button.current?.focus();
            settings();
          }}
        >
          <Icon name="settings" size={14} />
          <span className="cut">Settings</span>
        </button>
        <button type="button" className="row" disabled={leaving} onClick={() => void leave()}>
          <Icon name="log-out" size={14} />
          <span className="cut">Sign out</span>
        </button>
        <p role="status">{problem}</p>
      </div>
    </div>
  );
}
