import { type KeyboardEvent, type ReactNode, useId, useRef, useState } from 'react';
import { failure } from '../bridge';
import { Icon } from '../kit/icon';
import { stepFocus } from '../lib/step-focus';
import { signOut } from '../sign-in/auth-client';
import './account-menu.css';

interface AccountButtonProps {
  name: string;
  avatar: ReactNode;
  /** Rows above "Sign out". `choose` makes the press of one: the menu closes, then the row acts. */
  children: (choose: (act: () => void) => () => void) => ReactNode;
}

/** At the foot of a sidebar: who is signed in, and the way out. */
export function AccountButton({ name, avatar, children }: AccountButtonProps) {
  const id = useId();
  const button = useRef<HTMLButtonElement>(null);
  const popover = useRef<HTMLDivElement>(null);
  const [leaving, setLeaving] = useState(false);
  const [problem, setProblem] = useState('');

  const choose = (act: () => void) => () => {
    popover.current?.hidePopover();
    button.current?.focus();
    act();
  };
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

  const keys = (event: KeyboardEvent) => {
    const menu = popover.current;
    if (!menu?.matches(':popover-open')) return;
    if (stepFocus([...menu.querySelectorAll<HTMLElement>('.row:enabled')], event.key)) event.preventDefault();
  };

  return (
    <div className="account-menu" onKeyDown={keys}>
      <button
        ref={button}
        type="button"
        className="chip account-button"
        aria-label={`${name} account`}
        data-tooltip={name}
        data-tooltip-overflow=""
        popoverTarget={id}
      >
        {avatar}
        <span className="cut" data-tooltip-label="">
          {name}
        </span>
      </button>
      <div ref={popover} id={id} className="menu" popover="auto" role="dialog" aria-label={name}>
        {children(choose)}
        <button type="button" className="row" disabled={leaving} onClick={() => void leave()}>
          <Icon name="log-out" size={14} />
          <span className="cut">Sign out</span>
        </button>
        <p role="status">{problem}</p>
      </div>
    </div>
  );
}

interface AccountMenuProps {
  /** The picture in the button. */
  children: ReactNode;
  name: string;
  settings: () => void;
}

/** The account in the sidebar of Chat and Create. */
export function AccountMenu({ children, name, settings }: AccountMenuProps) {
  return (
    <AccountButton name={name} avatar={children}>
      {(choose) => (
        <button type="button" className="row" onClick={choose(settings)}>
          <Icon name="settings" size={14} />
          <span className="cut">Settings</span>
        </button>
      )}
    </AccountButton>
  );
}
