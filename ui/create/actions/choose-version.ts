import { type CreateReference, createReferenceKinds, type FileReference } from '@varnok/desktop/shared/service-records';
import { oneOf } from '@varnok/desktop/shared/values';
import { changeNode } from '../graph/edit-graph';
import { showVersion } from '../graph/generations';
import type { Studio } from '../studio';
import { saveStep } from './undo';

/**
 * Shows another version of what is previewed. The bubble has it from now on, also for all that is made of it.
 * `versions` are all there are, oldest first.
 */
export async function chooseVersion(
  studio: Studio,
  chosen: FileReference,
  versions: readonly FileReference[],
): Promise<void> {
  const { store } = studio;
  const { session, previewed } = store.getState();
  const version = readReference(chosen);
  if (!session || !previewed || !version) return;
  store.setState({ previewed: { ...previewed, reference: version } });
  const until = versions.slice(0, versions.findIndex(({ id }) => id === version.id) + 1);
  const attachment = until.map(readReference).findLast((reference) => reference?.kind === 'attachment');
  const isSaved = await saveStep(studio, (graph) =>
    changeNode(graph, previewed.node, (node) => showVersion(session, node, version, attachment)),
  );
  if (!isSaved && store.getState().previewed?.reference === version) store.setState({ previewed });
}

function readReference({ id, kind }: FileReference): CreateReference | undefined {
  const known = oneOf(createReferenceKinds, kind);
  return known && { id, kind: known };
}
