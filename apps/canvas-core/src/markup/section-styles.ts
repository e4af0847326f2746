import { rulesForIcons } from './icon-tags';
import { cssString } from './safe-markup';

interface StyledSection {
  readonly id: string;
  readonly css?: string;
}

/**
 * The style sheets of sections that are drawn side by side. What one of them says counts for all,
 * as agents often say it once; where two say different things, each section has its own.
 */
export function sectionStyles(sections: readonly StyledSection[]): string[] {
  const styled = sections.flatMap(({ id, css }) => (css ? [{ id, css: rulesForIcons(css) }] : []));
  const shared = styled.map(({ css }) => css);
  if (new Set(shared).size < 2) return shared;
  const own = styled.map(({ id, css }) => `@scope ([data-extract-section=${cssString(id)}]) {\n${css}\n}`);
  return [...shared, ...own];
}
