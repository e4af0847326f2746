/*
 * Draws a skill of the catalogue as a button, in one of two layouts, and the small mark that
 * stands for a skill. SkillCard hands name and appearance on to SkillMark, which copes with either
 * being of no use, so callers needn't check.
 */
import type { FeaturedSkill, SkillAppearance } from '@varnok/desktop/shared/code-records';
import { Icon } from '@varnok/shell/kit/icon';
import { isIconName } from '@varnok/shell/kit/icon-map';

interface SkillMarkProps {
  name: string;
  appearance?: Partial<SkillAppearance>;
  /** Pixels. */
  size?: number;
  glyph?: number;
  variant?: 'search' | 'illustration';
}

/** A skill's drawing on its colour, else the first letter of its name. */
export function SkillMark({ name, appearance, size = 32, glyph = Math.round(size / 2), variant }: SkillMarkProps) {
  // Only ASCII letters and digits count: '(beta) charts' gives B, and a name without any gives S.
  const letter = name.replace(/[^a-z0-9]/gi, '').charAt(0);
  // The icon may be any string. One that isn't a known icon name falls back to the letter but
  // keeps its colour.
  const icon = appearance?.icon ?? '';
  return (
    <span
      className="skill-mark"
      data-color={appearance?.color ?? 'neutral'}
      data-variant={variant}
      style={{ width: size, height: size }}
      aria-hidden="true"
    >
      {isIconName(icon) ? <Icon name={icon} size={glyph} /> : letter.toUpperCase() || 'S'}
    </span>
  );
}

interface SkillCardProps {
  entry: FeaturedSkill;
  variant: 'browse' | 'search';
  installed: boolean;
  open: () => void;
}

/** A skill of the catalogue: coloured paper to look through, a plain row among search results. */
export function SkillCard({ entry, variant, installed, open }: SkillCardProps) {
  const { name, source, summary, installs, appearance } = entry;
  const title = (
    <strong>
      <span className="cut">{name}</span>
      {installed && <span className="badge">Installed</span>}
    </strong>
  );
  if (variant === 'browse') {
    return (
      <button type="button" className="row skill-card" data-color={appearance?.color ?? 'neutral'} onClick={open}>
        <span>
          {title}
          <small>{summary ?? source}</small>
        </span>
        <SkillMark name={name} appearance={appearance} size={50} glyph={36} variant="illustration" />
      </button>
    );
  }
  // Search results name the source even when there is a summary. An install count of 0 is shown;
  // only a missing one is left out.
  return (
    <button type="button" className="row tile" onClick={open}>
      <SkillMark name={name} appearance={appearance} size={44} variant="search" />
      <span>
        {title}
        <small className="cut">{source}</small>
        {installs !== undefined && <small>{installs.toLocaleString('en')} installs</small>}
      </span>
      <Icon name="chevron-right" />
    </button>
  );
}
