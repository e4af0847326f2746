import { modelServer } from '@varnok/common/model-client';
import { type ServerModels, serverModels } from '@varnok/common/server-models';
import { type Transcribe, transcribe } from '../files/transcript';
import { guide } from './guide';
import { type MakePicture, makePicture } from './picture';
import { type MakeVideo, makeClip } from './video';
import { createPageReader, type ReadPage } from './web-page';
import { type SearchWeb, searchServer } from './web-search';

/** What makes the results. Each can be replaced; tests do. */
export interface Engines {
  models: ServerModels;
  /** The model that Auto takes when it can. */
  preferredModel?: string;
  /** Nothing when no search server is set. */
  search?: SearchWeb;
  readPage: ReadPage;
  picture: MakePicture;
  video: MakeVideo;
  transcribe: Transcribe;
}

/** Engines by the settings; `readText` makes text of a web page. */
export function enginesOfSettings(readText: (html: Buffer) => Promise<string>): Engines {
  const server = modelServer();
  return {
    models: server ? serverModels(server) : guide,
    preferredModel: server?.model,
    search: searchServer(),
    readPage: createPageReader(readText),
    picture: makePicture,
    video: makeClip,
    transcribe,
  };
}
