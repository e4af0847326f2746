import { collapsed } from '../document/fields';
import type { FieldMap, LayerNode } from '../document/types';

/** Names that say what a layer is made of, not what it is for. */
const GENERIC = new Set(
  'div span section article header footer nav main aside button svg vector path frame group container shape image text icon layer a ul li form label'.split(
    ' ',
  ),
);
const LONGEST_NAME = 48;

/** A name that means something, or nothing. */
function label(value: string | undefined): string | undefined {
  const name = collapsed(value ?? '');
  return name === '' || GENERIC.has(name.toLowerCase()) ? undefined : name;
}

/** What a layer is called when nobody named it. */
function visualName(node: LayerNode): string {
  switch (node.kind) {
    case 'text':
      return collapsed(node.content).slice(0, LONGEST_NAME) || (node.content === '' ? 'Empty text' : 'Word spacing');
    case 'image':
      return node.alt?.trim() || 'Artwork';
    case 'icon':
      return node.iconName;
    case 'path': {
      const [only, ...others] = node.primitives;
      return only && others.length === 0 && only.tag !== 'path' ? only.tag : 'Illustration';
    }
    case 'shape':
      return { ellipse: 'Ellipse', line: 'Divider', rect: 'Rectangle' }[node.shape];
    case 'frame': {
      const { display = '', direction = '' } = node.layout ?? {};
      if (String(display).includes('grid')) return 'Grid';
      return String(display).includes('flex') && !String(direction).startsWith('column') ? 'Row' : 'Stack';
    }
  }
}

interface Named {
  readonly node: LayerNode;
  /** Words that a container can be called by. */
  readonly caption?: string;
}

/** The layer with names that a person finds again; names that mean something stay. */
function nameTree(node: LayerNode, section?: string, context?: string): Named {
  const explicit = (node.name === node.tag ? undefined : label(node.name)) ?? (collapsed(section ?? '') || undefined);
  const around = explicit ?? context;
  const inside = node.kind === 'frame' ? node.children.map((child) => nameTree(child, undefined, around)) : [];
  const own = node.kind === 'text' && node.content.trim() !== '' ? visualName(node) : undefined;
  const caption = own ?? inside.find((child) => child.caption)?.caption;
  const named = (name: string): LayerNode =>
    node.kind === 'frame' ? { ...node, name, children: inside.map((child) => child.node) } : { ...node, name };
  if (explicit) return { node: named(explicit), caption };
  const words = caption && runOfTexts(node);
  if (words) {
    const title = collapsed(words).slice(0, LONGEST_NAME);
    return { node: named(title), caption: title };
  }
  return { node: named([roleOf(node), detailOf(node, caption, context)].filter(Boolean).join(' ')), caption };
}

/** What a container of nothing but texts says. */
function runOfTexts(node: LayerNode): string | undefined {
  if (node.kind !== 'frame' || node.children.length < 2) return undefined;
  const texts = node.children.flatMap((child) => (child.kind === 'text' ? [child.content] : []));
  return texts.length === node.children.length ? texts.join(' ') : undefined;
}

function roleOf(node: LayerNode): string {
  if (node.tag === 'button') return 'Button';
  return node.tag === 'a' ? 'Link' : visualName(node);
}

function detailOf(node: LayerNode, caption: string | undefined, context: string | undefined): string | undefined {
  if (node.kind === 'frame') return caption ?? context;
  if (node.kind === 'path' || node.kind === 'shape') return context;
  return node.kind === 'text' && (node.tag === 'button' || node.tag === 'a') ? caption : undefined;
}

/** Whether a layer is a button or chip with one label. */
function compactControl(node: LayerNode): boolean {
  if (node.kind !== 'frame') return node.kind === 'text' && node.tag === 'button';
  const { display, direction = '', wrap } = node.layout ?? {};
  if (node.tag !== 'button' && display !== 'inline-flex') return false;
  if (String(direction).startsWith('column') || wrap === 'wrap') return false;
  const labels = node.children.filter((child) => child.kind === 'text' && child.content.trim() !== '');
  return (
    labels.length === 1 &&
    !node.children.some((child) => child.kind === 'frame' || child.style?.position === 'absolute')
  );
}

/** Pixels up to which a square is a portrait, a dot or the box of an icon. */
const LARGEST_FIRM = 96;

/** Beside a text that becomes longer, a row would squeeze portraits and round buttons to ovals. */
function withFirmSquares(layer: LayerNode): LayerNode {
  if (layer.kind !== 'frame') return layer;
  const squeezes = String(layer.layout?.display).includes('flex');
  const children = layer.children.map(withFirmSquares).map((child) => {
    const { width, height, flex, flexShrink } = child.style ?? {};
    const side = pixelLength(width);
    const isFirm = side !== undefined && side === pixelLength(height) && Number.parseFloat(side) <= LARGEST_FIRM;
    if (!squeezes || !isFirm || isSet(flex) || isSet(flexShrink)) return child;
    return { ...child, style: { ...child.style, flexShrink: 0 } };
  });
  return { ...layer, children };
}

/** "content" lets a layer grow with what it holds, "authored" keeps its written size; without either a rule decides. */
export type LayerSizing = 'content' | 'authored';

/** A layer of an agent as it enters the canvas: with names, and on the page itself with room for a longer label. */
export function prepareAgentLayer(
  given: LayerNode,
  pageRoot: boolean,
  sizing?: LayerSizing,
  section?: string,
): LayerNode {
  const node = withFirmSquares(nameTree(given, section).node);
  if (!pageRoot || sizing === 'authored' || (node.kind !== 'frame' && node.kind !== 'text')) return node;
  const { style = {} } = node;
  if (sizing !== 'content' && !(compactControl(node) && isFreelySized(style))) return node;
  return { ...node, style: grownByContent(style, node.layout) };
}

const isSet = (value: unknown) => value !== undefined && value !== null && value !== '';

/** A written length in pixels; agents also send plain numbers. */
function pixelLength(value: unknown): string | undefined {
  if (typeof value === 'number') return `${value}px`;
  return typeof value === 'string' && /^\d+(?:\.\d+)?px$/.test(value) ? value : undefined;
}

function isFreelySized({ width, maxWidth, right, inset }: FieldMap): boolean {
  const isFree = !isSet(width) || width === 'auto' || pixelLength(width) !== undefined;
  return isFree && ![maxWidth, right, inset].some(isSet);
}

/** Without padding the written width was the room around the label, so it stays as the least. */
function grownByContent(style: FieldMap, layout: FieldMap = {}): FieldMap {
  const { height, ...others } = style;
  const width = pixelLength(style.width);
  const fixedHeight = pixelLength(height);
  const hasPadding = [layout.padding, layout.paddingLeft, layout.paddingRight].some(isSet);
  return {
    ...others,
    ...(width && !hasPadding && !isSet(style.minWidth) && { minWidth: width }),
    width: 'max-content',
    ...(fixedHeight ? !isSet(style.minHeight) && { minHeight: fixedHeight } : isSet(height) && { height }),
  };
}
