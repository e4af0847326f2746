import { isRecord } from '@varnok/desktop/shared/values';
import { perWindow } from '@varnok/shell/lib/storage';
import type { CreateView } from '../scene/scene';
import { isZoom } from '../scene/stage-view';

const memoryKey = (session: string) => `varnok-create-view:${session}`;

export const rememberView = (session: string, { x, y, scale }: CreateView) =>
  perWindow.writeJson(memoryKey(session), { x, y, scale });

/** Where this window last looked at a session. */
export function rememberedView(session: string): CreateView | undefined {
  const stored = perWindow.readJson(memoryKey(session));
  if (!isRecord(stored)) return undefined;
  const { x, y, scale } = stored;
  const isView = typeof x === 'number' && typeof y === 'number' && typeof scale === 'number';
  return isView && Number.isFinite(x + y) && isZoom(scale) ? { x, y, scale } : undefined;
}
