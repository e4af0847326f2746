import type { PathLayerNode, PathPatch } from '@varnok/canvas-core/interface';
import { Icon, type IconName } from '@varnok/shell/kit/icon';
import { useNewest } from '@varnok/shell/lib/newest';
import { besideElement, focusableElements } from '@varnok/shell/viewers/focus-cycle';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { PathEditor, type PathTool, type ViewBox } from './path-editor';
import { PathStage } from './path-stage';
import './vector-path-dialog.css';

interface VectorPathProps {
  readonly layer: PathLayerNode;
  readonly color: string | undefined;
  /** The canvas is in front; behind others the keys are not for it. */
  readonly active: boolean;
  readonly onClose: () => void;
  /** Gets the new shapes, if any has changed. */
  readonly onCommit: (path: PathPatch, isBeyondBox: boolean) => void;
}

/** Whether a part of the drawing, or of its line, lies out of the box. */
function isBeyond(drawing: SVGSVGElement, { x, y, width, height }: ViewBox): boolean {
  const shape = drawing.getBBox();
  const lines = Array.from(drawing.children, (part) => {
    const { stroke, strokeWidth } = getComputedStyle(part);
    return stroke === 'none' ? 0 : Number.parseFloat(strokeWidth) / 2;
  });
  const line = Math.max(0, ...lines);
  return (
    shape.x - line < x ||
    shape.y - line < y ||
    shape.x + shape.width + line > x + width ||
    shape.y + shape.height + line > y + height
  );
}

/** Each layer is edited from its own beginning. */
export function VectorPathEditor(props: VectorPathProps) {
  return <VectorPathDialog key={props.layer.id} {...props} />;
}

function VectorPathDialog({ layer, color, active, onClose, onCommit }: VectorPathProps) {
  const [editor] = useState(() => new PathEditor(layer));
  const dialog = useRef<HTMLDivElement>(null);
  const { tool, current, past, future } = useStore(editor.store);
  const isEditable = current >= 0;
  const close = useNewest(onClose);
  useEffect(() => {
    dialog.current?.querySelector<HTMLElement>('.cv-path-stage')?.focus();
  }, []);
  useEffect(() => {
    if (!active) return undefined;
    const leave = (event: globalThis.KeyboardEvent) => {
      if (event.key !== 'Escape' || event.isComposing) return;
      event.preventDefault();
      event.stopPropagation();
      close()();
    };
    // Before the keys of the workspace hear it.
    window.addEventListener('keydown', leave, true);
    return () => window.removeEventListener('keydown', leave, true);
  }, [active, close]);

  const done = () => {
    const primitives = editor.result;
    const drawing = dialog.current?.querySelector<SVGSVGElement>('.cv-path-drawing svg');
    if (primitives) onCommit({ primitives }, drawing ? isBeyond(drawing, editor.box) : false);
    else onClose();
  };
  const pressKey = (event: KeyboardEvent) => {
    const key = event.key.toLowerCase();
    const isCommand = event.ctrlKey || event.metaKey;
    if (key === 'tab' && dialog.current) {
      const next = besideElement(focusableElements(dialog.current), event.target as Element, event.shiftKey);
      next?.focus();
    } else if (isCommand && key === 'z' && !event.shiftKey) editor.undo();
    else if (isCommand && (key === 'z' || key === 'y')) editor.redo();
    else return;
    event.preventDefault();
  };
  const toolButton = (name: string, icon: IconName, kind: PathTool, tooltip?: string) => (
    <button
      type="button"
      className="icon-button"
      aria-label={name}
      aria-pressed={tool === kind}
      data-tooltip={tooltip ?? name}
      disabled={kind === 'bend' && !isEditable}
      onClick={() => editor.selectTool(kind)}
    >
      <Icon name={icon} size={14} />
    </button>
  );
  const stepButton = (name: string, icon: IconName, isPossible: boolean, run: () => void) => (
    <button
      type="button"
      className="icon-button"
      aria-label={name}
      data-tooltip={name}
      disabled={!isPossible}
      onClick={run}
    >
      <Icon name={icon} size={14} />
    </button>
  );
  return (
    <div
      ref={dialog}
      className="cv-path-backdrop"
      role="dialog"
      aria-modal="true"
      aria-label={`Edit vector path: ${layer.name}`}
      onKeyDown={pressKey}
    >
      <div className="dialog cv-path-modal">
        <header>
          <b className="cut">{layer.name}</b>
          <small>Vector path</small>
          <div className="cv-path-tools">
            {toolButton('Select points', 'mouse-pointer-2', 'cursor')}
            {toolButton(
              'Bend segments',
              'pen-tool',
              'bend',
              isEditable ? 'Drag a segment to bend it' : 'Double-click a path to edit its segments',
            )}
            {stepButton('Undo curve edit', 'undo-2', past.length > 0, () => editor.undo())}
            {stepButton('Redo curve edit', 'redo-2', future.length > 0, () => editor.redo())}
          </div>
          <button type="button" className="button low cv-path-cancel" onClick={onClose}>
            Cancel
          </button>
          <button type="button" className="button low primary" onClick={done}>
            Done
          </button>
        </header>
        <PathStage editor={editor} layer={layer} color={color} />
      </div>
    </div>
  );
}
