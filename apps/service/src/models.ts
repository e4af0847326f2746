import type { ChatModelsInfo, ModelRatings } from '@varnok/desktop/shared/service-records';
import { json, type SignedInRoutes } from './http/answer';
import type { Engines } from './results/engines';

/** The models of the connected server, else the built-in guide. */
export const modelRoutes = ({ models, search }: Engines): SignedInRoutes => ({
  'GET /api/chat/models': async () => {
    const entries = await models.list();
    const info: ChatModelsInfo = {
      // Without a search server answers come from what the model knows. Chat would send nothing at all then, and
      // nothing to a model without tools.
      models: search ? entries : entries.map((entry) => ({ ...entry, tools: true })),
      searchAvailable: true,
      imageAvailable: true,
      videoAvailable: true,
      dictationAvailable: true,
    };
    return json(info);
  },

  // Nobody has measured the models of one's own server.
  'GET /api/chat/models/:id/ratings': () => json({ ratings: {} } satisfies ModelRatings),
});
