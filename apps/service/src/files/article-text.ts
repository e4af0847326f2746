import { Readability } from '@mozilla/readability';
import type { DocumentText } from '@varnok/common/document-reader';
import { pageText } from '@varnok/common/page-text';
import { parseHTML } from 'linkedom';

/** What a web page is about, without what stands around it; all its words where nothing stands out. */
export function articleText(bytes: Uint8Array): DocumentText {
  const html = new TextDecoder().decode(bytes);
  const { document } = parseHTML(html);
  if (!document.firstElementChild) return { text: pageText(html) };
  // The parser takes the page apart, so what there was besides the article comes first.
  // It finds no body where the page leaves out tags that HTML allows to leave out.
  const whole = document.body?.innerHTML || html;
  return { text: pageText(new Readability(document).parse()?.content ?? whole) };
}
