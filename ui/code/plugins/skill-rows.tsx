/*
 * Draws a list of local skills, with what stands in for it while it loads, when it fails or when
 * it is empty. A click on a row opens the skill, and the switch of a managed one goes to the host
 * through the shared change function. The retry alert is exported for other views that load
 * something.
 */
import type { SkillRecord } from '@varnok/desktop/shared/code-records';
import { code } from '@varnok/shell/bridge';
import { Icon } from '@varnok/shell/kit/icon';
import { Skeleton } from '@varnok/shell/kit/loading';
import { SkillMark } from './skill-card';
import { appearanceOf, type LibraryKind } from './skill-lists';
import type { Skills } from './use-skills';

interface SkillRowsProps {
  folder: string;
  kind: LibraryKind;
  skills: Skills;
  /** Those to show, of this kind; absent while none are known. */
  rows: readonly SkillRecord[] | undefined;
  isSearch: boolean;
  open: (skill: SkillRecord) => void;
}

/** Skills on this computer. Those that Varnok keeps can be turned off. */
export function SkillRows({ folder, kind, skills, rows, isSearch, open }: SkillRowsProps) {
  // The catalogue only supplies the looks of a row, so the list doesn't wait for it.
  const { inventoryError, reload, featured = [], change } = skills;
  const isDetected = kind === 'detected';
  // The order matters: a failed inventory leaves the rows undefined as well, and would otherwise
  // look like endless loading.
  if (inventoryError !== undefined) return <Retry text={inventoryError} retry={() => void reload()} />;
  if (!rows) return <Skeleton label={isDetected ? 'Loading detected skills' : 'Loading your skills'} rows={2} />;
  if (rows.length === 0) return <p className="none">{noneText(isSearch, isDetected)}</p>;

  const toggle = ({ id, disabled, scope }: SkillRecord) => {
    // The host gets the present state of the skill, not the wanted one. Detected skills of other
    // tools are left alone.
    if (scope !== 'other') void change(() => code.call('skills.toggle', { directory: folder, id, disabled, scope }));
  };
  // Rows are keyed by path, because two copies of a skill can share an ID.
  return (
    <ul className="own-skills">
      {rows.map((skill) => (
        <li key={skill.path}>
          <button type="button" className="row" onClick={() => open(skill)}>
            <SkillMark name={skill.name} appearance={appearanceOf(skill, featured)} />
            <span className="cut">
              <strong>{skill.name}</strong>
              <small className="cut">{skill.description ?? 'No description'}</small>
            </span>
            {isDetected && (
              <code className="cut" data-tooltip={skill.path} data-tooltip-overflow="">
                {skill.path}
              </code>
            )}
          </button>
          {skill.managed && (
            <button
              type="button"
              className="switch"
              role="switch"
              aria-checked={!skill.disabled}
              aria-label={`Enable ${skill.name}`}
              onClick={() => toggle(skill)}
            />
          )}
        </li>
      ))}
    </ul>
  );
}

/** What could not be loaded, in place of it. */
export function Retry({ text, retry }: { text: string; retry: () => void }) {
  return (
    <div className="alert page-alert" role="alert">
      <Icon name="triangle-alert" />
      <p>{text}</p>
      <button type="button" className="button low" onClick={retry}>
        Try again
      </button>
    </div>
  );
}

/**
 * A search without matches gets its own text, so that it doesn't claim there are no skills at all.
 */
function noneText(isSearch: boolean, isDetected: boolean): string {
  if (isSearch) return 'No skills match.';
  return isDetected ? 'No external skills detected.' : 'No skills yet. Install one below, import one or create one.';
}
