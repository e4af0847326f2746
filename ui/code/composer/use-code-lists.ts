import type { AppRecord, SkillRecord } from '@varnok/desktop/shared/code-records';
import { isPlainObject } from '@varnok/desktop/shared/values';
import { code } from '@varnok/shell/bridge';
import { useEffect, useState } from 'react';
import { ingestAppCatalog, readAppRecords } from '../apps/app-catalog';

/** Absent while loading. */
export type CodeList<T> = readonly T[] | 'error' | undefined;

/** Asks for a list of a folder whenever it is wanted anew; the old list stays until the answer. */
function useCodeList<T>(
  method: 'skills.list' | 'apps.list',
  folder: string,
  enabled: boolean,
  read: (answer: unknown) => readonly T[],
  keepOnFailure = false,
): CodeList<T> {
  const [list, setList] = useState<CodeList<T>>();
  useEffect(() => {
    if (!enabled) return;
    let live = true;
    code
      .call(method, { directory: folder })
      .then((answer: unknown) => live && setList(read(answer)))
      .catch(() => live && setList((last) => (keepOnFailure && last ? last : 'error')));
    return () => {
      live = false;
    };
  }, [method, folder, enabled, read, keepOnFailure]);
  return list;
}

export function useSkills(folder: string, enabled: boolean): CodeList<SkillRecord> {
  return useCodeList('skills.list', folder, enabled, readUsableSkills);
}

export function useConnectedApps(folder: string, enabled: boolean): CodeList<AppRecord> {
  return useCodeList('apps.list', folder, enabled, readApps, true);
}

function readUsableSkills(answer: unknown): SkillRecord[] {
  return Array.isArray(answer) ? answer.filter(isUsableSkill) : [];
}

function isUsableSkill(skill: unknown): skill is SkillRecord {
  return (
    isPlainObject(skill) &&
    typeof skill.id === 'string' &&
    typeof skill.name === 'string' &&
    typeof skill.path === 'string' &&
    skill.available === true &&
    skill.disabled === false
  );
}

/** Marks of these apps show their logos from now on. */
function readApps(answer: unknown): AppRecord[] {
  const apps = readAppRecords(answer);
  ingestAppCatalog(apps);
  return apps;
}
