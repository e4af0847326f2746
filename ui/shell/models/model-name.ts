import { GUIDE } from '@varnok/desktop/shared/built-in-guide';

/** What people call a model. Once another one is connected, the guide's answers are still there, but not the guide. */
export function modelName(id: string, models: readonly { id: string; name: string }[]): string {
  return [...models, GUIDE].find((model) => model.id === id)?.name ?? id;
}
