import { authClient } from '../../sign-in/auth-client';
import { SettingsAlert, SettingsGroup, SettingsLoading } from '../rows';
import { UsageActivity } from './usage-activity';
import { WeeklyLimit } from './weekly-limit';

export function UsageSettings() {
  const { data, isPending } = authClient.useSession();
  if (!data?.user) {
    if (isPending) return <SettingsLoading>Loading account…</SettingsLoading>;
    return <SettingsAlert>Sign in again to see your usage.</SettingsAlert>;
  }
  return (
    <div key={data.user.id}>
      <WeeklyLimit />
      <SettingsGroup title="Activity">
        <UsageActivity />
      </SettingsGroup>
    </div>
  );
}
