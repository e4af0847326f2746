import {
  type CreateEdge,
  type CreateGraph,
  type CreateNode,
  type CreateReference,
  type CreateRun,
  type CreateSession,
  isPendingState,
} from '@varnok/desktop/shared/service-records';
import { clampNumber, isRecord } from '@varnok/desktop/shared/values';
import { shareEqual } from '@varnok/shell/lib/share-equal';

export interface Point {
  x: number;
  y: number;
}

/** Lengths are world units: CSS pixels at zoom 1. The world's middle is (0, 0). */
export const worldHalfWidth = 10_800;
export const worldHalfHeight = 6075;
const LAST_X = 10_480;
const LAST_Y = 5755;

/** A node's place is the corner of a box this wide, in whose middle its bubble lies. */
export const NODE_WIDTH = 230;
export const NODE_HEIGHT = 144;
/** A video stands in a card with its name. */
export const VIDEO_HEIGHT = 194;

export const centreOf = ({ x, y }: Point): Point => ({ x: x + NODE_WIDTH / 2, y: y + NODE_HEIGHT / 2 });
/** Between two units words and icons would be soft. */
export const onWholeUnits = ({ x, y }: Point): Point => ({ x: Math.round(x), y: Math.round(y) });
/** The place of a node whose bubble has this centre, to the unit. */
export const placeAround = ({ x, y }: Point) => onWholeUnits({ x: x - NODE_WIDTH / 2, y: y - NODE_HEIGHT / 2 });
export const isInWorld = ({ x, y }: Point) => Math.abs(x) <= worldHalfWidth && Math.abs(y) <= worldHalfHeight;

/** The node, moved back when it has left the world. */
export function clampNodePosition<T extends Point>(node: T): T {
  const x = clampNumber(node.x, -LAST_X, LAST_X);
  const y = clampNumber(node.y, -LAST_Y, LAST_Y);
  return x === node.x && y === node.y ? node : { ...node, x, y };
}
export const isPlace = ({ x, y }: Point) => Math.abs(x) <= LAST_X && Math.abs(y) <= LAST_Y;

/** What is made of the sources: a node that shows what it gets, or makes it. */
export const isMaker = ({ kind }: CreateNode) => kind !== undefined && kind !== 'instruction';
export const mediumOf = ({ kind }: CreateNode): 'image' | 'video' => (kind === 'video' ? 'video' : 'image');

type Runs = Pick<CreateSession, 'runs'>;

export const runOf = ({ runs }: Runs, { key }: CreateNode): CreateRun | undefined =>
  key === undefined ? undefined : runs.find((run) => run.key === key);
/** What the node has; a run that failed has replaced nothing. */
export function resultOf(session: Runs, node: CreateNode): CreateReference | undefined {
  const run = runOf(session, node);
  return run?.result ?? (hasFailed(run) ? earlierResult(session, node) : node.attachment);
}
export const hasFailed = (run: CreateRun | undefined): boolean =>
  run !== undefined && !run.result && run.status !== 'unknown' && !isPendingState(run.status);
/** What it had before its last run. */
export const earlierResult = ({ runs }: Runs, { attachment, before }: CreateNode): CreateReference | undefined =>
  runs.find(({ key }) => key === before?.key)?.result ?? attachment;
export const isRunPending = (session: Runs, node: CreateNode) => isPendingState(runOf(session, node)?.status ?? '');
export const isAnyRunPending = ({ runs }: Runs) => runs.some(({ status }) => isPendingState(status));

export const isPicture = (result: CreateReference | undefined) => result !== undefined && result.kind !== 'video';
export const isVideo = (result: CreateReference | undefined) => result?.kind === 'video';

export const edgeKey = ({ from, to }: Pick<CreateEdge, 'from' | 'to'>) => from + to;

/** Whether two values are the same once they are stored, without members that are undefined. */
export function isSameRecord(a: unknown, b: unknown): boolean {
  const [one, other]: unknown[] = JSON.parse(JSON.stringify([a, b]));
  return shareEqual(one, other) === one;
}

/** A stored graph without what can't be drawn: it may come from another version, or be damaged. */
export function readGraph(value: unknown): CreateGraph {
  const stored = isRecord(value) ? value : {};
  const nodes = new Map<string, CreateNode>();
  for (const node of listOf(stored.nodes)) {
    if (isNode(node) && !nodes.has(node.id)) nodes.set(node.id, clampNodePosition(node));
  }
  const edges = new Map<string, CreateEdge>();
  for (const edge of listOf(stored.edges)) {
    if (!isEdge(edge) || !nodes.has(edge.from) || !nodes.has(edge.to) || edge.from === edge.to) continue;
    const { bend, ...rest } = edge;
    edges.set(edgeKey(edge), isBend(bend) ? edge : rest);
  }
  return { nodes: [...nodes.values()], edges: [...edges.values()] };
}

/** Nodes of any other kind are left out, and gone with the next save. */
const KINDS: Record<NonNullable<CreateNode['kind']>, true> = {
  instruction: true,
  image: true,
  video: true,
  attachment: true,
};
const isKind = (kind: unknown) => kind === undefined || (typeof kind === 'string' && Object.hasOwn(KINDS, kind));
const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);
const isPoint = (value: unknown): value is Point =>
  isRecord(value) && Number.isFinite(value.x) && Number.isFinite(value.y);
const isNode = (value: unknown): value is CreateNode =>
  isPoint(value) && 'id' in value && typeof value.id === 'string' && isKind('kind' in value ? value.kind : undefined);
const isEdge = (value: unknown): value is CreateEdge =>
  isRecord(value) && typeof value.from === 'string' && typeof value.to === 'string';
const isBend = (value: unknown) => isRecord(value) && isPoint(value.first) && isPoint(value.second);
