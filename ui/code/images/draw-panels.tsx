import { clampNumber } from '@varnok/desktop/shared/values';
import { Icon } from '@varnok/shell/kit/icon';
import { type ReactNode, useRef, useState } from 'react';
import {
  clampStrokeWidth,
  type DrawSettings,
  type FillReference,
  fillReferenceOf,
  MARK_PALETTE,
  MAX_STROKE_WIDTH,
  SHAPE_TOOLS,
  withColor,
} from './draw-settings';
import { isZoneMark, type MarkItem, zoneLetter } from './marks-record';
import { SliderField } from './slider-field';

interface PanelProps {
  settings: DrawSettings;
  change: (settings: Partial<DrawSettings>) => void;
}

export function ColorPanel({ settings, change }: PanelProps) {
  const { color, recent } = settings;
  const [typed, setTyped] = useState<string>();
  /** The last one from the system's picker, which tells of every colour that the pointer passes. */
  const passed = useRef<string>(undefined);
  const choose = (next: string, instead?: string) => {
    change(withColor(settings, next, instead));
    setTyped(undefined);
  };
  const takeTyped = () => {
    if (typed !== undefined && /^#[\da-f]{6}$/i.test(typed)) choose(typed.toLowerCase());
    else setTyped(undefined);
  };
  const own = recent.filter((each) => !MARK_PALETTE.some((known) => known === each));
  const swatch = (value: string) => (
    <button
      key={value}
      type="button"
      className="draw-swatch"
      aria-label={value.toUpperCase()}
      aria-pressed={value === color}
      style={{ background: value }}
      onClick={() => choose(value)}
    />
  );
  return (
    <>
      <h2>Color</h2>
      <div className="draw-swatches">{MARK_PALETTE.map(swatch)}</div>
      {own.length > 0 && (
        <div className="draw-line">
          <span>Recent</span>
          <div className="draw-swatches">{own.map(swatch)}</div>
        </div>
      )}
      <label className="draw-line">
        HEX
        <span>
          <input
            className="field low number"
            aria-label="HEX color"
            maxLength={7}
            spellCheck={false}
            value={typed ?? color.toUpperCase()}
            onChange={(event) => setTyped(event.target.value)}
            onFocus={(event) => event.target.select()}
            onBlur={takeTyped}
            onKeyDown={(event) => event.key === 'Enter' && takeTyped()}
          />
          <input
            type="color"
            className="draw-swatch"
            aria-label="Drawing color"
            data-tooltip="Choose a custom color"
            value={color}
            onClick={() => {
              passed.current = undefined;
            }}
            onChange={({ target }) => {
              choose(target.value, passed.current);
              passed.current = target.value;
            }}
          />
        </span>
      </label>
    </>
  );
}

export function ShapesPanel({ settings, change, close }: PanelProps & { close: () => void }) {
  const { tool, solid = false } = settings;
  return (
    <>
      {SHAPE_TOOLS.map(({ tool: own, label, icon }) => (
        <button
          key={own}
          type="button"
          className="row"
          aria-pressed={tool === own}
          onClick={() => {
            change({ tool: own });
            // Boxes and ellipses may still want to be filled.
            if (own === 'arrow' || own === 'line') close();
          }}
        >
          <Icon name={icon} />
          {label}
        </button>
      ))}
      <hr />
      <label className="draw-line">
        Solid fill
        <input type="checkbox" checked={solid} onChange={(event) => change({ solid: event.target.checked })} />
      </label>
    </>
  );
}

export function FillPanel({ settings, change, marks }: PanelProps & { marks: readonly MarkItem[] }) {
  const { tolerance } = settings;
  const source = fillReferenceOf(settings.source, marks);
  return (
    <>
      <h2>Fill</h2>
      <label className="draw-line">
        Reference
        <span className="select">
          <select
            aria-label="Fill reference"
            value={source}
            onChange={(event) => change({ source: event.target.value as FillReference })}
            // While the choices are open, one of them has the keyboard: no key there is meant for the viewer.
            onKeyDown={(event) => event.target !== event.currentTarget && event.stopPropagation()}
          >
            <option value="drawing">Drawing layer</option>
            <option value="image">Image and drawing</option>
            {marks.filter(isZoneMark).map(({ zone = 0 }) => (
              <option key={zone} value={`zone:${zone}`}>
                Zone {zoneLetter(zone)}
              </option>
            ))}
          </select>
          <Icon name="chevron-down" />
        </span>
      </label>
      {!source.startsWith('zone:') && (
        <label className="draw-line">
          Tolerance
          <NumberField
            label="Fill tolerance"
            min={0}
            max={128}
            value={tolerance}
            change={(value) => change({ tolerance: clampNumber(value || 0, 0, 128) })}
          />
        </label>
      )}
    </>
  );
}

interface StrokePanelProps extends PanelProps {
  marks: readonly MarkItem[];
  clear: () => void;
}

export function StrokePanel({ settings, change, marks, clear }: StrokePanelProps) {
  const { color, width, opacity, smoothing, pressure } = settings;
  const setWidth = (value: number) => change({ width: clampStrokeWidth(value || 1) });
  const setOpacity = (value: number) => change({ opacity: clampNumber(value || 1, 1, 100) / 100 });
  const percent = Math.round(opacity * 100);
  const smooth = Math.round(smoothing * 100);
  return (
    <>
      <h2>Stroke</h2>
      <div className="draw-preview">
        <i style={{ height: Math.min(34, width), background: color, opacity }} />
      </div>
      <Setting label="Size">
        <NumberField
          label="Stroke size in image pixels"
          min={1}
          max={MAX_STROKE_WIDTH}
          value={width}
          unit="px"
          change={setWidth}
        />
      </Setting>
      <SliderField
        label="Stroke size slider"
        min={1}
        max={MAX_STROKE_WIDTH}
        value={width}
        unit=" px"
        change={setWidth}
      />
      <Setting label="Opacity">
        <NumberField label="Opacity" min={1} max={100} value={percent} unit="%" change={setOpacity} />
      </Setting>
      <SliderField label="Opacity slider" min={1} max={100} value={percent} unit="%" change={setOpacity} />
      <Setting label="Smoothing">
        <span className="number">{smooth}%</span>
      </Setting>
      <SliderField
        label="Brush smoothing"
        min={0}
        max={100}
        step={5}
        value={smooth}
        unit="%"
        change={(value) => change({ smoothing: value / 100 })}
      />
      <Setting label="Pen pressure">
        <button
          type="button"
          className="switch"
          role="switch"
          aria-checked={pressure}
          aria-label="Pen pressure"
          onClick={() => change({ pressure: !pressure })}
        />
      </Setting>
      {marks.some((item) => !isZoneMark(item)) && (
        <button type="button" className="button low danger" onClick={clear}>
          Clear drawing
        </button>
      )}
    </>
  );
}

function Setting({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="draw-line">
      <span>{label}</span>
      {children}
    </div>
  );
}

interface NumberFieldProps {
  label: string;
  min: number;
  max: number;
  value: number;
  unit?: string;
  change: (value: number) => void;
}

/** While it is empty, something new is being typed. */
function NumberField({ label, min, max, value, unit, change }: NumberFieldProps) {
  const [isEmpty, setIsEmpty] = useState(false);
  return (
    <span className="draw-number">
      <input
        type="number"
        className="field low number"
        aria-label={label}
        min={min}
        max={max}
        value={isEmpty ? '' : value}
        onChange={({ target }) => {
          setIsEmpty(target.value === '');
          if (target.value !== '') change(target.valueAsNumber);
        }}
        onBlur={() => setIsEmpty(false)}
      />
      {unit && <span>{unit}</span>}
    </span>
  );
}
