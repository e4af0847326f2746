/*
 * Lists the skills of one kind that match the query, a batch at a time. The rows come from the
 * shared skills state, filtered by kind and then by name or path, and only the slice is cut to the
 * number shown.
 */
import type { SkillRecord } from '@varnok/desktop/shared/code-records';
import { useNearEnd } from '@varnok/shell/lib/use-near-end';
import { useState } from 'react';
import { type LibraryKind, searchSkillFolders, skillsOfKind } from './skill-lists';
import { SkillRows } from './skill-rows';
import type { Skills } from './use-skills';

/** Rows drawn at once; more come near the end. */
const STEP = 32;

interface SkillLibraryProps {
  folder: string;
  kind: LibraryKind;
  skills: Skills;
  query: string;
  open: (skill: SkillRecord) => void;
}

/** All skills of a kind. */
export function SkillLibrary({ folder, kind, skills, query, open }: SkillLibraryProps) {
  const [shown, setShown] = useState(STEP);
  const { installed, error } = skills;
  // Stays undefined until the inventory is known, which the rows show as loading and not as an
  // empty list.
  const found = installed && searchSkillFolders(skillsOfKind(installed, kind), query);
  const more = () => setShown((last) => last + STEP);
  // The button is keyed by the number shown, so each batch hands this ref a new element. With 70
  // matches, 32 rows show, then 64, then all 70, and the button goes.
  const end = useNearEnd(more);
  return (
    <section>
      <h1 className="page-title">{kind === 'mine' ? 'Your skills' : 'Detected skills'}</h1>
      {error !== undefined && (
        <p className="none" role="alert">
          {error}
        </p>
      )}
      <SkillRows
        folder={folder}
        kind={kind}
        skills={skills}
        rows={found?.slice(0, shown)}
        isSearch={query.trim() !== ''}
        open={open}
      />
      {found && found.length > shown && (
        <button key={shown} ref={end} type="button" className="button low more" onClick={more}>
          Show more
        </button>
      )}
    </section>
  );
}
