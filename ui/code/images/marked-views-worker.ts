import type { DerivedPart } from './crop-parts';
import { type MarkedViewsRequest, makeMarkedViews } from './marked-views';

/** One message for each view: a single large one would hold up the page. */
export type MarkedViewsReply = { view: DerivedPart } | { drawing: string[] } | { error: string };

const answer = (reply: MarkedViewsReply) => self.postMessage(reply);

self.addEventListener('message', ({ data }: MessageEvent<MarkedViewsRequest>) => {
  makeMarkedViews(data, (view) => answer({ view })).then(
    (drawing) => answer({ drawing }),
    (error: unknown) => answer({ error: error instanceof Error ? error.message : String(error) }),
  );
});
