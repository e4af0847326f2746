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

/** Pictures that models take. With another, a server refuses the whole conversation. */
const SEEN = /^data:image\/(png|jpeg|gif|webp);/;

export function splitContent(content: string | ToolContent[] | undefined): { said: string; images: string[] } {
  if (typeof content === 'string') return { said: content, images: [] };
  const isSeen = (item: ToolContent) => item.type === 'file' && SEEN.test(item.uri);
  const said = (content ?? []).flatMap((item) =>
    item.type === 'text' ? [item.text] : isSeen(item) ? [] : ['(A file of a kind that you can’t see)'],
  );
  const images = (content ?? []).flatMap((item) => (item.type === 'file' && isSeen(item) ? [item.uri] : []));
  return { said: said.join('\n'), images };
}
