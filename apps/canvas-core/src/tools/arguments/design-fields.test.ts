import { expect, test } from 'vitest';
import type { LayerNode } from '../../document/types';
import type { LayerPatch } from '../../engine/plan-edits';
import { layerCssDeclarations } from '../../markup/css-declarations';
import { normalizeRawLayer } from './layers';
import { mapRawPatch } from './patches';

test.each<[string, object, object]>([
  [
    'CSS names, in camel case or with hyphens',
    { kind: 'frame', style: { backgroundColor: 'red', 'border-radius': 8, 'text-shadow': '0 1px red', left: '4px' } },
    { 'background-color': 'red', 'border-radius': '8px', 'text-shadow': '0 1px red', left: '4px' },
  ],
  [
    'fields that somebody put into another map',
    { kind: 'text', style: { color: 'blue', fontSize: 20, display: 'flex', filter: 'blur(2px)' } },
    { color: 'blue', 'font-size': '20px', display: 'flex', filter: 'blur(2px)' },
  ],
  [
    'shorthands, which count before the style',
    { kind: 'shape', x: '3px', width: 320, radius: '50%', fill: 'red', style: { width: '100%', opacity: 0.5 } },
    { left: '3px', width: '320px', 'border-radius': '50%', 'background-color': 'red', opacity: '0.5' },
  ],
  [
    'what somebody wrote beside the maps',
    { kind: 'text', color: 'blue', font_size: 20, padding: 4, style: { justify: 'center' } },
    { color: 'blue', 'font-size': '20px', padding: '4px', 'justify-content': 'center' },
  ],
  ['a border', { kind: 'shape', style: { border: '2px dashed #ccc' } }, { border: '2px dashed #ccc' }],
  [
    'a border on one side',
    { kind: 'text', style: { border: 'none', borderBottom: '1px solid red' } },
    { border: '0', 'border-bottom': '1px solid red' },
  ],
  [
    'a gradient',
    { kind: 'frame', style: { background: 'linear-gradient(red, blue)' } },
    { 'background-image': 'linear-gradient(red, blue)' },
  ],
  [
    'no fill, which browsers call transparent',
    { kind: 'shape', fill: 'none', stroke: '2px solid red' },
    { 'background-color': 'transparent', border: '2px solid red' },
  ],
  ['a path’s own colour, which is no background', { kind: 'path', fill: 'red', width: 9 }, { width: '9px' }],
])('a new layer is drawn with %s', (_, raw, expected) => {
  expect(Object.fromEntries(layerCssDeclarations(normalizeRawLayer(raw)))).toEqual(expected);
});

test.each<[string, object, object]>([
  ['a group', { kind: ' Group ', children: [] }, { kind: 'frame', name: 'group', children: [] }],
  ['an unknown shape', { kind: 'shape', shape: 'star' }, { shape: 'rect' }],
  ['a circle', { kind: 'shape', shape: 'circle' }, { shape: 'ellipse' }],
  ['an icon in the size of its box', { kind: 'icon', iconName: 'sun', width: '40px' }, { size: 40 }],
  [
    'half a line',
    { kind: 'shape', shape: 'line', line: { x2: '0.8' } },
    { line: { x1: 0, y1: 0.5, x2: 0.8, y2: 0.5 } },
  ],
  [
    'an icon',
    { kind: 'icon', icon_name: 'Search', color: 'red' },
    { iconName: 'Search', catalog: 'lucide', size: 16, color: 'red' },
  ],
  ['an icon by its name in HTML', { kind: 'icon', iconName: 'varnok:mic' }, { iconName: 'mic', catalog: 'varnok' }],
  [
    'a path',
    { kind: 'path', strokeWidth: 2, view_box: '0 0 9 9' },
    { strokeWidth: '2', viewBox: '0 0 9 9', primitives: [] },
  ],
  ['a single outline', { kind: 'path', d: 'M0 0h9' }, { primitives: [{ tag: 'path', d: 'M0 0h9', attrs: {} }] }],
  ['a text', { kind: 'text', content: 5, text: 'Hi' }, { content: 'Hi' }],
  ['a text of two lines', { kind: 'text', content: 'a\nb' }, { typography: { whiteSpace: 'pre-wrap' } }],
])('reads %s', (_, raw, expected) => {
  expect(normalizeRawLayer(raw)).toMatchObject(expected);
});

