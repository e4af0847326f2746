import type { ChatUpload, CreateNode } from '@varnok/desktop/shared/service-records';
import { cutText } from '@varnok/shell/lib/cut-text';
import { RequestError } from '@varnok/shell/lib/request-json';
import { sizeProblem, uploadFile } from '@varnok/shell/lib/upload-file';
import { putNodes, stepFrom } from '../graph/edit-graph';
import { type AttachmentPlacement, type Studio, showFailure } from '../studio';
import { isLocked, nodeOf } from './node-actions';
import { saveStep } from './undo';

export const pictureTypes = ['image/jpeg', 'image/png', 'image/webp'];
const MOST = 4;
const LONGEST_NAME = 160;
const WRONG_TYPE = 'Use static JPEG, PNG or WebP images.';

/** What has to be changed before these can be uploaded. */
function problemWith(files: readonly File[]): string | undefined {
  if (files.length > MOST) return 'Attach up to four images at a time.';
  if (files.some(({ type }) => !pictureTypes.includes(type))) return WRONG_TYPE;
  return files.map(sizeProblem).find((problem) => problem !== undefined);
}

/** Uploads pictures for the bubble that asked for them and puts them on the canvas, it first. */
export async function attachImages(studio: Studio, files: readonly File[]): Promise<void> {
  const { store, work } = studio;
  const state = store.getState();
  const node = nodeOf(state, state.attachTo);
  store.setState({ attachTo: undefined });
  if (!state.session || !node || isLocked(state, node.id) || work.busy || files.length === 0) return;
  const problem = problemWith(files);
  if (problem) return store.setState({ error: problem });

  work.busy = true;
  store.setState({ attaching: node.id, orbit: undefined, error: '' });
  const uploads: ChatUpload[] = [];
  let failure: unknown;
  try {
    for (const file of files) {
      uploads.push(
        await uploadFile(file, { conversation: state.session.id, failure: 'The image could not be attached.' }),
      );
    }
  } catch (error) {
    // The service would also name the documents that a chat takes.
    failure = error instanceof RequestError && error.status === 415 ? new Error(WRONG_TYPE) : error;
  }
  work.busy = false;
  if (uploads.length > 0) {
    const placement = { session: state.session.id, nodes: nodesFor(node, uploads) };
    store.setState({ placement });
    await placeAttachedImages(studio, placement);
  }
  if (failure !== undefined) showFailure(studio, failure);
  store.setState({ attaching: undefined });
}

/** The first picture takes the bubble's own place, the others stand beside it in two columns. */
function nodesFor(node: CreateNode, uploads: readonly ChatUpload[]): CreateNode[] {
  const step = stepFrom(node);
  return uploads.map(({ id, name }, at) => ({
    settings: node.settings,
    id: at === 0 ? node.id : crypto.randomUUID(),
    kind: 'image',
    instructionInput: true,
    attachment: { kind: 'attachment', id },
    name: cutText(name, LONGEST_NAME),
    x: node.x + (at % 2) * step.x,
    y: node.y + Math.floor(at / 2) * step.y,
  }));
}

/** Puts uploaded pictures on the canvas. What fails can be tried again: they are not uploaded twice. */
export async function placeAttachedImages(studio: Studio, { session, nodes }: AttachmentPlacement): Promise<boolean> {
  const { store } = studio;
  if (store.getState().session?.id !== session) return false;
  const isPlaced = await saveStep(studio, (graph) => putNodes(graph, nodes));
  if (isPlaced) store.setState({ placement: undefined, error: '' });
  return isPlaced;
}
