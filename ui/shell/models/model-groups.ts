import type { ModelEntry } from '@varnok/desktop/shared/code-records';
import { modelFamilyName } from './families';

export interface ModelGroup {
  family: string;
  models: ModelEntry[];
}

/** By family, in the order in which the list names them first. */
export function groupByFamily(models: readonly ModelEntry[]): ModelGroup[] {
  const groups = new Map<string, ModelEntry[]>();
  for (const model of models) {
    const family = modelFamilyName(model.id);
    groups.set(family, [...(groups.get(family) ?? []), model]);
  }
  return [...groups].map(([family, members]) => ({ family, models: members }));
}

/** Models whose name or family holds the query, of one family or all. */
export function searchModels(groups: readonly ModelGroup[], query: string, family?: string): ModelGroup[] {
  return groups
    .filter((group) => family === undefined || group.family === family)
    .map((group) => ({
      family: group.family,
      models: group.models.filter(({ name }) => `${name} ${group.family}`.toLowerCase().includes(query)),
    }))
    .filter((group) => group.models.length > 0);
}
