/** Names a canvas, optionally some of its layers, and the state that a message saw. */
export interface CanvasReference {
  canvasId: string;
  /** Empty for the whole canvas. */
  layerIds: string[];
  /** Present exactly when `sentRevision` is. */
  pageId?: string;
  sentRevision?: number;
}

const PREFIX = 'varnok://canvas/';

/** The text form without anchors and without groups, for larger patterns. */
export const canvasUriSource =
  'varnok:\\/\\/canvas\\/[A-Za-z0-9_-]{3,64}(?:\\/[A-Za-z0-9_,-]+)?(?:\\?page_id=[A-Za-z0-9_-]+&sent_revision=[0-9]+)?';

const wholeUri = new RegExp(`^${canvasUriSource}$`);

/** Nothing is escaped: the ids fit the grammar already. */
export function canvasUri({ canvasId, layerIds, pageId, sentRevision }: CanvasReference): string {
  const layers = layerIds.length > 0 ? `/${layerIds.join(',')}` : '';
  const scope = pageId && sentRevision !== undefined ? `?page_id=${pageId}&sent_revision=${sentRevision}` : '';
  return `${PREFIX}${canvasId}${layers}${scope}`;
}

export function parseCanvasUri(text: string): CanvasReference | undefined {
  if (!wholeUri.test(text)) return undefined;
  const [path = '', query] = text.slice(PREFIX.length).split('?');
  const [canvasId = '', layers = ''] = path.split('/');
  const reference: CanvasReference = { canvasId, layerIds: layers.split(',').filter((id) => id !== '') };
  if (query === undefined) return reference;
  const scope = new URLSearchParams(query);
  return {
    ...reference,
    pageId: scope.get('page_id') ?? '',
    sentRevision: Number(scope.get('sent_revision')),
  };
}
