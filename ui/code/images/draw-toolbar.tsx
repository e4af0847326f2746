/*
 * Draws the rail of drawing tools and the settings panel that opens beside it. The settings live
 * with the caller: buttons and panels send partial changes through `change`, and the new values
 * come back as props. Only the name of the open panel is kept here. Its button carries
 * `aria-expanded`, and both the focus and the placement code find the button by that attribute.
 */
import type { IconName } from '@varnok/shell/kit/icon';
import { IconButton } from '@varnok/shell/kit/icon-button';
import { useLeaving } from '@varnok/shell/lib/use-leaving';
import { type ReactElement, useLayoutEffect, useRef, useState } from 'react';
import { ColorPanel, FillPanel, ShapesPanel, StrokePanel } from './draw-panels';
import { DRAW_TOOLS, type DrawSettings, isShapeTool, SHAPE_TOOLS } from './draw-settings';
import type { MarkItem } from './marks-record';
import './draw-toolbar.css';

interface MarkToolbarProps {
  settings: DrawSettings;
  /**
   * Takes just the fields that change, so a tool button can send `tool` alone.
   */
  change: (settings: Partial<DrawSettings>) => void;
  /** All marks of the picture. */
  marks: readonly MarkItem[];
  undo: () => void;
  redo: () => void;
  canUndo: boolean;
  canRedo: boolean;
  /** Removes the drawing, not the zones. */
  clear: () => void;
}

type PanelName = 'color' | 'stroke' | 'shapes' | 'fill';

/**
 * A full record over `PanelName`, so a new panel without a label does not compile.
 */
const PANEL_LABELS: Readonly<Record<PanelName, string>> = {
  color: 'color',
  stroke: 'Stroke settings',
  shapes: 'shapes',
  fill: 'Fill settings',
};

