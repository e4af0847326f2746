import { readRecord, recordOf } from '@varnok/common/json-record';
import { html, type Markup } from '@varnok/common/markup';
import type { ChatMessage } from '@varnok/common/model-client';
import { isRecord } from '@varnok/desktop/shared/values';
import {
  connectText,
  describingCalls,
  entriesOf,
  fileCount,
  foldersOf,
  identity,
  LOOK,
  resultOf,
  type Seen,
} from './guide-tour';
import type { ModelTask } from './models';
import type { ScriptedStep } from './scripted-model';

/* What the built-in guide draws when a message names a canvas. */

const REFERENCE = /varnok:\/\/canvas\/([\w-]+)[\w,/-]*(?:\?[\w=&-]+)?/;
const MAX_FOLDERS = 4;
const SECTION = 'project-card';

/** Draws a card about the project; nothing when no canvas is named or none can be reached. */
export function drawCard(
  { asked, directory }: ModelTask,
  seen: readonly Seen[],
  messages: readonly ChatMessage[],
): ScriptedStep | undefined {
  const [reference, canvas_id] = REFERENCE.exec(asked) ?? [];
  if (!reference) return undefined;
  const listing = resultOf(seen, 'read', '.');
  const context = answerOf(seen, 'canvas_context');
  if (listing === undefined) {
    return {
      text: 'I’ll put a card about this project on your canvas.',
      calls: [{ tool: 'canvas_context', input: { reference } }, LOOK],
    };
  }
  if (!context) return undefined;
  const names = entriesOf(listing);
  if (resultOf(seen, 'glob') === undefined) {
    return { calls: [...describingCalls(names, 60), { tool: 'canvas_get_tree', input: { canvas_id, max_depth: 1 } }] };
  }
  // The card may be there already: whoever draws it again has to see all of it first.
  const tree = answerOf(seen, 'canvas_get_tree');
  const layer_ids = cardsIn(tree);
  if (layer_ids.length > 0) return { calls: [{ tool: 'canvas_get_tree', input: { canvas_id, layer_ids } }] };
  const written = answerOf(seen, 'canvas_write_sections');
  if (!written) {
    const drawn = card(directory, seen, names);
    if (tree?.matches && said(textsIn(tree.matches)) !== said(textsOf(drawn))) {
      const text =
        'The card on your canvas says something else by now, so I leave it as it is. Delete it, and I’ll draw a new one.';
      return { text: `${text}\n\n${connectText(messages)}` };
    }
    const sections = [{ id: SECTION, name: 'Project card', html: drawn.markup }];
    const request_id = `card-${recordOf(context.canvas)?.revision ?? 0}`;
    return { calls: [{ tool: 'canvas_write_sections', input: { canvas_id, request_id, sections } }], pace: 5 };
  }
  const outcome = written.saved
    ? 'There it is, in layers that you can move, recolour and write in.'
    : `The canvas didn’t take it: ${String(written.message)}`;
  return { text: `${outcome} Drawing what you describe takes a model.\n\n${connectText(messages)}` };
}

function answerOf(seen: readonly Seen[], tool: string): Record<string, unknown> | undefined {
  return readRecord(seen.findLast((each) => each.tool === tool)?.result ?? '');
}

/** The cards that an overview of a canvas names. */
const cardsIn = (overview: Record<string, unknown> = {}): string[] =>
  listOf(overview.pages)
    .flatMap(({ layers }) => listOf(layers))
    .flatMap(({ id, sectionId }) => (sectionId === SECTION && typeof id === 'string' ? [id] : []));

/** What a card says, in its order, but for numbers: files come and go. */
const said = (texts: readonly string[]) => texts.filter((text) => /[^\d\s]/.test(text)).join('\n');

const textsOf = ({ markup }: Markup) => [...markup.matchAll(/>([^<>]+)</g)].map(([, text = '']) => text);

/** The texts of layers, as they stand in markup. */
function textsIn(value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap(textsIn);
  if (!isRecord(value)) return [];
  const { content, layer, children } = value;
  return typeof content === 'string' ? [html`${content}`.markup] : textsIn([layer, children]);
}

const listOf = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : []);

const CARD =
  'width: 340px; box-sizing: border-box; display: flex; flex-direction: column; gap: 18px; padding: 28px; border-radius: 20px; ' +
  'background: #16302b; color: #f4efe4; font-family: Manrope, sans-serif';
const ROW = 'display: flex; justify-content: space-between; gap: 16px; font-size: 14px; line-height: 20px';

function card(directory: string, seen: readonly Seen[], names: readonly string[]): Markup {
  const { name, about, language } = identity(directory, seen, names);
  const folders = foldersOf(names)
    .map((folder) => ({ folder: folder.slice(0, -1), count: fileCount(resultOf(seen, 'glob', folder)) }))
    .sort((a, b) => b.count - a.count)
    .slice(0, MAX_FOLDERS);
  const rows = [{ folder: 'All files', count: fileCount(resultOf(seen, 'glob')) }, ...folders].map(
    ({ folder, count }) => html`<div style="${ROW}"><span>${folder}</span><b>${String(count)}</b></div>`,
  );
  return html`<section data-layer-name="Project card" style="${CARD}">
<header style="display: flex; flex-direction: column; gap: 6px">
<span style="font-size: 13px; line-height: 18px; color: #f2b26b">${language ?? 'Project'}</span>
<h2 style="margin: 0; font-size: 30px; line-height: 34px; font-weight: 700">${name}</h2>
</header>
${about ? html`<p style="margin: 0; font-size: 15px; line-height: 22px">${about}</p>` : undefined}
<div data-layer-name="Files" style="display: flex; flex-direction: column; gap: 8px; padding-top: 18px; border-top: 1px solid #44635b">
${{ markup: rows.map(({ markup }) => markup).join('\n') }}
</div>
</section>`;
}
