import { Icon, type IconName } from '@varnok/shell/kit/icon';

/** What a press on the picture does; "view" moves it. */
export type MarkTool = 'view' | 'rectangle' | 'lasso' | 'draw';

export const MARK_TOOLS: readonly { tool: MarkTool; label: string; icon: IconName; key: string }[] = [
  { tool: 'rectangle', label: 'Rectangle', icon: 'square-dashed', key: '1' },
  { tool: 'lasso', label: 'Lasso', icon: 'lasso', key: '2' },
  { tool: 'draw', label: 'Draw', icon: 'brush', key: '3' },
];

interface MarkModeBarProps {
  tool: MarkTool;
  items: readonly unknown[];
  visible: boolean;
  /** Only where the picture can be marked. */
  onTool?: (tool: MarkTool) => void;
  onToggle: () => void;
}

/** How to mark the picture below, and whether its marks show. */
export function MarkModeBar({ tool, items, visible, onTool, onToggle }: MarkModeBarProps) {
  return (
    <div className="lightbox-modes" role="group" aria-label="Image annotations" data-tooltip-placement="bottom">
      {onTool && (
        <span className="segments low">
          {MARK_TOOLS.map((mode) => (
            <button
              key={mode.tool}
              type="button"
              aria-pressed={tool === mode.tool}
              data-tooltip={mode.label}
              data-tooltip-shortcut={mode.key}
              onClick={() => onTool(mode.tool)}
            >
              <Icon name={mode.icon} size={14} />
              {mode.label}
            </button>
          ))}
        </span>
      )}
      {items.length > 0 && (
        <button type="button" className="button low quiet" onClick={onToggle}>
          <Icon name={visible ? 'eye-off' : 'eye'} size={14} />
          {visible ? 'Hide marks' : 'Show marks'}
        </button>
      )}
    </div>
  );
}
