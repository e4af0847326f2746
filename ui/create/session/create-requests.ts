import type {
  CreateGraph,
  CreateNode,
  CreateRun,
  CreateRunRequest,
  CreateSession,
  CreateSessionList,
} from '@varnok/desktop/shared/service-records';
import { isRecord, optionalString } from '@varnok/desktop/shared/values';
import { RequestError, requestJson } from '@varnok/shell/lib/request-json';
import { readGraph } from '../graph/graph-records';

const ADDRESS = '/api/chat/create';

async function createRequest(path = '', method = 'GET', body?: object): Promise<Record<string, unknown>> {
  const answer = await requestJson(ADDRESS + path, {
    method,
    failure: 'Create is unavailable.',
    ...(body ? { headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) } : {}),
  });
  return isRecord(answer) ? answer : {};
}

export async function listSessions(): Promise<CreateSessionList> {
  const { sessions, image, video } = await createRequest();
  const isSummary = (value: unknown): value is CreateSessionList['sessions'][number] =>
    isRecord(value) && typeof value.id === 'string' && typeof value.title === 'string';
  return {
    sessions: (Array.isArray(sessions) ? sessions : []).filter(isSummary),
    image: Boolean(image),
    video: Boolean(video),
  };
}

export const getSession = async (id: string) => readSession(id, await createRequest(`/${id}`));

interface NewSession {
  id: string;
  title: string;
  node: CreateNode;
  temporary: boolean;
}
export const postSession = async (session: NewSession) =>
  readSession(session.id, await createRequest('', 'POST', session));

/** What the service says of a stored change. */
export async function patchSession(id: string, change: { title: string; revision: number; graph: CreateGraph }) {
  const { revision, updated_at } = await createRequest(`/${id}`, 'PATCH', change);
  return {
    revision: typeof revision === 'number' ? revision : change.revision + 1,
    updated_at: optionalString(updated_at) ?? new Date().toISOString(),
  };
}

export const startRun = (id: string, run: CreateRunRequest) => createRequest(`/${id}/run`, 'POST', run);
export const postToSession = (id: string, action: 'cancel' | 'finish' | 'keep' | 'activity') =>
  createRequest(`/${id}/${action}`, 'POST');

/** Address of the picture that lies so many seconds before the end of a clip. */
export const frameUrl = (session: string, video: string, offset: number) =>
  `${ADDRESS}/${encodeURIComponent(session)}/frame?video=${encodeURIComponent(video)}&offset=${offset}`;

function readSession(id: string, answer: Record<string, unknown>): CreateSession {
  if (answer.id !== id || !isRecord(answer.graph)) throw new Error('Create is unavailable.');
  return {
    id,
    title: optionalString(answer.title) ?? '',
    updated_at: optionalString(answer.updated_at) ?? '',
    revision: typeof answer.revision === 'number' ? answer.revision : 0,
    temporary: answer.temporary === true,
    graph: readGraph(answer.graph),
    runs: (Array.isArray(answer.runs) ? answer.runs : []).filter(isRun),
  };
}

const isRun = (value: unknown): value is CreateRun =>
  isRecord(value) && typeof value.key === 'string' && typeof value.status === 'string';

/** Nobody can tell whether the request was carried out: no answer came, or one that says nothing. */
export const isUnanswered = (error: unknown) =>
  !(error instanceof RequestError) || error.status >= 500 || error.status === 200;
export const isGone = (error: unknown) => error instanceof RequestError && [404, 410].includes(error.status);
