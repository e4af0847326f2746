/*
 * Holds the controls at the top of the Plugins page: the pill that switches between apps and
 * skills, the search field and the way back. They keep no state; the caller passes the current
 * value and a callback that changes it.
 */
import { Icon } from '@varnok/shell/kit/icon';
import { LoadingSignal } from '@varnok/shell/kit/loading';
import { SearchField } from '@varnok/shell/kit/search-field';
import { AppMark } from '../apps/app-mark';
import { SkillMark } from './skill-card';

export type PluginsTab = 'apps' | 'skills';

const APP_MARKS = ['linear', 'notion', 'github'];
/**
 * The icon is also the React key below, so no two of these may share one.
 */
const SKILL_MARKS = [
  { icon: 'file-text', color: 'amber' },
  { icon: 'git-pull-request', color: 'teal' },
  { icon: 'flask-conical', color: 'green' },
] as const;

export function PluginsTabPill({ tab, choose }: { tab: PluginsTab; choose: (tab: PluginsTab) => void }) {
  // Only the chosen tab can be reached with the Tab key; the other has tabIndex -1 and is reached
  // with the arrows.
  const button = (value: PluginsTab) => ({
    type: 'button' as const,
    role: 'tab',
    'aria-selected': tab === value,
    tabIndex: tab === value ? 0 : -1,
    onClick: () => choose(value),
  });
  return (
    <div
      className="segments low kinds"
      role="tablist"
      aria-label="Plugins"
      data-tab={tab}
      onKeyDown={({ key, currentTarget }) => {
        if (key !== 'ArrowLeft' && key !== 'ArrowRight') return;
        // The index follows the order of the buttons below, apps 0 and skills 1. With two tabs,
        // either arrow leads to the other one: from apps, both go to index 1.
        const other = tab === 'apps' ? 1 : 0;
        choose(tab === 'apps' ? 'skills' : 'apps');
        // A button with tabIndex -1 can still take focus from code, so this needn't wait for the
        // new tab to be rendered.
        currentTarget.querySelectorAll('button')[other]?.focus();
      }}
    >
      <button {...button('apps')}>
        <span className="marks">
          {APP_MARKS.map((id) => (
            <AppMark key={id} id={id} logo={null} />
          ))}
        </span>
        Apps
      </button>
      <button {...button('skills')}>
        <span className="marks">
          {SKILL_MARKS.map((appearance) => (
            <SkillMark key={appearance.icon} name="" appearance={appearance} size={14} glyph={10} />
          ))}
        </span>
        Skills
      </button>
    </div>
  );
}

interface PluginsSearchFieldProps {
  value: string;
  change: (value: string) => void;
  isLoading?: boolean;
  label?: string;
}

export function PluginsSearchField(props: PluginsSearchFieldProps) {
  const { value, change, isLoading, label = 'Search apps and skills' } = props;
  return (
    <span className="plugins-search">
      <SearchField label={label} value={value} change={change} clearOnEscape />
      {isLoading && <LoadingSignal />}
    </span>
  );
}

export function BackButton({ label, back, autoFocus }: { label: string; back: () => void; autoFocus?: boolean }) {
  return (
    <button type="button" className="chip back" autoFocus={autoFocus} onClick={back}>
      <Icon name="arrow-left" size={14} />
      {label}
    </button>
  );
}
