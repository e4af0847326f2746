import { isRecord } from '../document/fields';
import type { CanvasDocument, CanvasFrame, FieldMap, LayerNode } from '../document/types';
import { GENERIC_FAMILIES, SYSTEM_FAMILIES } from './font-tables';

const ALLOWED_LICENSES = ['ofl', 'apache', 'apache2', 'ufl'];
const ALLOWED_WORDING = ['sil ofl', 'open font license', 'apache 2', 'apache-2', 'ubuntu font license'];

/** Whether a font's licence lets it be stored and embedded. */
export function isAllowedFontLicense(license: unknown): boolean {
  const text = typeof license === 'string' ? license.trim().toLowerCase() : '';
  return ALLOWED_LICENSES.includes(text) || ALLOWED_WORDING.some((wording) => text.includes(wording));
}

/** The families of a CSS font-family value that can be loaded. */
export function parseFontFamilyList(text: string | undefined): string[] {
  const names = familyNames(text).filter((name) => !/[()]/.test(name));
  return [...new Set(names.filter((name) => !GENERIC_FAMILIES.has(name.toLowerCase())))];
}

/** Whether a family is there without being loaded, or stands in a list for systems that have it. */
export function isOfSystem(family: string): boolean {
  const name = family.toLowerCase();
  return GENERIC_FAMILIES.has(name) || SYSTEM_FAMILIES.has(name);
}

export function familyNames(text: string | undefined): string[] {
  const names = (text ?? '').split(',').map((piece) => piece.trim().replace(/^["']/, '').replace(/["']$/, '').trim());
  return names.filter((name) => name !== '');
}

/** The families that a document names, in order of first appearance. */
export function extractDocumentFontFamilies(doc: CanvasDocument): string[] {
  const families = new Set<string>();
  const add = (value: unknown) => {
    if (typeof value === 'string') for (const name of parseFontFamilyList(value)) families.add(name);
  };
  const addExtra = ({ style }: { readonly style?: FieldMap }) => {
    if (isRecord(style?.extraCss)) add(style.extraCss['font-family']);
  };
  const visit = (layer: LayerNode) => {
    addExtra(layer);
    if (layer.kind === 'text' || layer.kind === 'frame') add(layer.typography?.fontFamily);
    if (layer.kind === 'frame') layer.children.forEach(visit);
  };
  const visitFrame = (frame: CanvasFrame) => {
    add(frame.typography?.fontFamily);
    addExtra(frame);
    frame.children.forEach(visit);
  };
  Object.values(doc.tokens.fonts).forEach(add);
  for (const page of doc.pages) {
    page.frames.forEach(visitFrame);
    page.layers?.forEach(visit);
  }
  return [...families];
}
