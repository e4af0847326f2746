/*
 * Puts a short preview of the local skills above the catalogue. One query filters the upper list
 * here, while the lower one switches to the hits of a search that the caller runs. Importing,
 * starting a session for a new skill and toggling go through the same change function, and its
 * error shows at the top. Opening a skill, a hit or the whole library is left to the caller.
 */
import type { FeaturedSkill, SkillRecord } from '@varnok/desktop/shared/code-records';
import { Icon } from '@varnok/shell/kit/icon';
import { Skeleton } from '@varnok/shell/kit/loading';
import { useState } from 'react';
import { SkillCard } from './skill-card';
import { SkillImport } from './skill-import';
import {
  ALL,
  findInstalledSkill,
  type LibraryKind,
  searchSkills,
  skillCategories,
  skillsOfKind,
  skillsToBrowse,
} from './skill-lists';
import { Retry, SkillRows } from './skill-rows';
import { type Skills, useSkillSearch } from './use-skills';

/** Skills shown before "View all". */
const PREVIEW_COUNT = 5;

interface SkillsTabProps {
  folder: string;
  project: string | undefined;
  skills: Skills;
  query: string;
  /**
   * Anything falsy means that no search is going on, and the catalogue then shows its featured
   * skills.
   */
  search: ReturnType<typeof useSkillSearch>;
  kind: LibraryKind;
  setKind: (kind: LibraryKind) => void;
  startSession: () => Promise<unknown>;
  openSkill: (skill: SkillRecord) => void;
  openHit: (hit: FeaturedSkill) => void;
  openLibrary: () => void;
}

/** What is installed, and what could be. */
export function SkillsTab(props: SkillsTabProps) {
  const { folder, project, skills, query, kind, setKind, startSession, openSkill, openLibrary } = props;
  const { installed, inventoryError, error, change } = skills;
  // Kept apart from the matches, because the button below names the size of the whole kind. It
  // appears only if more than five skills match, so with exactly five there is none.
  const ofKind = installed && skillsOfKind(installed, kind);
  const rows = ofKind && searchSkills(ofKind, query);
  return (
    <div className="sections">
      {error !== undefined && (
        <div className="alert failed" role="alert">
          <Icon name="circle-alert" />
          <p>{error}</p>
        </div>
      )}
      <section>
        <div className="list-head">
          <div className="segments low" role="group" aria-label="Local skills">
            <button type="button" aria-pressed={kind === 'mine'} onClick={() => setKind('mine')}>
              Your skills
            </button>
            <button type="button" aria-pressed={kind === 'detected'} onClick={() => setKind('detected')}>
              Detected
            </button>
          </div>
          <span className="space" />
          <SkillImport folder={folder} project={project} change={change} />
          <button type="button" className="button low" onClick={() => void change(startSession)}>
            <Icon name="plus" size={14} />
            New skill
          </button>
        </div>
        <SkillRows
          folder={folder}
          kind={kind}
          skills={skills}
          rows={rows?.slice(0, PREVIEW_COUNT)}
          isSearch={query.trim() !== ''}
          open={openSkill}
        />
        {inventoryError === undefined && ofKind && rows && rows.length > PREVIEW_COUNT && (
          <button type="button" className="chip view-all" data-view-all="" onClick={openLibrary}>
            View all {ofKind.length.toLocaleString('en')} {kind === 'mine' ? 'of your skills' : 'detected skills'}
            <Icon name="chevron-right" size={14} />
          </button>
        )}
      </section>
      <SkillCatalogue {...props} />
    </div>
  );
}

function SkillCatalogue({ skills, search, openHit }: Pick<SkillsTabProps, 'skills' | 'search' | 'openHit'>) {
  // Lives outside the content, so the chosen category is still there when a search ends.
  const [category, setCategory] = useState(ALL);
  const { installed, inventoryError, featured } = skills;
  // The list starts with "All", so the buttons below need more than two entries: with "All" and
  // "Code" alone there would be nothing to choose between.
  const categories = skillCategories(featured ?? []);
  // Browsing leaves out each skill whose ID is taken on this computer. Search keeps such hits, and
  // the card is told whether the skill is installed.
  const cards = search ? search.hits : skillsToBrowse(featured ?? [], installed ?? [], category);

  const content = () => {
    // Browsing depends on the inventory to leave out what is taken. Search results don't, so they
    // still show when it failed, though without marks for installed skills.
    if (!search && inventoryError !== undefined) {
      return <p className="none">Browse is available once your local skills load.</p>;
    }
    // Waiting comes before the empty case: the cards fall back to empty lists, so "No new skills"
    // would otherwise flash up while things load.
    if (search ? search.isPending : !featured || !installed) {
      const label = search ? 'Searching skills' : 'Loading featured skills';
      return <Skeleton label={label} shape="cards" rows={4} className="loading-cards" />;
    }
    if (search?.hasFailed) {
      return <Retry text="Couldn’t load skills. Check your connection and try again." retry={search.retry} />;
    }
    // Reached only after loading and failure are ruled out, so an empty list really means no
    // results.
    if (cards.length === 0) {
      return (
        <p className="none">{search ? `No skills found for “${search.query}”.` : 'No new skills to install here.'}</p>
      );
    }
    return (
      <div className="tiles">
        {cards.map((entry) => (
          <SkillCard
            key={`${entry.source}/${entry.skill}`}
            entry={entry}
            variant={search ? 'search' : 'browse'}
            installed={findInstalledSkill(entry, installed ?? []) !== undefined}
            open={() => openHit(entry)}
          />
        ))}
      </div>
    );
  };

  return (
    <section>
      <header>
        <h2>{search ? 'Results' : 'Browse skills'}</h2>
        {!search && categories.length > 2 && (
          <div className="categories" role="group" aria-label="Skill category">
            {categories.map((name) => (
              <button
                key={name}
                type="button"
                className="chip"
                aria-pressed={name === category}
                onClick={() => setCategory(name)}
              >
                {name}
              </button>
            ))}
          </div>
        )}
      </header>
      {content()}
    </section>
  );
}
