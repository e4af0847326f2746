/*
 * The elements as which the stage draws layers. Everything else becomes a paragraph or a
 * plain box there, so layers keep whatever their own element would have given them.
 */

const TEXT_TAGS = new Set(
  'h1 h2 h3 h4 h5 h6 p div span header footer label strong em b i u s small code pre a li dt dd figcaption blockquote cite time mark sub sup button legend q bdo'.split(
    ' ',
  ),
);
const CONTAINER_TAGS = new Set(
  'div section main header footer nav aside article button ul ol li dl figure blockquote span p label a fieldset legend q bdo'.split(
    ' ',
  ),
);

export function textTagOf(tag: string | undefined): string {
  return known(TEXT_TAGS, tag) ?? 'p';
}

export function containerTagOf(tag: string | undefined): string {
  return known(CONTAINER_TAGS, tag) ?? 'div';
}

function known(tags: ReadonlySet<string>, tag = ''): string | undefined {
  const name = tag.trim().toLowerCase();
  return tags.has(name) ? name : undefined;
}
