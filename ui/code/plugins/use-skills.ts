import type { FeaturedSkill, SkillRecord } from '@varnok/desktop/shared/code-records';
import { code, failure } from '@varnok/shell/bridge';
import { useNewestAnswer } from '@varnok/shell/lib/newest-answer';
import { useCallback, useEffect, useState } from 'react';
import { readFeaturedSkills, readSkills } from './plugin-records';

export interface Skills {
  /** Absent until they are known; the last ones stay when they can't be read again. */
  installed: readonly SkillRecord[] | undefined;
  /** Why they could not be read. */
  inventoryError: string | undefined;
  featured: readonly FeaturedSkill[] | undefined;
  reload: () => Promise<void>;
  /** Why the last change failed. */
  error: string | undefined;
  /** Does something with the skills, tells when it fails and reads them again. */
  change: (work: () => Promise<unknown>) => Promise<void>;
}

/** By folder: whoever comes back finds them at once, and they are asked for anew. */
const known = {
  installed: new Map<string, readonly SkillRecord[]>(),
  featured: new Map<string, readonly FeaturedSkill[]>(),
};

/** The skills on this computer, and those worth having. */
export function useSkills(folder: string): Skills {
  const [installed, setInstalled] = useState(() => known.installed.get(folder));
  const [inventoryError, setInventoryError] = useState<string>();
  const [featured, setFeatured] = useState(() => known.featured.get(folder));
  const [error, setError] = useState<string>();
  const begin = useNewestAnswer();

  const reload = useCallback(async () => {
    const isNewest = begin();
    setInventoryError(undefined);
    try {
      const skills = readSkills(await code.call('skills.list', { directory: folder }));
      if (!isNewest()) return;
      known.installed.set(folder, skills);
      setInstalled(skills);
    } catch (reason) {
      if (isNewest()) setInventoryError(failure(reason));
    }
  }, [folder, begin]);

  useEffect(() => {
    void reload();
    let isShown = true;
    void code
      .call('skills.featured', { directory: folder })
      .catch(() => [])
      .then((answer) => {
        const skills = readFeaturedSkills(answer);
        known.featured.set(folder, skills);
        if (isShown) setFeatured(skills);
      });
    return () => {
      isShown = false;
    };
  }, [folder, reload]);

  const change = async (work: () => Promise<unknown>) => {
    setError(undefined);
    try {
      await work();
    } catch (reason) {
      setError(failure(reason));
    }
    await reload();
  };
  return { installed, inventoryError, featured, reload, error, change };
}

/** Milliseconds without a key before the catalogue is asked. */
const REST = 300;

interface Found {
  query: string;
  hits: readonly FeaturedSkill[];
  hasFailed?: boolean;
}

/** Skills of the whole catalogue that fit a text; absent while the text is too short. */
export function useSkillSearch(folder: string, text: string) {
  const [found, setFound] = useState<Found>();
  const [attempt, setAttempt] = useState(0);
  const query = text.trim();
  const isSearch = [...query].length >= 2;
  useEffect(() => {
    if (!isSearch) return;
    let isWanted = true;
    const timer = setTimeout(() => {
      void code
        .call('skills.search', { directory: folder, query })
        .then((hits): Found => ({ query, hits: readFeaturedSkills(hits) }))
        .catch((): Found => ({ query, hits: [], hasFailed: true }))
        .then((result) => isWanted && setFound(result));
    }, REST);
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [folder, query, isSearch, attempt]);
  if (!isSearch) return undefined;
  const result = found?.query === query ? found : undefined;
  const retry = () => {
    setFound(undefined);
    setAttempt((last) => last + 1);
  };
  return { query, isPending: !result, hits: result?.hits ?? [], hasFailed: result?.hasFailed === true, retry };
}
