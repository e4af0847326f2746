import { frameFields, scopeSchemas } from '../../design/contract-checks';
import type { PatchField } from './patches';
import {
  anyObject,
  canvasName,
  choice,
  flag,
  listOf,
  number,
  objectSchema,
  requestId,
  revision,
  type Schema,
  shortText,
  size,
  sizingSchema,
  someOf,
  type ToolText,
  text,
  variantDesign,
} from './shared-schemas';

const LAYER_HELP = [
  'kind: shape | text | frame | icon | path | image.',
  'All: name, x, y, width, height, fill, radius, stroke {width, color}, style (any CSS).',
  'shape: shape rect | ellipse | line, line {x1, y1, x2, y2} as fractions of the box.',
  'text: content, typography {fontFamily, fontSize, fontWeight, lineHeight, color, textAlign}.',
  'frame, a container: layout {display, direction, gap, padding, align, justify}, children.',
  'icon: iconName, size, color, strokeWidth.',
  'path: viewBox, primitives [{tag, d, attrs}], fill, stroke, strokeWidth.',
  'image: only a placeholder. A small picture shows as the backgroundImage of a shape, url(data:image/jpeg;base64,…).',
].join(' ');

const patch = objectSchema(
  {
    layer_id: text(),
    rename: text(),
    visible: flag(),
    locked: flag(),
    set_style: anyObject(
      'CSS of the layer itself; null removes a property. To place it freely: position absolute, x, y.',
    ),
    set_layout: anyObject('Of containers: display, direction, gap, padding, align, justify.'),
    set_effects: anyObject('filter, backdropFilter, clipPath, maskImage, mixBlendMode.'),
    set_text: text(),
    set_typography: anyObject('fontFamily, fontSize, fontWeight, lineHeight, letterSpacing, color, textAlign.'),
    set_icon: anyObject('{iconName, size, color, strokeWidth}'),
    replace_path: anyObject('{viewBox, primitives, fill, stroke, strokeWidth}'),
    move: anyObject(
      '{x, y} of page items and absolute children. Others: reorder, or position absolute in set_style here.',
    ),
    resize: anyObject('{width, height}'),
    reorder: anyObject('{index, frameId, parentId}; without ids inside its container.'),
  } satisfies Record<PatchField, Schema>,
  ['layer_id'],
);

