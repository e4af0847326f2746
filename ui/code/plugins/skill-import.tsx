/*
 * Lets the user bring in a skill and decide where it will live. A single step value drives the
 * import: closed, the menu of kinds, or a picked source that waits for its scope. Both the picking
 * and the import itself run through the change function of the skills state. The scope choice is a
 * component of its own, as installing from the catalogue asks the same question.
 */
import type { SkillScope } from '@varnok/desktop/shared/code-records';
import { code, folderName } from '@varnok/shell/bridge';
import { Icon } from '@varnok/shell/kit/icon';
import { useEffect, useRef, useState } from 'react';
import { importedSkillId } from './skill-lists';
import type { Skills } from './use-skills';

interface SkillScopeChoiceProps {
  /** Folder of the project that could have the skill for itself. */
  project: string | undefined;
  choose: (scope: SkillScope) => void;
  cancel: () => void;
}

export function SkillScopeChoice({ project, choose, cancel }: SkillScopeChoiceProps) {
  return (
    <span
      className="skill-choice"
      role="group"
      aria-label="Where should it live?"
      onKeyDown={(event) => {
        // Escape does the same as cancelling, wherever in the group the focus is, as the key event
        // bubbles up from the buttons.
        if (event.key !== 'Escape') return;
        event.preventDefault();
        cancel();
      }}
    >
      <button type="button" className="button low" autoFocus onClick={() => choose('personal')}>
        For you
      </button>
      {project !== undefined && (
        <button type="button" className="button low" onClick={() => choose('project')}>
          For {folderName(project)}
        </button>
      )}
    </span>
  );
}

interface SkillImportProps {
  folder: string;
  project: string | undefined;
  change: Skills['change'];
}

/** Takes in a skill from a folder or an archive: first which one, then for whom. */
export function SkillImport({ folder, project, change }: SkillImportProps) {
  const [step, setStep] = useState<'menu' | { source: string }>();
  /** The focus comes back to the button that it left. */
  const wasUsed = useRef(false);
  // On the first render the button must not grab the focus. Once a step has been open, the ref is
  // set, and the button takes the focus when it mounts again.
  useEffect(() => {
    if (step) wasUsed.current = true;
  }, [step]);
  const pick = (kind: 'folder' | 'zip') =>
    change(async () => {
      let source: string | undefined;
      try {
        source = await code.pickSkill(kind);
      } finally {
        // Runs after a failure too: with no source, the menu closes and the error still goes on to
        // change. A dismissed picker ends the same way, only without an error.
        setStep(source ? { source } : undefined);
      }
    });
  const take = (source: string, scope: SkillScope) => {
    // Closing the choice before the call starts means that a second click can't import the same
    // source twice.
    setStep(undefined);
    void change(() => code.call('skills.import', { directory: folder, id: importedSkillId(source), source, scope }));
  };

  if (step === undefined) {
    return (
      <button type="button" className="button low" autoFocus={wasUsed.current} onClick={() => setStep('menu')}>
        <Icon name="upload" size={14} />
        Import
      </button>
    );
  }
  if (step === 'menu') {
    return (
      <span
        className="skill-choice"
        role="group"
        aria-label="Import from"
        onKeyDown={({ key }) => key === 'Escape' && setStep(undefined)}
      >
        <button type="button" className="button low" autoFocus onClick={() => void pick('folder')}>
          Folder
        </button>
        <button type="button" className="button low" onClick={() => void pick('zip')}>
          .zip file
        </button>
      </span>
    );
  }
  return (
    <span className="skill-choice">
      <Icon name="file-archive" size={14} />
      <span className="cut">{folderName(step.source)}</span>
      <SkillScopeChoice
        project={project}
        choose={(scope) => take(step.source, scope)}
        cancel={() => setStep(undefined)}
      />
    </span>
  );
}
