/*
 * Keeps the model choice in storage and checks its shape on the way back in, so callers get a
 * valid choice whatever was stored.
 */
import { type ModelChoice, PRIORITY_PROFILES } from '@varnok/desktop/shared/code-records';
import { oneOf } from '@varnok/desktop/shared/values';
import { persistent, storedKeys } from '../lib/storage';

const DEFAULT_MODEL_CHOICE: ModelChoice = { kind: 'auto', profile: 'balanced' };

/** A stored choice of any origin; what can't be read counts as Auto. */
export function readModelChoice(value: unknown): ModelChoice {
  if (typeof value !== 'object' || value === null || !('kind' in value)) return DEFAULT_MODEL_CHOICE;
  const profile = 'profile' in value ? oneOf(PRIORITY_PROFILES, value.profile) : undefined;
  // A manual choice without a usable id becomes Auto but keeps its profile: an empty id with
  // "power" reads as Auto with "power".
  if (value.kind === 'manual' && 'id' in value && typeof value.id === 'string' && value.id !== '') {
    const effort = 'effort' in value && typeof value.effort === 'string' ? value.effort : undefined;
    // A missing or empty effort leaves the key out instead of setting it to undefined.
    return { kind: 'manual', id: value.id, ...(effort && { effort }), ...(profile && { profile }) };
  }
  return { kind: 'auto', profile: profile ?? 'balanced' };
}

/** What new Code conversations start with. */
export function storedModelChoice(): ModelChoice {
  return readModelChoice(persistent.readJson(storedKeys.codeModel));
}

export function storeModelChoice(choice: ModelChoice) {
  persistent.writeJson(storedKeys.codeModel, choice);
}
