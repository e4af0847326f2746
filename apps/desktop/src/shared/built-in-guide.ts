import type { ModelEntry } from './code-records';

/** What answers until a model server is connected, as model lists show it. */
export const GUIDE: ModelEntry = {
  id: 'guide',
  name: 'Built-in guide',
  tools: true,
  vision: false,
  efforts: [],
  context: 200_000,
};
