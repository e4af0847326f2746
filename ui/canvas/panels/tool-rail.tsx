import { Icon, type IconName } from '@varnok/shell/kit/icon';
import { useEffect, useRef } from 'react';
import { type CanvasTool, useCanvas, useCanvasState } from '../state/canvas-state';
import './tool-rail.css';

type ShapeTool = 'rect' | 'ellipse' | 'line';

const SHAPES: Readonly<Record<ShapeTool, { name: string; key: string; icon: IconName }>> = {
  rect: { name: 'Rectangle', key: 'R', icon: 'square' },
  ellipse: { name: 'Ellipse', key: 'O', icon: 'circle' },
  line: { name: 'Line', key: 'L', icon: 'slash' },
};
const SHAPE_TOOLS = Object.keys(SHAPES) as ShapeTool[];
const isShapeTool = (tool: CanvasTool): tool is ShapeTool => tool in SHAPES;

/** The canvas's tools, with history below them. */
export function ToolRail() {
  const canvas = useCanvas();
  const canUndo = useCanvasState((state) => state.canUndo);
  const canRedo = useCanvasState((state) => state.canRedo);
  return (
    <nav className="cv-icon-rail" aria-label="Canvas tools">
      <ToolButton tool="select" name="Select" shortcut="V" icon="mouse-pointer-2" />
      <ToolButton tool="hand" name="Hand" shortcut="H" icon="hand" />
      <ToolButton tool="frame" name="Frame" shortcut="F" icon="square-dashed" lockable />
      <ShapesButton />
      <ToolButton tool="text" name="Text" shortcut="T" icon="text-cursor-input" lockable />
      <span className="cv-rail-sep" />
      <button
        type="button"
        className="icon-button cv-tool-btn"
        aria-label="Undo"
        data-tooltip="Undo (Ctrl+Z)"
        disabled={!canUndo}
        onClick={() => void canvas.undoEdit()}
      >
        <Icon name="undo-2" />
      </button>
      <button
        type="button"
        className="icon-button cv-tool-btn"
        aria-label="Redo"
        data-tooltip="Redo (Ctrl+Shift+Z)"
        disabled={!canRedo}
        onClick={() => void canvas.redoEdit()}
      >
        <Icon name="redo-2" />
      </button>
      <button
        type="button"
        className="icon-button cv-tool-btn cv-pref-open"
        aria-label="Design preferences"
        data-tooltip="Design preferences"
        onClick={() => canvas.store.setState({ preferencesOpen: true })}
      >
        <Icon name="sliders-horizontal" />
      </button>
    </nav>
  );
}

interface ToolButtonProps {
  tool: CanvasTool;
  name: string;
  shortcut: string;
  icon: IconName;
  lockable?: boolean;
}

function ToolButton({ tool, name, shortcut, icon, lockable = false }: ToolButtonProps) {
  const canvas = useCanvas();
  const isActive = useCanvasState((state) => state.tool === tool);
  const isLocked = useCanvasState((state) => state.lockedTool === tool);
  return (
    <button
      type="button"
      className="icon-button cv-tool-btn"
      aria-label={name}
      aria-pressed={isActive}
      data-tooltip={`${name} (${shortcut})${isLocked ? ' · Locked' : ''}`}
      data-locked={isLocked || undefined}
      onClick={() => canvas.selectTool(tool)}
      onDoubleClick={lockable ? () => canvas.selectTool(tool, { lock: true }) : undefined}
    >
      <Icon name={icon} />
    </button>
  );
}

function ShapesButton() {
  const canvas = useCanvas();
  const { store } = canvas;
  const tool = useCanvasState((state) => state.tool);
  const lockedTool = useCanvasState((state) => state.lockedTool);
  const isOpen = useCanvasState((state) => state.shapesOpen);
  const anchor = useRef<HTMLDivElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  const active = isShapeTool(tool) ? tool : undefined;
  const isLocked = active !== undefined && lockedTool === active;

  useEffect(() => {
    if (!isOpen) return undefined;
    const close = (event: Event) => {
      if (event.target instanceof Node && !anchor.current?.contains(event.target))
        store.setState({ shapesOpen: false });
    };
    window.addEventListener('pointerdown', close, true);
    return () => window.removeEventListener('pointerdown', close, true);
  }, [isOpen, store]);

  /** Along the row by the arrow keys, back to the button by Escape. */
  const pressKey = (event: React.KeyboardEvent) => {
    const items = [...(anchor.current?.querySelectorAll<HTMLElement>('[role="menuitemradio"]') ?? [])];
    const at = items.findIndex((item) => item === document.activeElement);
    const step = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }[event.key];
    if (step !== undefined && isOpen) items[(at + step + items.length) % items.length]?.focus();
    else if (event.key === 'Escape' && isOpen) {
      store.setState({ shapesOpen: false });
      button.current?.focus();
    } else return;
    event.preventDefault();
    event.stopPropagation();
  };

  return (
    <div ref={anchor} className="cv-shapes-anchor" onKeyDown={pressKey} role="presentation">
      <button
        ref={button}
        type="button"
        className="icon-button cv-tool-btn"
        aria-label="Shapes"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        aria-pressed={active !== undefined}
        data-tooltip={isLocked ? `${SHAPES[active].name} · Locked` : 'Shapes'}
        data-locked={isLocked || undefined}
        onClick={() => store.setState({ shapesOpen: !isOpen })}
        onDoubleClick={() => active && canvas.selectTool(active, { lock: true })}
      >
        <Icon name={active ? SHAPES[active].icon : 'draw-shapes'} />
      </button>
      <div className="menu cv-shapes-dropdown" role="menu" aria-label="Shape tools" data-open={isOpen || undefined}>
        <div className="cv-shapes-tray-inner">
          {SHAPE_TOOLS.map((shape) => {
            const { name, key, icon } = SHAPES[shape];
            const isLockedShape = lockedTool === shape;
            return (
              <button
                key={shape}
                type="button"
                className="icon-button cv-shape-opt"
                role="menuitemradio"
                aria-label={name}
                aria-checked={tool === shape}
                data-tooltip={`${name} (${key})${isLockedShape ? ' · Locked' : ''}`}
                data-locked={isLockedShape || undefined}
                tabIndex={isOpen ? 0 : -1}
                onClick={() => canvas.selectTool(shape, { keepShapesOpen: true })}
                onDoubleClick={() => canvas.selectTool(shape, { lock: true })}
              >
                <Icon name={icon} />
              </button>
            );
          })}
        </div>
      </div>
    </div>
  );
}
