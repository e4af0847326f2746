import { type ModelChoice, type ModelEntry, PRIORITY_PROFILES } from '@varnok/desktop/shared/code-records';
import { onFirstUse } from '@varnok/shell/lib/on-first-use';
import { EFFORT_LEVELS } from '@varnok/shell/models/efforts';
import { modelFamilyName } from '@varnok/shell/models/families';
import type { ModelGroup } from '@varnok/shell/models/model-groups';

const OTHER_MODELS = 'Other models';

/** The order of the families in the picker. */
const MODEL_FAMILIES = [
  'GPT',
  'Claude',
  'Gemini',
  'DeepSeek',
  'Qwen',
  'GLM',
  'Kimi',
  'Grok',
  'MiMo',
  'MiniMax',
  'Muse',
  OTHER_MODELS,
];

export function modelGroups(models: readonly ModelEntry[]): ModelGroup[] {
  return MODEL_FAMILIES.map((family) => {
    const members = models.filter(({ id }) => modelFamilyName(id) === family);
    return { family, models: family === 'GPT' ? newestFirst(members) : members };
  }).filter((group) => group.models.length > 0);
}

const byVersion = onFirstUse(() => new Intl.Collator('en', { numeric: true }));

/** The numbered models, then the family's others. */
function newestFirst(models: ModelEntry[]): ModelEntry[] {
  const isNumbered = ({ id }: ModelEntry) => id.startsWith('gpt-');
  return models.toSorted((a, b) => Number(isNumbered(b)) - Number(isNumbered(a)) || byVersion().compare(b.id, a.id));
}

/** Why a model can't be chosen for this draft. */
export function unusableReason(
  { unavailable, vision, tools }: ModelEntry,
  hasImages: boolean,
): 'Unavailable' | 'Does not support images' | 'Does not support tools' | undefined {
  if (unavailable) return 'Unavailable';
  if (hasImages && !vision) return 'Does not support images';
  return tools ? undefined : 'Does not support tools';
}

export function modelEfforts(model: ModelEntry | undefined): string[] {
  return EFFORT_LEVELS.filter((level) => model?.efforts?.includes(level));
}

/** A choice as its model can serve it: an effort the model doesn't know becomes its default. */
export function fitModelChoice(choice: ModelChoice, models: readonly ModelEntry[] | undefined): ModelChoice {
  if (choice.kind === 'auto') return choice;
  const model = models?.find(({ id }) => id === choice.id);
  if (!model?.efforts || (choice.effort && model.efforts.includes(choice.effort))) return choice;
  const { effort: _, ...rest } = choice;
  return model.defaultEffort ? { ...rest, effort: model.defaultEffort } : rest;
}

export interface Tuning {
  values: readonly string[];
  value: string;
}

/** What of a choice can be tuned: the priority of Auto, the effort of a model. */
export function tuningOf(choice: ModelChoice, model: ModelEntry | undefined): Tuning | undefined {
  const values = choice.kind === 'auto' ? PRIORITY_PROFILES : modelEfforts(model);
  const value = choice.kind === 'auto' ? choice.profile : choice.effort;
  return value && values.length >= 2 ? { values, value } : undefined;
}
