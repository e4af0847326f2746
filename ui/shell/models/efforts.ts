import type { ModelProfile } from '@varnok/desktop/shared/code-records';

/** From the quickest answer to the most thought. "default" is no level: it leaves the choice to the model. */
export const EFFORT_LEVELS: readonly string[] = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'];

export const priorityProfileTexts: Readonly<Record<ModelProfile, string>> = {
  savings: 'Keep costs down while choosing a model suited to the task.',
  balanced: 'Match capability to the task and keep simple requests economical.',
  power: 'Choose for capability when the task justifies a higher cost.',
};

/** Names effort levels and priorities alike. */
export function effortLabel(value: string): string {
  return value === 'xhigh' ? 'XHigh' : value.charAt(0).toUpperCase() + value.slice(1);
}
