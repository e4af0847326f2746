import { Avatar } from '@varnok/shell/kit/avatar';
import { Icon, type IconName } from '@varnok/shell/kit/icon';
import { AccountButton } from '@varnok/shell/layout/account-menu';
import { clientRouter } from '@varnok/shell/layout/client-router';

const ACCOUNT_SECTIONS: readonly { section: string; label: string; icon: IconName }[] = [
  { section: 'general', label: 'Settings', icon: 'settings' },
  { section: 'account', label: 'Account', icon: 'user' },
  { section: 'appearance', label: 'Appearance', icon: 'image' },
];

/** At the foot of the sidebar: who is signed in, the settings, and the way out. */
export function AccountPopover({ name, image }: { name: string; image: string | null }) {
  return (
    <AccountButton name={name} avatar={<Avatar name={name} image={image} />}>
      {(choose) => (
        <>
          <header>
            <strong>{name}</strong>
          </header>
          <nav aria-label="Account shortcuts">
            {ACCOUNT_SECTIONS.map(({ section, label, icon }) => (
              <button
                key={section}
                type="button"
                className="row"
                onClick={choose(() => clientRouter.push(`/settings/${section}`))}
              >
                <Icon name={icon} size={14} />
                <span className="cut">{label}</span>
              </button>
            ))}
          </nav>
          <hr />
        </>
      )}
    </AccountButton>
  );
}
