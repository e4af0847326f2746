import type { ModelEntry } from '@varnok/desktop/shared/code-records';
import type { ChatModelsInfo, ModelRatings } from '@varnok/desktop/shared/service-records';
import { json, Refusal, type SignedInRoutes } from './http/answer';

interface Model extends ModelEntry {
  /** Coding, reasoning, speed and cost, out of 10. */
  scores: [number, number, number, number];
}

const ALL_EFFORTS = ['low', 'medium', 'high', 'xhigh'];

const MODELS: Model[] = [
  {
    id: 'tavik-3',
    name: 'Tavik 3',
    efforts: ALL_EFFORTS,
    context: 400_000,
    vision: true,
    tools: true,
    unavailable: false,
    scores: [9.1, 9.3, 5.8, 4.2],
  },
  {
    id: 'tavik-3-swift',
    name: 'Tavik 3 Swift',
    efforts: ['none', 'low', 'medium'],
    context: 200_000,
    vision: true,
    tools: true,
    unavailable: false,
    scores: [7.6, 7.4, 9.2, 8.5],
  },
  {
    id: 'orrin-text-2',
    name: 'Orrin Text 2',
    efforts: ['medium', 'high'],
    context: 128_000,
    vision: false,
    tools: true,
    unavailable: false,
    scores: [8.2, 8, 7.1, 7.9],
  },
  {
    id: 'orrin-max-2',
    name: 'Orrin Max 2',
    efforts: ['high', 'max'],
    context: 1_000_000,
    vision: true,
    tools: true,
    unavailable: true,
    scores: [9.4, 9.5, 3.9, 2.6],
  },
];

/** What the local service offers; its answers don't depend on the choice. */
export const modelRoutes: SignedInRoutes = {
  'GET /api/chat/models': () => {
    const info: ChatModelsInfo = {
      models: MODELS.map(({ scores: _scores, ...entry }) => entry),
      // Chat sends nothing without it.
      searchAvailable: true,
      imageAvailable: true,
      videoAvailable: true,
      dictationAvailable: true,
    };
    return json(info);
  },

  'GET /api/chat/models/:id/ratings': ({ params }) => {
    const model = MODELS.find(({ id }) => id === params.id);
    if (!model) throw new Refusal(404, 'This model is not known.');
    const [coding, reasoning, speed, usage] = model.scores.map((score) => ({ score }));
    const answer: ModelRatings = { ratings: { coding, reasoning, speed, usage } };
    return json(answer);
  },
};
