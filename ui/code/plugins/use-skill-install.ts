import type { SkillDetails, SkillScope } from '@varnok/desktop/shared/code-records';
import { code, failure } from '@varnok/shell/bridge';
import { useState } from 'react';

interface SkillInstallOptions {
  folder: string;
  details: SkillDetails | undefined;
  /** Reads the skills again, so that the new one shows as installed. */
  reload: () => Promise<void>;
}

/** From "Install" to an installed skill: for whom, then a warning unless its reviews were clean. */
export function useSkillInstall({ folder, details, reload }: SkillInstallOptions) {
  const [step, setStep] = useState<'idle' | 'scope' | 'confirm' | 'installing'>('idle');
  const [scope, setScope] = useState<SkillScope>('personal');
  const [error, setError] = useState<string>();

  const install = async (wanted: SkillScope, confirmed: boolean) => {
    if (!details) return;
    if (!confirmed && details.verdict !== 'pass') {
      setScope(wanted);
      setStep('confirm');
      return;
    }
    setStep('installing');
    setError(undefined);
    const { source, skill, commit } = details;
    try {
      await code.call('skills.install', { directory: folder, source, skill, commit, scope: wanted, confirmed });
      await reload();
    } catch (reason) {
      setError(failure(reason));
    }
    setStep('idle');
  };
  return {
    step,
    error,
    setError,
    begin: () => setStep('scope'),
    cancel: () => setStep('idle'),
    choose: (wanted: SkillScope) => void install(wanted, false),
    confirm: () => void install(scope, true),
  };
}
