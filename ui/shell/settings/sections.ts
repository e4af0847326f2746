import type { IconName } from '../kit/icon';
import type { SettingsSectionId } from '../layout/routes';

export interface SettingsItem {
  id: SettingsSectionId;
  label: string;
  icon: IconName;
  /** Further words the search finds the page by. */
  keywords: string;
}

export interface SettingsItems {
  label: string;
  items: readonly SettingsItem[];
}

const item = (id: SettingsSectionId, label: string, icon: IconName, keywords: string) => ({
  id,
  label,
  icon,
  keywords,
});

export const settingsSections: readonly SettingsItems[] = [
  {
    label: 'Personal',
    items: [
      item(
        'general',
        'General',
        'settings-2',
        'theme appearance dark light startup open windows start in close confirm',
      ),
      item(
        'notifications',
        'Notifications',
        'bell',
        'task finished input permission question chat response sound background',
      ),
      item('account', 'Account', 'user-round', 'profile name photo email password security sessions sign out delete'),
      item('usage', 'Usage', 'gauge', 'weekly usage quota'),
    ],
  },
  {
    label: 'Code',
    items: [
      item(
        'code',
        'Code',
        'square-terminal',
        'permissions ask yolo custom model auto priority savings balanced power shell powershell terminal',
      ),
      item(
        'appearance',
        'Appearance',
        'image',
        'wallpaper background photo video animation theme contrast reading font size width',
      ),
      item('permissions', 'Permissions', 'shield', 'always allow saved rules commands edits'),
      item('instructions', 'Instructions', 'file-text', 'agents.md instructions every session rules'),
      item('mcp', 'MCP servers', 'plug', 'mcp connections servers'),
      item('appshots', 'Appshots', 'app-window', 'appshot window screenshot alt shortcut capture'),
      item('advanced', 'Advanced', 'settings', 'compaction undo checkpoints snapshots'),
    ],
  },
  { label: 'Desktop', items: [item('about', 'About', 'info', 'version update updates')] },
];

export const settingsTitle = (id: SettingsSectionId) =>
  settingsSections.flatMap(({ items }) => items).find((entry) => entry.id === id)?.label ?? '';

/** The groups with the items a search finds; everything for a blank search. */
export function searchSections(groups: readonly SettingsItems[], search: string): SettingsItems[] {
  const wanted = search.trim().toLowerCase();
  return groups
    .map(({ label, items }) => ({
      label,
      items: items.filter((entry) => `${entry.label} ${entry.keywords}`.toLowerCase().includes(wanted)),
    }))
    .filter(({ items }) => items.length > 0);
}
