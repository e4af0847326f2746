/*
 * Shows one skill in full, whether it comes from the catalogue or already lies on this computer.
 * The open value decides which host call fetches it: a catalogue hit brings details and text
 * together, a local record only its text. The text goes to a panel that shows it and, for managed
 * skills, lets it be edited and saved. A hit without an installed copy also gets an install area,
 * which walks through the steps of an install state held by the page. Failed installs and failed
 * saves both end up in that state, and so in one alert under the title.
 */
import type { FeaturedSkill, SkillAppearance, SkillDetails, SkillRecord } from '@varnok/desktop/shared/code-records';
import { code, failure, folderName } from '@varnok/shell/bridge';
import { Icon } from '@varnok/shell/kit/icon';
import { Skeleton } from '@varnok/shell/kit/loading';
import { type ReactNode, useEffect, useState } from 'react';
import { readSkillDetails, readText } from './plugin-records';
import { SkillMark } from './skill-card';
import { keepSkillEdit, keptSkillEdit, type SkillEdit } from './skill-edits';
import { SkillScopeChoice } from './skill-import';
import { findInstalledSkill, INCLUDED } from './skill-lists';
import { Retry } from './skill-rows';
import { useSkillInstall } from './use-skill-install';
import type { Skills } from './use-skills';

/** A skill of the catalogue, or one that is on this computer. */
export type OpenSkill = { hit: FeaturedSkill } | { skill: SkillRecord; appearance?: SkillAppearance };

interface SkillDetailProps {
  folder: string;
  project: string | undefined;
  /**
   * The loading effect compares this by identity, so a new object on each render would fetch the
   * skill again each time.
   */
  open: OpenSkill;
  skills: Skills;
}

/** What a skill tells agents to do, and where it comes from. */
export function SkillDetail({ folder, project, open, skills }: SkillDetailProps) {
  const { details, text, setText, loadError, retry } = useSkillText(folder, open);
  // Held here and not in the install area, because the alert below and the editor's failed saves
  // use its error too.
  const install = useSkillInstall({ folder, details, reload: skills.reload });
  const { installed } = skills;
  const hit = 'hit' in open ? open.hit : undefined;
  const own = 'skill' in open ? open.skill : undefined;
  const name = hit?.name ?? own?.name ?? '';
  const appearance = 'skill' in open ? open.appearance : open.hit.appearance;
  const description = hit?.summary ?? details?.description ?? own?.description;
  // Until the inventory is known this searches an empty list and finds nothing. The install area
  // draws an empty line for that time, so no button shows too early.
  const copy = hit && findInstalledSkill(hit, installed ?? []);
  // Only a catalogue skill waits for details. A local record is loaded without them, so without
  // the first test its page would keep the skeletons even after the text had come.
  const isLoading = hit !== undefined && !details && loadError === undefined;

  return (
    <article>
      <header className="skill-hero" data-color={appearance?.color ?? 'neutral'}>
        <SkillMark name={name} appearance={appearance} size={112} glyph={90} variant="illustration" />
        <div>
          <h1>{name}</h1>
          {description === undefined && isLoading ? (
            <Skeleton label="Loading skill details" shape="metadata" rows={1} />
          ) : (
            <p>{description || 'No description'}</p>
          )}
          {hit && !copy && <Install hit={hit} project={project} details={details} skills={skills} install={install} />}
          {install.error !== undefined && (
            <div className="alert failed" role="alert">
              <Icon name="circle-alert" />
              <p>{install.error}</p>
            </div>
          )}
        </div>
      </header>
      <div className="skill-body">
        <Instructions
          folder={folder}
          skill={own}
          text={text}
          saved={setText}
          problem={install.setError}
          loadError={loadError}
          retry={retry}
        />
        <aside aria-label="Details">
          <h2>Details</h2>
          {isLoading ? (
            <Skeleton label="Loading skill details" shape="metadata" rows={3} />
          ) : (
            <dl>
              <DetailRow label="Source">{hit?.source ?? own?.source}</DetailRow>
              {own?.scope === 'other' && own.source !== INCLUDED && (
                <DetailRow label="Location">
                  <code>{own.path}</code>
                </DetailRow>
              )}
              {copy && (
                <DetailRow label="Installation">
                  {copy.scope === 'project' ? `Installed for ${folderName(folder)}` : 'Installed'}
                </DetailRow>
              )}
              {details && details.files.length > 0 && (
                <DetailRow label="Files">
                  {details.files.length === 1 ? 'SKILL.md' : `SKILL.md and ${details.files.length - 1} more`}
                </DetailRow>
              )}
              {details && (
                <DetailRow label="Review">
                  <Verdict verdict={details.verdict} />
                </DetailRow>
              )}
            </dl>
          )}
        </aside>
      </div>
    </article>
  );
}

