import awaitDrawn from './await-drawn';
import discoverFonts from './discover-fonts';
import { type ExtractedSection, extractSections } from './extract-layers';
import { type PlacedSection, placeSections } from './place-sections';

/** The layers of the sections, or the families without which they would look different. */
export type CompiledPage = { readonly sections: readonly ExtractedSection[] } | { readonly missing: readonly string[] };

/**
 * Lays the sections out in the page's frame and reads their layers. The value is the JSON text of
 * a `CompiledPage`: a browser hands over no records that are nested as deep as layers can be.
 */
export default async function compilePage(
  sections: readonly PlacedSection[],
  knownFamilies: readonly string[],
): Promise<string> {
  return JSON.stringify(await compiledPage(sections, knownFamilies));
}

async function compiledPage(
  sections: readonly PlacedSection[],
  knownFamilies: readonly string[],
): Promise<CompiledPage> {
  const frame = document.querySelector('[data-frame-id]');
  if (!frame) return { sections: [] };
  const warnings = placeSections(frame, sections);
  const missing = discoverFonts().filter((family) => !knownFamilies.includes(family));
  if (missing.length > 0) return { missing };
  await awaitDrawn();
  return { sections: extractSections(frame, warnings) };
}
