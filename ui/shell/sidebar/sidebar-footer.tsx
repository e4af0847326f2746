/*
 * Puts the account menu with its avatar beside the usage ring, which shows only when usage is
 * there and enabled. It is memoised, so a settings callback made anew on each render would undo
 * the saving.
 */
import type { WeeklyUsage } from '@varnok/desktop/shared/service-records';
import { memo } from 'react';
import { Avatar } from '../kit/avatar';
import { AccountMenu } from '../layout/account-menu';
import { UsageRing } from './usage-ring';

interface SidebarFooterProps {
  name: string;
  image: string | null;
  usage?: WeeklyUsage | null;
  settings: () => void;
}

/** The account, and what is left of its week. */
export const SidebarFooter = memo(function SidebarFooter({ name, image, usage, settings }: SidebarFooterProps) {
  // A name of blanks alone counts as missing; menu and avatar share the fallback.
  const shown = name.trim() || 'Account';
  return (
    <footer className="sidebar-footer">
      <AccountMenu name={shown} settings={settings}>
        <Avatar name={shown} image={image} />
      </AccountMenu>
      {usage?.enabled && <UsageRing usage={usage} />}
    </footer>
  );
});