/** The tools that draw or change. */
export const drawingTools = {
  canvas_create_frame: {
    description: 'Creates a frame (a screen or artboard), on a new canvas unless canvas_id names one.',
    inputSchema: objectSchema(
      {
        canvas_id: text('Omit or "new" for a new canvas.'),
        canvas_name: canvasName,
        page_id: text(),
        base_revision: revision,
        request_id: requestId,
        name: shortText(1, 120),
        x: number(),
        y: number(),
        width: size,
        height: size,
        background: text(),
        direction: frameFields.direction,
        tokens: anyObject(
          '{colors, fonts, spacing, radii, shadows}, each {name: CSS value}. Use them as var(--cv-color-name), --cv-font-, --cv-space-, --cv-radius-, --cv-shadow-.',
        ),
      },
      ['name', 'width', 'height'],
    ),
  },
  canvas_create_layer: {
    description: 'Creates one layer, or a composition with children, on the page or inside frame_id and parent_id.',
    inputSchema: objectSchema(
      {
        canvas_id: text('Omit for the active canvas. "new" for a new one.'),
        canvas_name: canvasName,
        page_id: text(),
        frame_id: text('Omit for the page itself, without a frame.'),
        parent_id: text('A container on the page or in that frame.'),
        base_revision: revision,
        frame_revision_scope: scopeSchemas.target,
        request_id: requestId,
        index: revision,
        sizing: sizingSchema,
        layer: anyObject(LAYER_HELP),
      },
      ['layer'],
    ),
  },
  canvas_write_sections: {
    description:
      'Draws HTML and CSS as editable layers: into frame_id, or without it on the page, with no frame around. Writing a section id again replaces that section alone: read it with canvas_get_tree first. Keys in this order, so that the user sees it drawn: canvas_id, frame_id, base_revision, request_id, frame, sections.',
    inputSchema: objectSchema(
      {
        canvas_id: text(),
        canvas_name: canvasName,
        page_id: text(),
        frame_id: text(),
        base_revision: revision,
        frame_revision_scope: scopeSchemas.write,
        request_id: requestId,
        x: number('Place on the page, without frame_id.'),
        y: number(),
        width: { ...size, description: 'Viewport, without frame_id.' },
        height: size,
        tokens: anyObject('As in canvas_create_frame.'),
        frame: { ...objectSchema(frameFields), description: 'Changes frame_id; canvas_create_frame makes one.' },
        replace_all: flag('Removes all else in the frame or on the page.'),
        sections: listOf(
          objectSchema(
            {
              id: shortText(1, 80),
              name: { type: 'string', maxLength: 120, description: 'Of the section and its single root.' },
              sizing: sizingSchema,
              html: {
                type: 'string',
                minLength: 1,
                description:
                  'Put data-layer-name on groups and SVG drawings, whose gradients turn flat. Give controls padding and gap for longer labels, and font: inherit.',
              },
              css: text(),
            },
            ['id', 'html'],
          ),
          '[] changes only tokens or the frame.',
        ),
      },
      ['sections'],
    ),
  },
  canvas_sketches: {
    description:
      'Renders rough ideas as thumbnails, in order, to compare them; nothing is saved. Short HTML/CSS or inline SVG, all in one size. Alternatives to keep: canvas_variants.',
    inputSchema: objectSchema(
      {
        canvas_id: text('Borrows the tokens of this canvas.'),
        width: size,
        height: size,
        items: someOf(variantDesign),
      },
      ['width', 'height', 'items'],
    ),
  },
  canvas_variants: {
    description:
      'Draws independent, editable alternatives: on the page, as frames, or inside one existing board. New: request_id, base_revision, width, height, shared_text, items. Retry one that failed or was stopped: batch_id, target_id and, to correct it, replacement. Never repeat saved ones.',
    inputSchema: objectSchema(
      {
        canvas_id: text(),
        page_id: text(),
        request_id: text(),
        base_revision: revision,
        destination: choice(['page', 'frames', 'board']),
        frame_id: text('The board; x and y count inside it.'),
        width: size,
        height: size,
        x: number(),
        y: number(),
        columns: { type: 'integer', minimum: 1 },
        concurrency: { type: 'integer', minimum: 1, description: 'One after the other when omitted; 1 for a board.' },
        shared_text: listOf(text(), 'Facts that all alternatives must show; no style.'),
        items: someOf(variantDesign),
        batch_id: text(),
        target_id: text(),
        replacement: variantDesign,
      },
      ['canvas_id'],
    ),
  },
  canvas_edit_layers: {
    description: 'Changes layers or frames by their ids and leaves all else as it is.',
    inputSchema: objectSchema(
      {
        canvas_id: text(),
        target_id: text('A variant to edit on its own, with target_revision instead of base_revision.'),
        target_revision: text('From canvas_context or canvas_variants.'),
        base_revision: { ...revision, description: "Of the document; with frame_revision_scope the frame's." },
        frame_revision_scope: scopeSchemas.target,
        request_id: requestId,
        patches: someOf(patch),
      },
      ['canvas_id', 'patches'],
    ),
  },
  canvas_duplicate_frame: {
    description: 'Copies a frame; all its layers get new ids.',
    inputSchema: objectSchema(
      {
        canvas_id: text(),
        frame_id: text(),
        base_revision: revision,
        request_id: requestId,
        name: text(),
        offset_x: number(),
        offset_y: number(),
      },
      ['canvas_id', 'frame_id'],
    ),
  },
  canvas_delete_layers: {
    description: 'Deletes frames or layers by their ids.',
    inputSchema: objectSchema(
      {
        canvas_id: text(),
        base_revision: revision,
        frame_revision_scope: scopeSchemas.target,
        request_id: requestId,
        ids: someOf(text()),
      },
      ['canvas_id', 'ids'],
    ),
  },
} satisfies Record<string, ToolText>;
