import { useEffect, useRef, useState } from 'react';
import { InspectorTextInput } from './inspector-fields';
import { type InspectorTarget, MIXED } from './inspector-targets';
import { colorToHex, isLineShape, strokeOf, textField } from './inspector-values';

/** Which colour of an item a field is for. */
export type ColorPart = 'fill' | 'stroke' | 'border' | 'ground';

interface ColorFieldProps {
  readonly label: string;
  readonly value: string;
  readonly part: ColorPart;
  readonly targets: readonly InspectorTarget[];
  readonly commit: (color: string) => void;
  /** Paths may have none, and say which of their two colours it is. */
  readonly isPath?: boolean;
  readonly wide?: boolean;
  /** Says which one it is, where there are several. */
  readonly name?: string;
}

/** A colour as a swatch and in words. While one picks, the stage shows it; only the last one is kept. */
export function InspectorColorField({ label, value, part, targets, commit, isPath, wide, name }: ColorFieldProps) {
  const [live, setLive] = useState<string>();
  useEffect(() => (live === undefined ? undefined : previewColor(targets, part, live)), [live, part, targets]);
  const shown = live ?? value;
  return (
    <div className={`cv-swatch-row ${wide ? 'wide' : ''}`}>
      <span
        className="cv-swatch"
        data-mixed={shown === MIXED || shown === 'none' || undefined}
        style={{ '--colour': shown } as React.CSSProperties}
      >
        <ColorPicker key={value} label={`${label} picker`} value={value} show={setLive} commit={commit} />
      </span>
      {(isPath || name) && <span>{name ?? label.replace('Path ', '')}</span>}
      <InspectorTextInput
        className="cv-swatch-input"
        label={label}
        value={shown}
        commit={(text) => {
          const isMeant = CSS.supports('color', text) || (isPath && text === 'none');
          // Copied elsewhere, digits often come without their sign.
          const color = isMeant ? text : `#${text}`;
          if (isMeant || CSS.supports('color', color)) commit(color);
        }}
      />
    </div>
  );
}

interface PickerProps {
  readonly label: string;
  readonly value: string;
  readonly show: (color: string | undefined) => void;
  readonly commit: (color: string) => void;
}

/** The browser's own picker. It tells each colour on the way, and once which it is. */
function ColorPicker({ label, value, show, commit }: PickerProps) {
  const [first] = useState(() => (value === MIXED ? '#000000' : colorToHex(value)));
  const input = useRef<HTMLInputElement>(null);
  useEffect(() => {
    const field = input.current;
    if (!field) return undefined;
    const isOther = () => field.value.toLowerCase() !== first.toLowerCase() || value === MIXED;
    // React gives both events one name.
    const follow = () => show(isOther() ? field.value : undefined);
    const end = () => {
      show(undefined);
      if (isOther()) commit(field.value.toLowerCase());
    };
    field.addEventListener('input', follow);
    field.addEventListener('change', end);
    return () => {
      field.removeEventListener('input', follow);
      field.removeEventListener('change', end);
    };
  }, [first, value, show, commit]);
  return <input ref={input} type="color" aria-label={label} defaultValue={first} />;
}

/** Shows a colour on the drawn elements alone. Answers what takes it back. */
function previewColor(targets: readonly InspectorTarget[], part: ColorPart, color: string): () => void {
  const previewed = targets.flatMap((target) => previewedProperty(target, part, color) ?? []);
  const undos = previewed.map(({ element, property, value }) => {
    const before = element.style.cssText;
    element.style.setProperty(property, value);
    const after = element.style.cssText;
    // Drawn anew meanwhile, it has its own style again.
    return () => {
      if (element.style.cssText === after) element.style.cssText = before;
    };
  });
  return () => {
    for (const undo of undos) undo();
  };
}

function previewedProperty(target: InspectorTarget, part: ColorPart, color: string) {
  const { element, layer, node } = target;
  if (!element) return undefined;
  if (part === 'border') {
    const { align, style = 'solid', width } = strokeOf(target);
    if (align === 'inside' && style === 'solid') {
      const shadow = textField(node.style, 'shadow');
      const value = `inset 0 0 0 ${width}px ${color}${shadow ? `, ${shadow}` : ''}`;
      return { element, property: 'box-shadow', value };
    }
    return { element, property: align === 'outside' ? 'outline-color' : 'border-color', value: color };
  }
  if (isLineShape(target)) {
    const line = element.querySelector('line');
    return line ? { element: line, property: 'stroke', value: color } : undefined;
  }
  if (layer?.kind === 'path') {
    const shapes = element.querySelectorAll<SVGElement>(`[${part}]:not([${part}="none"])`);
    return [element, ...shapes].map((each) => ({ element: each, property: part, value: color }));
  }
  const isText = part !== 'ground' && (layer?.kind === 'text' || layer?.kind === 'icon');
  return { element, property: isText ? 'color' : 'background-color', value: color };
}