/**
 * Text is kept apart from the details: a local skill has only text, and setText lets a saved edit
 * replace it without another read.
 */
function useSkillText(folder: string, open: OpenSkill) {
  const [details, setDetails] = useState<SkillDetails>();
  const [text, setText] = useState<string>();
  const [loadError, setLoadError] = useState<string>();
  // A counter that is only a dependency of the effect: raising it runs the same load again.
  const [attempt, setAttempt] = useState(0);
  useEffect(() => {
    // Belongs to this one run of the effect. Cleanup turns it off, so an answer that arrives after
    // another skill was opened is dropped and can't overwrite the newer one.
    let isShown = true;
    const load = async (): Promise<string> => {
      if ('hit' in open) {
        const { source, skill } = open.hit;
        const found = readSkillDetails(await code.call('skills.details', { directory: folder, source, skill }));
        // The details are set here and the text further down, each behind its own check, since
        // both come after an await.
        if (isShown) setDetails(found);
        return found.document;
      }
      // A managed skill outside the scope "other" is asked for by ID, scope and whether it is
      // turned off. One that is merely detected is asked for by its path as well.
      const { id, path, managed, disabled, scope } = open.skill;
      return readText(
        managed && scope !== 'other'
          ? await code.call('skills.read', { directory: folder, id, disabled, scope })
          : await code.call('skills.readDetected', { directory: folder, id, path }),
      );
    };
    load().then(
      (found) => isShown && setText(found),
      (error: unknown) => isShown && setLoadError(failure(error)),
    );
    return () => {
      isShown = false;
    };
  }, [folder, open, attempt]);
  // Without clearing the error, the old message would stay in place of the skeletons while the new
  // attempt runs.
  const retry = () => {
    setLoadError(undefined);
    setAttempt((last) => last + 1);
  };
  return { details, text, setText, loadError, retry };
}

interface InstallProps {
  hit: FeaturedSkill;
  project: string | undefined;
  details: SkillDetails | undefined;
  skills: Skills;
  install: ReturnType<typeof useSkillInstall>;
}

/** Leads to the installed skill, or says what is in the way. */
function Install({ hit, project, details, skills, install }: InstallProps) {
  const { installed, inventoryError, reload } = skills;
  // The page draws this area only when no copy from the same source was found, so a match here has
  // another source or the scope "other". For the hit "review" of "acme/skills", an installed
  // "Review" of "other/skills" lands here. Only the installed ID is lowered, so the hit's ID has
  // to be in lower case already.
  const conflicts = installed?.filter(({ id }) => id.toLowerCase() === hit.skill) ?? [];
  if (conflicts.length > 0) {
    return (
      <div className="alert">
        <Icon name="triangle-alert" />
        <p>
          Code found another copy with the same skill ID.
          {conflicts.map(({ name, path }) => (
            <small key={path}>
              <strong>{name}</strong> {path}
            </small>
          ))}
        </p>
      </div>
    );
  }
  // Comes before the steps, so a blocked skill offers no way to begin, whatever step the install
  // state is in.
  if (details?.verdict === 'block') {
    return (
      <div className="alert failed" role="alert">
        <Icon name="triangle-alert" />
        <p>Most security reviews flagged this skill, so it can't be installed.</p>
      </div>
    );
  }
  if (inventoryError !== undefined) return <Retry text={inventoryError} retry={() => void reload()} />;
  // Without the inventory a conflict could go unnoticed, and without the details a bad verdict
  // could. The empty line stands in until both are there.
  if (!installed || !details) return <p className="buttons" />;
  if (install.step === 'scope') {
    return (
      <p className="buttons">
        <SkillScopeChoice project={project} choose={install.choose} cancel={install.cancel} />
      </p>
    );
  }
  // A blocked skill has returned above, so what is left is "unaudited" or a verdict with warnings;
  // any verdict but "unaudited" gets the second text. Cancel takes the focus, so that pressing
  // Enter at once doesn't install.
  if (install.step === 'confirm') {
    return (
      <div className="alert" role="alert">
        <Icon name="triangle-alert" />
        <p>
          {details.verdict === 'unaudited' ? 'Not reviewed yet.' : 'Some security reviews raised warnings.'} Check its
          instructions before installing.
        </p>
        <button type="button" className="button low" autoFocus onClick={install.cancel}>
          Cancel
        </button>
        <button type="button" className="button low" onClick={install.confirm}>
          Install anyway
        </button>
      </div>
    );
  }
  // The button stays in place while the install runs, but disabled, so a second click can't begin
  // another.
  const isInstalling = install.step === 'installing';
  return (
    <p className="buttons">
      <button type="button" className="button primary" disabled={isInstalling} onClick={install.begin}>
        <Icon name="plus" size={14} />
        {isInstalling ? 'Installing…' : 'Install'}
      </button>
    </p>
  );
}

