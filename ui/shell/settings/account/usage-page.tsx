/*
 * Shows the weekly limit and the activity to a signed-in user and SessionWait to others; the
 * user's id as key makes both start afresh for another account.
 */
import { authClient } from '../../sign-in/auth-client';
import { SettingsGroup } from '../rows';
import { SessionWait } from './session-wait';
import { UsageActivity } from './usage-activity';
import { WeeklyLimit } from './weekly-limit';

export function UsageSettings() {
  const { data } = authClient.useSession();
  if (!data?.user) return <SessionWait signedOut="Sign in again to see your usage." />;
  return (
    <div key={data.user.id}>
      <WeeklyLimit />
      <SettingsGroup title="Activity">
        <UsageActivity />
      </SettingsGroup>
    </div>
  );
}
