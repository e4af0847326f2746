import type { Message, ToolContent, ToolPart } from '@varnok/desktop/shared/session-records';

/*
 * A conversation goes out whole with every request. Pictures in it would soon be
 * more than servers take, so only the newest ones stay.
 */

const FEWEST_SHOWN = 4;

/**
 * The answers whose pictures are left out. Some leave at a time: a conversation
 * that changed with each new picture could not be reused by the server.
 */
export function hiddenPictures(messages: readonly Message[]): ReadonlySet<ToolPart> {
  const pictured = messages
    .flatMap((message) => (message.type === 'assistant' ? message.content : []))
    .filter((part): part is ToolPart => part.type === 'tool' && splitContent(part.state.content).images.length > 0);
  const hidden = FEWEST_SHOWN * Math.max(0, Math.floor(pictured.length / FEWEST_SHOWN) - 1);
  return new Set(pictured.slice(0, hidden));
}

/**
 * Pictures that models take, by how their Base64 begins. With another kind, or one that isn't what it is called, a
 * server refuses the whole conversation, and many a photo.jpg from the web is a WebP or AVIF picture.
 */
const KINDS: readonly (readonly [type: string, begin: RegExp])[] = [
  ['image/png', /^iVBORw0KGgo/],
  ['image/jpeg', /^\/9j\//],
  ['image/gif', /^R0lGOD/],
  ['image/webp', /^UklGR.{7}RUJQ/],
];
export const UNSEEN = '(A file of a kind that you can’t see)';

/** The address of a picture in Base64, under its true type; nothing for what models don't take. */
export function seenPicture(data: string): string | undefined {
  const [type] = KINDS.find(([, begin]) => begin.test(data)) ?? [];
  return type && `data:${type};base64,${data}`;
}

export function splitContent(content: string | ToolContent[] | undefined): { said: string; images: string[] } {
  if (typeof content === 'string') return { said: content, images: [] };
  const said: string[] = [];
  const images: string[] = [];
  for (const item of content ?? []) {
    const image = item.type === 'file' && seenPicture(item.uri.replace(/^data:[^,]*,/, ''));
    if (image) images.push(image);
    else said.push(item.type === 'text' ? item.text : UNSEEN);
  }
  return { said: said.join('\n'), images };
}
