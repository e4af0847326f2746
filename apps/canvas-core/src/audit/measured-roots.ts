import { getLayerNumericBounds } from '../document/layer-box';
import type { PageItem } from '../document/page-items';
import type { Box, CanvasDocument, CanvasFrame, LayerNode } from '../document/types';
import { tokenVariables } from '../markup/document-css';
import type { RenderedElement, RenderedStyles } from '../render/in-page/rendered-metrics';
import type { CanvasRuntime } from '../render/render-records';
import type { RenderWarning } from './warning-texts';

export type AuditFrame = CanvasRuntime['auditFrame'];

/** A page item as it was drawn. */
export interface MeasuredRoot {
  /** By layer id, the root first; places are those of the page. Empty when the audit told only warnings. */
  readonly boxes: ReadonlyMap<string, Box>;
  readonly styles: ReadonlyMap<string, RenderedStyles>;
  /** Names of texts that something around them cuts off, by layer id: in a list that scrolls this is meant. */
  readonly cutTexts: ReadonlyMap<string, string>;
  readonly findings: readonly RenderWarning[];
  /** The findings as texts, and what was amiss with fonts and icons. */
  readonly warnings: readonly string[];
}

type RootRecord = CanvasFrame | LayerNode;
export const recordOf = (item: PageItem): RootRecord => (item.kind === 'frame' ? item.frame : item.layer);

interface Measurement {
  readonly record: RootRecord;
  /** The values that the root's tokens had. */
  readonly tokens: string;
  readonly root: MeasuredRoot;
}

/** Measures page items and keeps the newest measurement of each: the next write starts from there. */
export class MeasuredRoots {
  readonly #newest = new Map<string, Measurement>();

  constructor(
    private readonly projectDir: string,
    private readonly audit: AuditFrame,
  ) {}

  /** The kept measurement, if it shows just this state. */
  known(doc: CanvasDocument, item: PageItem): MeasuredRoot | undefined {
    const newest = this.#newest.get(item.id);
    const isSame = newest?.record === recordOf(item) && newest.tokens === usedTokens(doc, item);
    return isSame ? newest.root : undefined;
  }

  async measure(doc: CanvasDocument, item: PageItem): Promise<MeasuredRoot> {
    return this.known(doc, item) ?? (await this.#render(doc, item));
  }

  /** Measures a state that the next write will start from. */
  async measureNewest(doc: CanvasDocument, item: PageItem): Promise<MeasuredRoot> {
    const root = await this.measure(doc, item);
    this.#newest.set(item.id, { record: recordOf(item), tokens: usedTokens(doc, item), root });
    return root;
  }

  forget(id: string): void {
    this.#newest.delete(id);
  }

  async #render(doc: CanvasDocument, item: PageItem): Promise<MeasuredRoot> {
    let measured: Omit<MeasuredRoot, 'warnings'> = {
      boxes: new Map(),
      styles: new Map(),
      cutTexts: new Map(),
      findings: [],
    };
    const origin = item.kind === 'frame' ? item.frame : getLayerNumericBounds(item.layer);
    const warnings = await this.audit({
      projectDir: this.projectDir,
      doc: documentOf(doc, item),
      ...(item.kind === 'frame' ? { frame: item.frame } : { targetLayer: item.layer }),
      onMetrics({ frameRect, elements }, findings) {
        const boxes = new Map<string, Box>([
          [item.id, { x: origin.x, y: origin.y, width: frameRect.width, height: frameRect.height }],
        ]);
        for (const { layerId, rect } of elements) {
          boxes.set(layerId, { ...rect, x: rect.x - frameRect.x + origin.x, y: rect.y - frameRect.y + origin.y });
        }
        const styles = new Map(elements.map((element) => [element.layerId, element.styles]));
        const cut = elements.filter(isCutText).map(({ layerId, layerName }): [string, string] => [layerId, layerName]);
        measured = { boxes, styles, cutTexts: new Map(cut), findings };
      },
    });
    return { ...measured, warnings };
  }
}

/** Whether words are missing, and not only the room around them. */
function isCutText({ kind, rawText, rect, shownRect }: RenderedElement): boolean {
  if (kind !== 'text' || !rawText.trim() || !shownRect) return false;
  return shownRect.width * shownRect.height < 0.85 * rect.width * rect.height;
}

/** With this item alone: what is amiss with fonts and icons of others is none of its warnings. */
function documentOf(doc: CanvasDocument, item: PageItem): CanvasDocument {
  const content = item.kind === 'frame' ? { frames: [item.frame] } : { frames: [], layers: [item.layer] };
  return { ...doc, pages: [{ id: doc.pages[0]?.id ?? '', name: '', ...content }] };
}

const VARIABLE = /--cv-[\w-]+/g;
const variablesOfRoots = new WeakMap<RootRecord, readonly string[]>();

/** The values of the tokens that a page item uses, also those that other tokens refer to. */
export function usedTokens(doc: CanvasDocument, item: PageItem): string {
  const record = recordOf(item);
  const names = variablesOfRoots.get(record) ?? JSON.stringify(record).match(VARIABLE) ?? [];
  variablesOfRoots.set(record, names);
  const values = new Map(tokenVariables(doc));
  const used = new Set(names);
  for (const name of used) for (const further of values.get(name)?.match(VARIABLE) ?? []) used.add(further);
  return JSON.stringify([...used].sort().map((name) => [name, values.get(name)]));
}
