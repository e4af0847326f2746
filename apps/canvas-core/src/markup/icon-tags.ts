import type { IconCatalog, IconRef } from '../document/types';
import { escapeHtml } from './safe-markup';

/** The whole svg element of an icon, or nothing when no catalogue has it. */
export type ResolveIconSvg = (
  catalog: IconCatalog,
  iconName: string,
  size: number,
  strokeWidth?: number,
) => string | null | undefined;

export const DEFAULT_ICON_SIZE = 16;

const ICON_TAG = /<icon(?![a-z0-9_])[^>]*>/gi;
const STYLE = /(<style(?![a-z0-9_-])[^>]*>)([^<]*)/gi;

/** The style of the box that centres an icon. */
export function iconBox(size: number, display = 'inline-flex'): string {
  return `display: ${display}; align-items: center; justify-content: center; flex-shrink: 0; width: ${size}px; height: ${size}px`;
}

/** The icons that agents' HTML names, in order and with repeats. */
export function extractIconsFromHtml(html: string): IconRef[] {
  const icons: IconRef[] = [];
  for (const [tag] of html.slice(0, endOfTags(html)).matchAll(ICON_TAG)) {
    const icon = iconOf(tag);
    if (icon) icons.push({ ...icon, iconName: icon.iconName.toLowerCase() });
  }
  return icons;
}

const RULE_START = /([^{};]*)([{};]|$)/g;
const AT_RULE = /^(?:\s|\/\*[^]*?\*\/)*@/;
const ICON_TYPE = /(?<![\w.#:"'=\\-])icon(?![\w-])/gi;

/** Rules for icon tags, for the spans that stand in their place; they count no more than before. */
export function rulesForIcons(css: string): string {
  return css.replace(RULE_START, (all, start: string, end: string) =>
    end === '{' && !AT_RULE.test(start) ? start.replace(ICON_TYPE, 'span:where([data-canvas-icon])') + end : all,
  );
}

/** The HTML with each named icon tag replaced by a span that holds the icon; tags without a name stay. */
export function prepareIconsInHtml(html: string, resolveIconSvg?: ResolveIconSvg): string {
  const end = endOfTags(html);
  const prepared = html.slice(0, end).replace(ICON_TAG, (tag) => {
    const icon = iconOf(tag);
    if (!icon) return tag;
    const size = numberAttribute(tag, 'size') ?? DEFAULT_ICON_SIZE;
    const strokeWidth = numberAttribute(tag, 'stroke-width');
    const color = attribute(tag, 'color');
    const style = [attribute(tag, 'style'), iconBox(size), color && `color: ${color}`].filter(Boolean).join('; ');
    const attributes: readonly (readonly [string, string | number | undefined])[] = [
      ['data-canvas-icon', `${icon.catalog}:${icon.iconName}`],
      ['data-icon-size', size],
      ['data-icon-sw', strokeWidth],
      ['data-icon-color', color || undefined],
      ...['data-layer-id', 'data-layer-name', 'id', 'class'].map((name) => [name, attribute(tag, name)] as const),
      ['style', style],
    ];
    const written = attributes.map(([name, value]) =>
      value === undefined ? '' : ` ${name}="${requoted(`${value}`)}"`,
    );
    return `<span${written.join('')}>${resolveIconSvg?.(icon.catalog, icon.iconName, size, strokeWidth) ?? ''}</span>`;
  });
  return prepared.replace(STYLE, (_, tag: string, css: string) => tag + rulesForIcons(css)) + html.slice(end);
}

/** No tag ends behind it, and the pattern would look through the rest once more for every tag that is left open. */
function endOfTags(html: string): number {
  return html.lastIndexOf('>') + 1;
}

function iconOf(tag: string): IconRef | undefined {
  const name = attribute(tag, 'name')?.trim();
  if (!name) return undefined;
  const [word, second] = name.split(':');
  const iconName = second?.trim();
  return { catalog: iconName && word === 'varnok' ? 'varnok' : 'lucide', iconName: iconName || name };
}

/** A quoted attribute as it stands in the tag; its name is a whole one, so "name" isn't found in "data-layer-name". */
function attribute(tag: string, name: string): string | undefined {
  const found = new RegExp(`(?<![a-z0-9-])${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`, 'i').exec(tag);
  return found?.[1] ?? found?.[2];
}

function numberAttribute(tag: string, name: string): number | undefined {
  const digits = new RegExp(`(?<![a-z0-9-])${name}\\s*=\\s*["']?(\\d+(?:\\.\\d+)?)`, 'i').exec(tag)?.[1];
  return digits === undefined ? undefined : Number(digits);
}

/** Escapes attribute text that is HTML already, so that its own entities keep their meaning. */
function requoted(text: string): string {
  return escapeHtml(text).replace(/&amp;(?=(?:#\d+|#x[0-9a-f]+|[a-z][a-z0-9]*);)/gi, '&');
}
