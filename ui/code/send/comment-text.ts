import { cutText } from '@varnok/shell/lib/cut-text';
import type { DraftComment } from '../composer/editor/token-view';
import { displayUrl } from '../workspace/web-addresses';

/** What the user wants changed on an element of a web page. */
export interface BrowserComment extends DraftComment {
  /** Steps from the page to the element, joined by " > ". */
  selector: string;
  tag: string;
  text: string;
}

const MAX_TEXT = 120;

export function browserCommentText({ url, selector, text, comment }: BrowserComment): string {
  const words = text ? ` (“${cutText(text, MAX_TEXT)}”)` : '';
  return `Comment on ${displayUrl(url)}, element \`${selector}\`${words}:\n${comment}`;
}