interface InstructionsProps {
  folder: string;
  /** Absent for a skill of the catalogue. */
  skill: SkillRecord | undefined;
  text: string | undefined;
  /**
   * Gets the new text after a successful save, so that the page shows it without loading again.
   */
  saved: (text: string) => void;
  /**
   * Shows a failed save in the page's alert; undefined clears it.
   */
  problem: (text: string | undefined) => void;
  loadError: string | undefined;
  retry: () => void;
}

/** The text that agents get. Skills that Varnok keeps can be edited. */
function Instructions({ folder, skill, text, saved, problem, loadError, retry }: InstructionsProps) {
  // Read from storage once, when the panel mounts. An edit that was left unfinished opens the form
  // straight away, even before the text has loaded.
  const [edit, setEdit] = useState(() => skill && keptSkillEdit(folder, skill));
  const [isSaving, setSaving] = useState(false);
  // Keeps screen and storage in step on each keystroke; undefined closes the form and removes the
  // stored edit.
  const change = (next: SkillEdit | undefined) => {
    setEdit(next);
    if (skill) keepSkillEdit(folder, skill, next);
  };
  const save = async () => {
    if (!skill || skill.scope === 'other' || !edit) return;
    const { id, disabled, scope } = skill;
    // The host gets both the new text and the one that the edit started from, so it can tell
    // whether the skill was changed in between.
    const { text: next, previous } = edit;
    setSaving(true);
    try {
      await code.call('skills.edit', { directory: folder, id, disabled, previous, next, scope });
      // The page's text is replaced before the form closes, so the old instructions don't
      // reappear. The stored edit goes only now, after the host has accepted it.
      saved(next);
      change(undefined);
      problem(undefined);
    } catch (error) {
      // The edit is left alone here: the form stays open with what was typed, and Save can be
      // pressed again.
      problem(failure(error));
    }
    setSaving(false);
  };

  if (edit) {
    return (
      <form
        aria-label={`Edit ${skill?.name}`}
        onSubmit={(event) => {
          event.preventDefault();
          void save();
        }}
      >
        <h2>Instructions</h2>
        <textarea
          className="field instructions"
          rows={16}
          aria-label="SKILL.md"
          spellCheck={false}
          autoFocus
          value={edit.text}
          onChange={({ target }) => change({ ...edit, text: target.value })}
        />
        <p className="buttons end">
          <button type="button" className="button" onClick={() => change(undefined)}>
            Cancel
          </button>
          <button type="submit" className="button primary" disabled={edit.text === text || isSaving}>
            Save
          </button>
        </p>
      </form>
    );
  }
  // Editing is offered only once the text is there, because that text becomes the edit's previous
  // one. Opening the form stores nothing yet; the first change does.
  return (
    <section>
      <header>
        <h2>Instructions</h2>
        {skill?.managed && text !== undefined && (
          <button type="button" className="chip" onClick={() => setEdit({ text, previous: text })}>
            <Icon name="pencil" size={14} />
            Edit
          </button>
        )}
      </header>
      {text !== undefined ? (
        <pre className="instructions">{text}</pre>
      ) : loadError !== undefined ? (
        <Retry text={loadError} retry={retry} />
      ) : (
        <Skeleton label="Loading skill instructions" shape="document" rows={8} />
      )}
    </section>
  );
}

function DetailRow({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div>
      <dt>{label}</dt>
      <dd>{children}</dd>
    </div>
  );
}

/**
 * Each verdict needs an entry, since the lookup below has no fallback. The const assertion keeps
 * the icon names as literals instead of plain strings.
 */
const VERDICTS = {
  pass: { icon: 'circle-check', text: 'Reviewed' },
  warn: { icon: 'triangle-alert', text: 'Some reviews raised warnings' },
  unaudited: { icon: 'circle-dashed', text: 'Not reviewed yet' },
  block: { icon: 'octagon-x', text: 'Most reviews flagged it' },
} as const;

function Verdict({ verdict }: { verdict: SkillDetails['verdict'] }) {
  const { icon, text } = VERDICTS[verdict];
  return (
    <span className="verdict" data-verdict={verdict}>
      <Icon name={icon} size={14} />
      {text}
    </span>
  );
}
