import type { VariantBatchItem, VariantBatchState } from '@varnok/canvas-core/interface';

export interface VariantBatchSummary {
  /** Some are being drawn or wait for it. */
  readonly active: boolean;
  /** Everything is well, so that there is nothing to tell. */
  readonly done: boolean;
  readonly label: string;
  /** What matters most of their states. */
  readonly detail: string;
}

/** What can be said of a batch in two words; nothing of an empty one. */
export function summarizeVariantBatch(batch: VariantBatchState | undefined): VariantBatchSummary | undefined {
  const total = batch?.items.length ?? 0;
  if (!batch || total === 0) return undefined;
  const count = (status: VariantBatchItem['status']) => batch.items.filter((item) => item.status === status).length;
  const telling = (['drawing', 'queued', 'failed'] as const).find((status) => count(status) > 0);
  return {
    active: telling === 'drawing' || telling === 'queued',
    done: count('ready') === total,
    label: `${total} ${total === 1 ? 'variant' : 'variants'}`,
    detail: telling ? `${count(telling)} ${telling}` : count('stopped') > 0 ? 'stopped' : '',
  };
}
