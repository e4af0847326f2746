import type { SentImage } from '@varnok/desktop/shared/code-records';
import { capturesLine, MARKS_INDEX_NAME, pictureFileLine } from '@varnok/desktop/shared/message-texts';
import type { AttachedFile, Mention } from '@varnok/desktop/shared/session-records';
import { inlineTextFile } from '../records/text-attachments';
import type { MarkedViews, MarkedViewsRequest } from './marked-views';
import type { MarkedViewsReply } from './marked-views-worker';
import { type ImageMarks, isZoneMark, type MarkItem, markBounds, zoneLetter } from './marks-record';

/** A picture of a draft. */
export interface MarkedImage {
  id: string;
  mime: string;
  /** Base64. */
  data: string;
  name: string;
  /** Its file. */
  path?: string;
  marks?: ImageMarks;
}

/** Pictures as the agent gets them, and the text that explains them. */
interface VisualParts {
  /** Each picture as it is, followed by what its marks show. */
  images: SentImage[];
  files: AttachedFile[];
}

const MAX_PARTS = 8;
/** Characters of Base64. */
const MAX_PART_LENGTH = 12 * 1024 * 1024;
const TOO_MUCH = 'These images and marks exceed the attachment limit. Remove a zone or split the message.';

const MARK_INDEX_OPENING =
  'Varnok generated this index of the marked images. ' +
  'Match visual input parts by their ordinal position, not by file name. ' +
  "Image numbers identify the user's image attachments, not counting appshots and derived views.";
const MARK_INDEX_CLOSING =
  'Selections identify regions of the original image. ' +
  'A grouped ink view holds only the marks that the user added and has the same framing as the original image. ' +
  'Neutral areas in derived views are padding. ' +
  'Interpret natural references in the message. ' +
  'If an edit still has several plausible targets, ask which one.';

/**
 * Before these the message has pictures of windows and pages, of which `captures` tells
 * the files; mentions go by the picture's id. Fails with a sentence for the user.
 */
export async function buildVisualParts(
  images: readonly MarkedImage[],
  captures: readonly (string | undefined)[] = [],
  mentions: Readonly<Record<string, Mention>> = {},
  viewsOf = viewsFromWorker,
): Promise<VisualParts> {
  const prior = captures.length;
  const isMarked = images.some(({ marks }) => marks && marks.items.length > 0);
  const count = images.reduce((total, { marks }) => total + 1 + viewCount(marks?.items ?? []), prior);
  if (isMarked && count > MAX_PARTS) throw new Error(TOO_MUCH);

  // One after the other: a single photo may need a gigabyte while it is decoded.
  const made: (MarkedViews | undefined)[] = [];
  for (const [at, { mime, data, marks }] of images.entries()) {
    const hasMarks = marks && marks.items.length > 0;
    made.push(hasMarks ? await viewsOf({ number: at + 1, mime, data, marks }) : undefined);
  }
  const names = new Set<string>();
  const parts: SentImage[] = [];
  const lines = prior > 0 ? [capturesLine(prior)] : [];
  const addFile = (part: number, path: string | undefined) => {
    if (path) lines.push(pictureFileLine(part, path));
  };
  captures.forEach((path, at) => addFile(at + 1, path));
  const add = (part: SentImage, description: string) => {
    parts.push(part);
    lines.push(`Visual part ${prior + parts.length}: ${description}`);
  };

  images.forEach(({ id, mime, data, name, marks, path }, at) => {
    const label = `Image ${at + 1}`;
    const mention = mentions[id];
    const key = name.slice(0, 200);
    const original: SentImage = { mime, data, name: mention && names.has(key) ? `${label}: ${name}` : name };
    if (marks) original.marks = marks;
    if (mention) {
      original.mention = mention;
      names.add(key);
    }
    add(original, `${label}, the unmodified original.${mention ? referenceText(mention) : ''}`);
    addFile(prior + parts.length, path);

    if (!marks) return;
    const zones = marks.items.filter(isZoneMark);
    const { views = [], drawing = [] } = made[at] ?? {};
    views.forEach((view, index) => {
      const zone = zones[index];
      add(view, zone ? zoneText(zone, label) : drawingText(marks, label));
    });
    lines.push(...drawing.map((line) => `Drawing on ${label}: ${line}`));
  });
  if (isMarked && parts.some(({ data }) => data.length > MAX_PART_LENGTH)) throw new Error(TOO_MUCH);
  const hasFiles = [...captures, ...images.map(({ path }) => path)].some(Boolean);
  const isIndexed = isMarked || hasFiles || Object.keys(mentions).length > 0;
  return { images: parts, files: isIndexed ? [markIndexFile(lines)] : [] };
}

/** A crop of each zone, and one picture for all that is drawn. */
function viewCount(items: readonly MarkItem[]): number {
  const zones = items.filter(isZoneMark).length;
  return zones + (items.length > zones ? 1 : 0);
}

function referenceText({ text, start, end }: Mention): string {
  return ` Referenced in the message as ${JSON.stringify(text)} at characters ${start}–${end}.`;
}

function zoneText(zone: MarkItem, label: string): string {
  const { left, top, right, bottom } = markBounds(zone);
  const box = `left ${left / 100}%, top ${top / 100}%, right ${right / 100}%, bottom ${bottom / 100}%`;
  return `Zone ${zoneLetter(zone.zone ?? 0)} of ${label}, a ${zone.kind} selection. Bounding box in the original: ${box}.`;
}

function drawingText({ width, height }: ImageMarks, label: string): string {
  return (
    `user drawing layer of ${label}. Canvas ${width} × ${height} source pixels, origin at top left. ` +
    'The original does not contain these marks. ' +
    'Coordinates and dimensions below are before any preview scaling.'
  );
}

function markIndexFile(lines: readonly string[]): AttachedFile {
  return inlineTextFile(MARKS_INDEX_NAME, [MARK_INDEX_OPENING, ...lines, MARK_INDEX_CLOSING].join('\n'));
}

/** In a worker of its own, which gives back all that a large photo needs. */
function viewsFromWorker(request: MarkedViewsRequest): Promise<MarkedViews> {
  const worker = new Worker(new URL('./marked-views-worker.ts', import.meta.url), { type: 'module' });
  return new Promise<MarkedViews>((resolve, reject) => {
    const views: MarkedViews['views'] = [];
    worker.onmessage = ({ data }: MessageEvent<MarkedViewsReply>) => {
      if ('view' in data) views.push(data.view);
      else if ('drawing' in data) resolve({ views, drawing: data.drawing });
      else reject(new Error(data.error));
    };
    worker.onerror = () => reject(new Error('Could not prepare the marked image.'));
    worker.postMessage(request);
  }).finally(() => worker.terminate());
}
