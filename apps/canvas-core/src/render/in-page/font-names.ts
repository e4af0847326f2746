import { GENERIC_FAMILIES, LOADED_WHEN_RENDERED } from '../../fonts-and-icons/font-tables';

/** Whether a family that a rendered element asks for can be loaded; others every system has or stands in for. */
export function isLoadable(name: string): boolean {
  const lower = name.toLowerCase();
  return !GENERIC_FAMILIES.has(lower) || LOADED_WHEN_RENDERED.has(lower);
}
