import type { SkillRecord } from '@varnok/desktop/shared/code-records';
import { isRecord } from '@varnok/desktop/shared/values';
import { persistent } from '@varnok/shell/lib/storage';

/** Instructions that are being changed. */
export interface SkillEdit {
  text: string;
  /** What they were before: who else changed them meanwhile must not lose that. */
  previous: string;
}

/** Another folder may have a skill of the same name; turned off, it lies elsewhere. */
const keyOf = (folder: string, { id, scope }: SkillRecord) =>
  `varnok-code-skill-edit:${JSON.stringify([id, scope, ...(scope === 'project' ? [folder] : [])])}`;

/** What was neither saved nor cancelled. */
export function keptSkillEdit(folder: string, skill: SkillRecord): SkillEdit | undefined {
  const kept = persistent.readJson(keyOf(folder, skill));
  if (!isRecord(kept) || typeof kept.text !== 'string' || typeof kept.previous !== 'string') return undefined;
  return { text: kept.text, previous: kept.previous };
}

export function keepSkillEdit(folder: string, skill: SkillRecord, edit: SkillEdit | undefined) {
  if (edit) persistent.writeJson(keyOf(folder, skill), edit);
  else persistent.remove(keyOf(folder, skill));
}