/** The tools beside a picture that is being drawn on. One panel is open at a time. */
export function MarkToolbar(props: MarkToolbarProps) {
  const { settings, change, marks, undo, redo, canUndo, canRedo, clear } = props;
  const { tool, color } = settings;
  const [open, setOpen] = useState<PanelName>();
  const rail = useRef<HTMLDivElement>(null);
  const panel = useRef<HTMLDivElement>(null);
  // Finds the open panel's button by its expanded state, which saves a ref for each button. It
  // relies on `IconButton` handing `aria-expanded` on to its button element.
  const caller = () => rail.current?.querySelector<HTMLButtonElement>('[aria-expanded="true"]');

  const close = () => {
    // The button is looked up while it is still marked as expanded. Focus then returns to it
    // instead of being lost with the panel.
    const button = caller();
    setOpen(undefined);
    button?.focus();
  };
  // Unlike `close`, this does not take focus back to the button, because the user has already gone
  // elsewhere.
  useLeaving(open && '.draw-toolbar', () => {
    // A field takes what is typed when it is left, so it must not vanish before.
    const { activeElement } = document;
    if (activeElement instanceof HTMLElement && panel.current?.contains(activeElement)) activeElement.blur();
    setOpen(undefined);
  });
  usePlaceBeside(rail, panel, open);

  const toolButton = ({ tool: own, label, icon, key }: (typeof DRAW_TOOLS)[number]) => (
    <IconButton
      key={own}
      label={label}
      icon={icon}
      shortcut={key}
      pressed={tool === own}
      aria-expanded={own === 'fill' ? open === 'fill' : undefined}
      onClick={() => {
        change({ tool: own });
        // Fill selects the tool and toggles its panel: with the stroke panel open, a first press
        // shows the fill panel and a second hides it, while the tool stays 'fill'. The other tools
        // close whatever is open.
        setOpen(own === 'fill' && open !== 'fill' ? 'fill' : undefined);
      }}
    />
  );
  const panelButton = (name: PanelName, label: string, icon: IconName | ReactElement, pressed?: boolean) => (
    <IconButton
      label={label}
      icon={icon}
      pressed={pressed}
      aria-expanded={open === name}
      onClick={() => setOpen(open === name ? undefined : name)}
    />
  );
  // Stays undefined for a tool that is not a shape; the button then shows the general shapes icon.
  const shape = SHAPE_TOOLS.find((each) => each.tool === tool);

  return (
    <div
      className="draw-toolbar"
      onKeyDown={(event) => {
        // Without an open panel Escape passes on to outer handlers. With one it is used up here,
        // so a single press does not also act further out.
        if (event.key !== 'Escape' || !open) return;
        event.preventDefault();
        event.stopPropagation();
        close();
      }}
    >
      <div
        ref={rail}
        className="draw-rail"
        role="toolbar"
        aria-label="Image annotation tools"
        aria-orientation="vertical"
      >
        {DRAW_TOOLS.slice(0, 3).map(toolButton)}
        {panelButton('shapes', 'Shapes', shape?.icon ?? 'shapes', isShapeTool(tool))}
        {DRAW_TOOLS.slice(3).map(toolButton)}
        <hr />
        {panelButton('color', 'Color', <i className="draw-color" style={{ background: color }} />)}
        {panelButton('stroke', 'Stroke size', 'stroke-width')}
        <hr />
        <IconButton
          label="Undo drawing"
          icon="undo-2"
          tooltip="Undo"
          shortcut="Mod+Z"
          disabled={!canUndo}
          onClick={undo}
        />
        <IconButton
          label="Redo drawing"
          icon="redo-2"
          tooltip="Redo"
          shortcut="Mod+Shift+Z"
          disabled={!canRedo}
          onClick={redo}
        />
      </div>
      {open && (
        <div ref={panel} className="popover draw-panel" role="dialog" aria-label={PANEL_LABELS[open]}>
          {open === 'color' && <ColorPanel settings={settings} change={change} />}
          {open === 'shapes' && <ShapesPanel settings={settings} change={change} close={close} />}
          {open === 'fill' && <FillPanel settings={settings} change={change} marks={marks} />}
          {open === 'stroke' && (
            <StrokePanel
              settings={settings}
              change={change}
              marks={marks}
              clear={() => {
                clear();
                close();
              }}
            />
          )}
        </div>
      )}
    </div>
  );
}

/** Least distance of a panel from the viewer's edges, in pixels. */
const ROOM = { above: 60, below: 16 };

/** Keeps an open panel level with its button, through resizing and scrolling. */
function usePlaceBeside(
  rail: React.RefObject<HTMLElement | null>,
  panel: React.RefObject<HTMLElement | null>,
  open: PanelName | undefined,
) {
  // A layout effect runs before the browser paints, so the panel does not flash at another height.
  // Switching panels keeps the same element but changes the button, hence `open` among the
  // dependencies.
  useLayoutEffect(() => {
    const [bar, box] = [rail.current, panel.current];
    if (!open || !bar || !box) return;
    const place = () => {
      const button = bar.querySelector('[aria-expanded="true"]')?.getBoundingClientRect();
      if (!button) return;
      // In a window 800 high, a panel of 300 may start at 484 at the lowest, so a button at 520
      // gives 484 and one at 20 gives 60. If the window is too low for both margins, the upper one
      // wins.
      const lowest = innerHeight - ROOM.below - box.offsetHeight;
      box.style.top = `${Math.max(ROOM.above, Math.min(button.top, lowest))}px`;
    };
    place();
    // The panel is watched because its content can change height, the root element because the
    // window can.
    const sizes = new ResizeObserver(place);
    sizes.observe(box);
    sizes.observe(document.documentElement);
    // Scroll events of an element do not bubble, so the rail itself has to be listened to.
    bar.addEventListener('scroll', place);
    return () => {
      sizes.disconnect();
      bar.removeEventListener('scroll', place);
    };
  }, [rail, panel, open]);
}
