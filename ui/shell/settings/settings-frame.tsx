import { type ReactNode, useEffect, useRef, useState } from 'react';
import { Avatar } from '../kit/avatar';
import { Icon, SmallIcon } from '../kit/icon';
import { SearchField } from '../kit/search-field';
import type { SettingsContext } from '../layout/application-layout';
import type { Product, SettingsSectionId } from '../layout/routes';
import { authClient } from '../sign-in/auth-client';
import { AboutSettings } from './about';
import { AccountSettings } from './account/account-page';
import { UsageSettings } from './account/usage-page';
import { AppearanceSettings } from './appearance';
import { AppshotSettings } from './appshots';
import { AdvancedSettings } from './code/advanced';
import { CodeSettings } from './code/code-page';
import { InstructionsSettings } from './code/instructions';
import { McpSettings } from './code/mcp-page';
import { SavedPermissions } from './code/saved-permissions';
import { showFieldProblems } from './field-problems';
import { GeneralSettings } from './general';
import { NotificationSettings } from './notifications';
import { type SettingsItem, type SettingsItems, searchSections, settingsSections, settingsTitle } from './sections';
import './settings.css';

/** The settings page of a route, with the way back to the product the user came from. */
export function SettingsRouter({ props, product }: { props: SettingsContext; product: Product }) {
  const { section } = props;
  return (
    <SettingsFrame
      groups={settingsSections}
      current={section}
      title={settingsTitle(section)}
      back={{
        label: `Back to ${product}`,
        go: () => (product === 'Code' ? props.navigate('/code') : props.back()),
      }}
      go={(item) => props.navigate(`/settings/${item.id}`)}
    >
      <SettingsPage {...props} />
    </SettingsFrame>
  );
}

function SettingsPage({ section, dirty, navigate }: SettingsContext) {
  const pages: Record<SettingsSectionId, () => ReactNode> = {
    general: () => <GeneralSettings />,
    notifications: () => <NotificationSettings />,
    account: () => <AccountSettings dirty={dirty} />,
    usage: () => <UsageSettings />,
    code: () => <CodeSettings />,
    appearance: () => <AppearanceSettings />,
    permissions: () => <SavedPermissions />,
    instructions: () => <InstructionsSettings dirty={dirty} />,
    mcp: () => <McpSettings dirty={dirty} showCode={() => navigate('/code')} />,
    appshots: () => <AppshotSettings />,
    advanced: () => <AdvancedSettings />,
    about: () => <AboutSettings />,
  };
  return pages[section]();
}

interface SettingsFrameProps {
  groups: readonly SettingsItems[];
  current: SettingsSectionId;
  title: string;
  back: { label: string; go: () => void };
  go: (item: SettingsItem) => void;
  children: ReactNode;
}

/** Sections at the left, one page of rows at the right. */
export function SettingsFrame({ groups, current, title, back, go, children }: SettingsFrameProps) {
  const [search, setSearch] = useState('');
  const heading = useRef<HTMLHeadingElement>(null);
  const row = useRef<HTMLButtonElement>(null);
  const found = searchSections(groups, search);
  useEffect(showFieldProblems, []);

  // A screen reader tells the new page, and Tab goes on inside it.
  useEffect(() => {
    heading.current?.focus({ preventScroll: true });
    row.current?.scrollIntoView({ block: 'nearest' });
  }, [current]);

  return (
    <section className="dsettings" aria-label="Settings">
      <div className="settings-side">
        <div className="settings-back">
          <button type="button" className="row" onClick={back.go}>
            <Icon name="arrow-left" />
            {back.label}
          </button>
        </div>
        <nav aria-label="Settings sections">
          <SearchField label="Search settings" value={search} change={setSearch} clearOnEscape />
          {found.map(({ label, items }) => (
            <section key={label} aria-label={label}>
              <h2 className="heading">{label}</h2>
              {items.map((item) => (
                <button
                  type="button"
                  key={item.id}
                  ref={item.id === current ? row : undefined}
                  className="row"
                  aria-current={item.id === current ? 'page' : undefined}
                  onClick={() => go(item)}
                >
                  <SmallIcon n={item.icon} />
                  <span className="cut">{item.label}</span>
                </button>
              ))}
            </section>
          ))}
          {found.length === 0 && (
            <p className="settings-none" role="status">
              No settings match.
            </p>
          )}
        </nav>
        <SignedInAccount />
      </div>
      <main
        // Each page begins at its top.
        key={current}
        className="settings-page"
      >
        <h1 ref={heading} tabIndex={-1}>
          {title}
        </h1>
        {children}
      </main>
      <div className="settings-titlebar" />
    </section>
  );
}

function SignedInAccount() {
  const { data } = authClient.useSession();
  if (!data?.user) return null;
  const { name, email, image } = data.user;
  return (
    <footer>
      <Avatar name={name || email} image={image} />
      <span>
        <b className="cut">{name || email}</b>
        <small className="cut">{email}</small>
      </span>
    </footer>
  );
}