test.each<[string, unknown]>([
  ['layer must be an object.', { kind: 'frame', children: [null] }],
  ['icon layer requires iconName.', { kind: 'icon', iconName: ' ' }],
  ['Unsupported layer kind "Photo".', { kind: 'Photo' }],
  ['A stroke is {color, width}', { kind: 'shape', stroke: 'red' }],
  ['style takes an object', { kind: 'shape', style: 'opacity: 0.5' }],
  ['"shadow" is no CSS property with a plain value.', { kind: 'shape', style: { shadow: { blur: 2 } } }],
  ['"hover" is no CSS property with a plain value.', { kind: 'shape', style: { hover: { fill: 'red' } } }],
])('%s', (message, raw) => {
  expect(() => normalizeRawLayer(raw)).toThrow(message);
});

test.each<[string, LayerNode['kind'], object, Partial<LayerPatch>]>([
  [
    'keeps the other CSS of a layer',
    'frame',
    { set_style: { boxShadow: 'none', textShadow: null, padding: 8 } },
    { setStyle: { shadow: 'none', 'extraCss.text-shadow': null }, setLayout: { padding: 8 } },
  ],
  [
    'places by sides what has x',
    'shape',
    { set_style: { top: '10px', left: '50%' } },
    { setStyle: { y: 10, top: null, x: null, left: '50%' } },
  ],
  [
    'replaces gradient and colour',
    'frame',
    { set_style: { background: '#fff' } },
    { setStyle: { 'extraCss.background': null, fill: '#fff', gradient: null } },
  ],
  [
    'colours a border, which keeps its width',
    'frame',
    { set_style: { stroke: { color: 'red' } } },
    { setStyle: { stroke: { color: 'red', width: 3 } } },
  ],
  [
    'colours a border by its CSS name',
    'frame',
    { set_style: { borderColor: 'red' } },
    { setStyle: { 'extraCss.border-color': null, stroke: { color: 'red', width: 3 } } },
  ],
  [
    'colours icons',
    'icon',
    { set_style: { color: 'red' }, set_icon: { icon_name: 'lucide:sun' } },
    { setIcon: { color: 'red', iconName: 'sun', catalog: 'lucide' } },
  ],
  [
    'makes icons larger',
    'icon',
    { set_style: { width: '40px', opacity: 0.5 } },
    { resize: { width: 40 }, setStyle: { opacity: 0.5 } },
  ],
  [
    'colours paths',
    'path',
    { set_style: { fill: 'red', stroke: { color: 'blue', width: 3 } } },
    { replacePath: { fill: 'red', stroke: 'blue', strokeWidth: '3' } },
  ],
  [
    'sets lines apart by pixels',
    'text',
    { set_typography: { line_height: 24 } },
    { setTypography: { lineHeight: '24px' } },
  ],
  [
    'takes snake case',
    'text',
    { reorder: { parent_id: 'a' }, set_text: 5 },
    { reorder: { index: Number.MAX_SAFE_INTEGER, parentId: 'a' }, setText: '5' },
  ],
  ['keeps lines apart', 'text', { set_text: 'a\nb' }, { setText: 'a\nb', setTypography: { whiteSpace: 'pre-wrap' } }],
  [
    'reads CSS as layout',
    'frame',
    { set_layout: { align_items: 'center', flexDirection: 'column' } },
    { setLayout: { align: 'center', direction: 'column' } },
  ],
  [
    'keeps lines of larger letters apart',
    'text',
    { set_typography: { font_size: 32 } },
    { setTypography: { fontSize: 32, lineHeight: '40px' } },
  ],
])('a patch %s', (_, kind, raw, expected) => {
  const typography = { fontSize: 16, lineHeight: '20px' };
  const layer = { kind, typography, style: { stroke: { color: 'blue', width: 3 } } };
  expect(mapRawPatch({ layer_id: 'a', ...raw }, () => layer)).toEqual({ layerId: 'a', ...expected });
});

test.each<[string, unknown]>([
  ['Each patch must include a non-empty layer_id.', null],
  [
    'Unknown set_layout fields: x, top. Use set_style for position, x, y and dimensions.',
    { layer_id: 'a', set_layout: { gap: 8, x: 4, top: 0 } },
  ],
  [
    'Unknown reorder fields: parent. Use index, frameId, parentId.',
    { layer_id: 'a', reorder: { index: 0, parent: 'b' } },
  ],
])('%s', (message, raw) => {
  expect(() => mapRawPatch(raw, () => ({ kind: 'frame' }))).toThrow(message);
});
