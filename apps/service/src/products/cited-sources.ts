import type { ChatSource } from '@varnok/desktop/shared/service-records';

/**
 * The text of an answer with links that lead to what they mean. It may also rest on what earlier answers found: then
 * it links to the address, which becomes one more of its `sources`.
 */
export function cite(text: string, sources: ChatSource[], earlier: readonly ChatSource[]): string {
  // A number without a source is a slip, and must not become that of the next one.
  let cited = text.replace(/\]\(#source-(\d+)\)/g, (link, number) => (sources[number - 1] ? link : ']'));
  for (const source of [...sources, ...earlier]) {
    const { url } = source;
    const link = `](${url})`;
    // Models add or drop the last slash. A string would be read for signs such as "$$", which addresses may have.
    cited = cited.replaceAll(`](${url.endsWith('/') ? url.slice(0, -1) : `${url}/`})`, () => link);
    if (cited.includes(link) && !sources.some((known) => known.url === url)) sources.push(source);
  }
  return cited;
}
