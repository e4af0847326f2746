import type { ServerModels } from '@varnok/common/server-models';
import type { ChatModelsInfo, ModelRatings } from '@varnok/desktop/shared/service-records';
import { json, type SignedInRoutes } from './http/answer';

/** The models of the connected server, else the built-in guide. */
export const modelRoutes = (models: ServerModels): SignedInRoutes => ({
  'GET /api/chat/models': async () => {
    const info: ChatModelsInfo = {
      models: await models.list(),
      // Without a search server answers come from what the model knows; Chat would send nothing at all.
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
