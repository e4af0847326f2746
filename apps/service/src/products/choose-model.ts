import type { ServerModels } from '@varnok/common/server-models';
import { autoEffort } from '@varnok/common/server-models';
import type { ModelEntry } from '@varnok/desktop/shared/code-records';
import type { ChatSelection } from '@varnok/desktop/shared/service-records';

export const DEFAULT_SELECTION: ChatSelection = { model: 'auto', effort: 'default', profile: 'balanced', search: true };

export interface ChosenModel {
  id: string;
  /** Nothing leaves it to the model. */
  effort?: string;
  entry?: ModelEntry;
}

/** The model that a selection means, for a conversation with or without pictures. */
export async function chooseModel(
  models: ServerModels,
  preferred: string | undefined,
  { model, effort, profile }: ChatSelection,
  withPictures: boolean,
): Promise<ChosenModel> {
  const entries = await models.list();
  const isAuto = model === 'auto';
  const entry = isAuto ? autoModel(entries, preferred, withPictures) : entries.find(({ id }) => id === model);
  if (!isAuto && entries.length > 0 && (!entry || entry.unavailable)) {
    throw new Error('This model is no longer available. Choose another model.');
  }
  const chosen = effort === 'default' ? undefined : effort;
  // Servers without a list mostly have one model and take any name; one that is away says so when it is asked.
  const id = entry?.id ?? (isAuto ? (preferred ?? 'default') : model);
  return { id, entry, effort: chosen ?? (isAuto ? autoEffort(entry, profile) : undefined) };
}

/** The preferred model, else the first with tools, else the first; of those that see, where there is something to see. */
export function autoModel(
  entries: readonly ModelEntry[],
  preferred: string | undefined,
  withPictures: boolean,
): ModelEntry | undefined {
  const usable = entries.filter(({ unavailable }) => !unavailable);
  const seeing = withPictures ? usable.filter(({ vision }) => vision !== false) : usable;
  const choice = seeing.length > 0 ? seeing : usable;
  return choice.find(({ id }) => id === preferred) ?? choice.find(({ tools }) => tools !== false) ?? choice[0];
}
