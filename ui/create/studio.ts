import type {
  CreateEdge,
  CreateNode,
  CreateReference,
  CreateSession,
  CreateSessionSummary,
  WeeklyUsage,
} from '@varnok/desktop/shared/service-records';
import { createContext, use } from 'react';
import { type StoreApi, useStore } from 'zustand';
import type { Point } from './graph/graph-records';
import type { PacketFlow } from './packets/packet-flow';
import type { Painting } from './scene/painting';
import type { Scene } from './scene/scene';

export interface OpenSession extends CreateSession {
  /** Only the page knows it: nothing in it is worth keeping yet. */
  draft?: boolean;
}

/** Pictures that were uploaded and wait for their place on the canvas. */
export interface AttachmentPlacement {
  session: string;
  nodes: readonly CreateNode[];
}

/** What is known of all sessions of one user. */
export interface HistoryState {
  /** Newest first. */
  list: readonly CreateSessionSummary[];
  usage: WeeklyUsage | undefined;
}

/** What React draws of the Create screen. What follows the pointer lives in the `Scene`. */
export interface StudioState {
  session: OpenSession | undefined;
  capabilities: { image: boolean; video: boolean };
  isLoading: boolean;
  saving: 'canvas' | 'settings' | undefined;
  /** Something is being made. */
  isRunning: boolean;
  /** Nodes that are part of it. */
  locked: ReadonlySet<string>;
  error: string;
  /** Instructions as they are being written, by node, until the service has them. */
  texts: Readonly<Record<string, string>>;

  /** The bubble with the ring of actions; `contextual` ones are those of a right click, `byKey` one begun by keyboard. */
  orbit: { node: string; contextual: boolean; byKey?: boolean } | undefined;
  inspected: string | undefined;
  edited: string | undefined;
  selection: { edge: CreateEdge; point: Point } | undefined;
  /** The bubble for which pictures are being chosen. */
  attachTo: string | undefined;
  /** The bubble whose pictures are on their way. */
  attaching: string | undefined;
  placement: AttachmentPlacement | undefined;
  /** What is shown over everything, and the bubble that has it. */
  previewed: { node: string; reference: CreateReference } | undefined;
  /** A question before a temporary canvas is left; without an id for a new session. */
  leaving: { id: string | undefined; error: string; isDiscarding: boolean } | undefined;
}

export const EMPTY_STUDIO: StudioState = {
  session: undefined,
  capabilities: { image: false, video: false },
  isLoading: true,
  saving: undefined,
  isRunning: false,
  locked: new Set(),
  error: '',
  texts: {},
  orbit: undefined,
  inspected: undefined,
  edited: undefined,
  selection: undefined,
  attachTo: undefined,
  attaching: undefined,
  placement: undefined,
  previewed: undefined,
  leaving: undefined,
};

/** One Create screen, as long as it is shown. */
export interface Studio {
  readonly userId: string;
  readonly store: StoreApi<StudioState>;
  /** Shared with all studios of this user: those that were left still change what it tells. */
  readonly history: StoreApi<HistoryState>;
  readonly scene: Scene;
  readonly painting: Painting;
  readonly packets: PacketFlow;
  readonly work: {
    /** Something is under way that no edit may come between: a load, an upload, a canvas that is kept or given up. */
    busy: boolean;
    sequence: AbortController | undefined;
    /** Saves wait for each other. This ends when the last one has ended, well or not. */
    saves: Promise<unknown>;
  };
  /** Aborted when the screen has gone. */
  readonly gone: AbortSignal;
}

export const StudioContext = createContext<Studio | undefined>(undefined);

export function useStudio(): Studio {
  const studio = use(StudioContext);
  if (!studio) throw new Error('Only inside the Create screen');
  return studio;
}

export function useStudioState<T>(select: (state: StudioState) => T): T {
  return useStore(useStudio().store, select);
}

export const isIdle = ({ work }: Studio) => !work.busy && !work.sequence;

/** Whether the open canvas can be changed. */
export function canAct({ store, work }: Studio): boolean {
  const { session, attaching } = store.getState();
  return session !== undefined && !work.busy && !attaching;
}

/** Nothing that belongs to one bubble or connection stays open. */
export const NOTHING_OPEN = {
  orbit: undefined,
  inspected: undefined,
  edited: undefined,
  selection: undefined,
} satisfies Partial<StudioState>;

export function showFailure({ store }: Studio, failure: unknown): void {
  const message = failure instanceof Error ? failure.message : '';
  store.setState({ error: message || 'Create is unavailable.' });
}
