import { type LayerPatch, readLineHeight } from '@varnok/canvas-core/interface';
import { Icon } from '@varnok/shell/kit/icon';
import { useCallback, useLayoutEffect, useState, useSyncExternalStore } from 'react';
import { contentsResized } from '../gestures/scaling';
import { useCanvas, useCanvasState } from '../state/canvas-state';
import { InspectorColorField } from './color-field';
import { InspectorField, InspectorSection, InspectorSelect } from './inspector-fields';
import { humanizeLayerName, type LayoutName, layoutLabel, strokeAlignLabel } from './inspector-labels';
import { commonValue, type InspectorTarget, inspectorTargets } from './inspector-targets';
import {
  borderColor,
  borderColorChange,
  borderWidthChange,
  type Change,
  colorChange,
  currentColor,
  isFilled,
  isLineShape,
  type PathLayer,
  parseOpacity,
  parsePxLength,
  pathColor,
  pathColorChange,
  positionPatches,
  pxList,
  readableColor,
  resolveCssColor,
  sideLines,
  sizeChange,
  sizeOf,
  strokeOf,
  textField,
} from './inspector-values';
import './inspector.css';

interface Inspected {
  readonly targets: readonly InspectorTarget[];
  readonly selection: readonly string[];
  /** Another one for each selection, so that no field keeps what was typed for other items. */
  readonly key: number;
}

/** The selected items, read once they are drawn as the document says, and not while one drags them. */
function useInspected(): Inspected {
  const canvas = useCanvas();
  const doc = useCanvasState((state) => state.doc);
  const selection = useCanvasState((state) => state.selection);
  const fontCss = useCanvasState((state) => state.fontCss);
  const isGesturing = useCanvasState((state) => state.gesturing);
  const isSeen = useStageSeen();
  const [inspected, setInspected] = useState<Inspected>({ targets: [], selection: [], key: 0 });
  // oxlint-disable-next-line exhaustive-deps -- they say when something else may be drawn
  useLayoutEffect(() => {
    setInspected((last) => {
      const isSame = isSameList(last.selection, selection);
      if (isGesturing && isSame) return last;
      return { targets: inspectorTargets(canvas), selection, key: isSame ? last.key : last.key + 1 };
    });
  }, [canvas, doc, selection, fontCss, isGesturing, isSeen]);
  return inspected;
}

/** Behind another tab nothing can be measured. */
function useStageSeen(): boolean {
  const { live } = useCanvas();
  const subscribe = useCallback((listener: () => void) => live.subscribe(listener), [live]);
  return useSyncExternalStore(subscribe, () => Boolean(live.stageRect()?.width));
}

const isSameList = (a: readonly string[], b: readonly string[]) =>
  a === b || (a.length === b.length && a.every((id, at) => id === b[at]));

/** What the selected items look like, and the fields to change it. */
export function Inspector() {
  const { targets, key } = useInspected();
  if (targets.length === 0) {
    return <p className="cv-insp-note">Select a frame or layer to inspect and edit its style.</p>;
  }
  return <InspectorForm key={key} targets={targets} />;
}

/** What the sections share: the items, and how changes of them are sent. */
interface FormPart {
  readonly targets: readonly InspectorTarget[];
  readonly send: (change: (target: InspectorTarget) => Change) => void;
  readonly common: (read: (target: InspectorTarget) => string | number) => string;
}

function InspectorForm({ targets }: { targets: readonly InspectorTarget[] }) {
  const canvas = useCanvas();
  const isLocked = targets.some(({ locked }) => locked);
  const sendAll = (patches: readonly LayerPatch[]) => {
    if (!isLocked) canvas.applyEdits(patches);
  };
  const part: FormPart = {
    targets,
    send: (change) => sendAll(targets.map((target) => ({ layerId: target.id, ...change(target) }))),
    common: (read) => commonValue(targets, read),
  };
  const areAll = (kind: string) => targets.every(({ layer }) => layer?.kind === kind);
  const [areIcons, arePaths, areTexts] = [areAll('icon'), areAll('path'), areAll('text')];
  const areLines = targets.every(isLineShape);
  const areContainers = targets.every(({ layer }) => !layer || layer.kind === 'frame');
  const haveBorders = !targets.some(
    (target) => isLineShape(target) || ['path', 'icon'].includes(target.layer?.kind ?? ''),
  );
  return (
    <fieldset className="cv-inspector" disabled={isLocked} aria-label="Style of the selection">
      {isLocked && (
        <p className="cv-insp-lock">
          <Icon name="lock" size={14} />
          Unlock the selection to edit styles.
        </p>
      )}
      <PositionSection {...part} sendAll={sendAll} hasSize={!areIcons} />
      {areContainers && <LayoutSection {...part} />}
      {areIcons && <IconSection {...part} />}
      {arePaths && <PathSection {...part} />}
      {!areIcons && !arePaths && <FillSection {...part} areLines={areLines} />}
      {areTexts && <TypographySection {...part} />}
      <AppearanceSection {...part} hasRadius={!areLines && !arePaths && !areIcons} />
      {haveBorders && <BorderSection {...part} />}
    </fieldset>
  );
}

function PositionSection(props: FormPart & { sendAll: (patches: readonly LayerPatch[]) => void; hasSize: boolean }) {
  const canvas = useCanvas();
  const { targets, sendAll, common, hasSize } = props;
  const mode = common(({ isRoot, layer }) => (isRoot || layer?.style?.position === 'absolute' ? 'Absolute' : 'Flow'));
  const isInFlow = mode === 'Flow';
  const hint = isInFlow ? 'Editing this value switches to Absolute' : undefined;
  const isSizable = targets.every(({ layer }) => layer && layer.kind !== 'icon');
  const sizeHint = isSizable ? 'Enter a size or clear to reset to Auto' : 'Size in pixels';
  const place = (axis: 'x' | 'y') => (
    <InspectorField
      label={axis.toUpperCase()}
      hint={hint}
      value={common((target) => target.place[axis])}
      commit={(text) => {
        const to = parsePxLength(text);
        if (Number.isFinite(to)) sendAll(positionPatches(targets, 'Absolute', { [axis]: to }));
      }}
    />
  );
  const size = (label: string, side: 'width' | 'height') => (
    <InspectorField
      label={label}
      hint={sizeHint}
      value={common((target) => sizeOf(target, side))}
      commit={(text) => {
        const change = sizeChange(targets, side, text);
        if (!change) return;
        const length = parsePxLength(text);
        const contents = ({ id }: InspectorTarget) =>
          Number.isFinite(length) ? contentsResized(canvas, id, { [side]: length }) : [];
        sendAll(targets.flatMap((target) => [{ layerId: target.id, ...change(target) }, ...contents(target)]));
      }}
    />
  );
  return (
    <InspectorSection id="position" title="Position">
      {!targets.some(({ isRoot }) => isRoot) && (
        <InspectorSelect
          label="Position"
          room="wide"
          value={mode}
          options={['Flow', 'Absolute']}
          commit={(next) => sendAll(positionPatches(targets, next))}
        />
      )}
      {place('x')}
      {place('y')}
      {hasSize && size('W', 'width')}
      {hasSize && size('H', 'height')}
    </InspectorSection>
  );
}

const LAYOUTS: Readonly<Record<LayoutName, { display: string; direction?: string }>> = {
  Stack: { display: 'block' },
  Row: { display: 'flex', direction: 'row' },
  Column: { display: 'flex', direction: 'column' },
  Grid: { display: 'grid' },
};
const LAYOUT_NAMES = Object.keys(LAYOUTS) as LayoutName[];
const NO_GAPS = { rowGap: null, columnGap: null };
const NO_PADDINGS = { paddingTop: null, paddingRight: null, paddingBottom: null, paddingLeft: null };

function LayoutSection({ send, common }: FormPart) {
  const label = common(({ node: { layout }, css }) =>
    layoutLabel(textField(layout, 'display') ?? css?.display, textField(layout, 'direction') ?? css?.flexDirection),
  );
  const lengths = (name: 'gap' | 'padding', others: object) => (text: string) => {
    const value = pxList(text);
    if (CSS.supports(name, value)) send(() => ({ setLayout: { [name]: value, ...others } }));
  };
  return (
    <InspectorSection id="layout" title={`Layout: ${label}`}>
      <InspectorSelect
        label="Layout"
        room="long"
        value={label}
        options={LAYOUT_NAMES}
        commit={(name) => send(() => ({ setLayout: LAYOUTS[name] }))}
      />
      <InspectorField
        label="Gap"
        room="long"
        value={common(({ node, css }) => css?.gap || (textField(node.layout, 'gap') ?? '0'))}
        commit={lengths('gap', NO_GAPS)}
      />
      <InspectorField
        label="Padding"
        room="wide"
        value={common(({ node, css }) => css?.padding || (textField(node.layout, 'padding') ?? '0'))}
        commit={lengths('padding', NO_PADDINGS)}
      />
    </InspectorSection>
  );
}

function IconSection({ targets, send, common }: FormPart) {
  const { drawing } = useCanvas();
  const layer = targets[0]?.layer;
  if (layer?.kind !== 'icon') return null;
  const nameOf = ({ layer: icon }: InspectorTarget) => (icon?.kind === 'icon' ? humanizeLayerName(icon.iconName) : '');
  return (
    <InspectorSection id="icon" title="Icon">
      <div className="cv-insp-icon wide">
        <span
          className="cv-insp-glyph"
          aria-hidden="true"
          dangerouslySetInnerHTML={{ __html: drawing.resolveIconSvg(layer.catalog, layer.iconName, 14) ?? '' }}
        />
        <span>{common(nameOf)}</span>
      </div>
      <InspectorField
        label="Icon size"
        value={common((target) => sizeOf(target, 'width'))}
        commit={(text) => {
          const size = parsePxLength(text);
          if (size >= 1) send(() => ({ setIcon: { size } }));
        }}
      />
      <MainColor label="Icon color" targets={targets} send={send} common={common} />
    </InspectorSection>
  );
}

/** The colour that an item has first of all, whatever draws it. */
function MainColor({
  label,
  targets,
  send,
  common,
  ...room
}: FormPart & { label: string; isPath?: boolean; wide?: boolean; name?: string }) {
  return (
    <InspectorColorField
      {...room}
      label={label}
      part="fill"
      targets={targets}
      value={common((target) => readableColor(currentColor(target)))}
      commit={(color) => send((target) => colorChange(target, color))}
    />
  );
}

const pathOf = ({ layer }: InspectorTarget) => layer as PathLayer;

function PathSection({ targets, send, common }: FormPart) {
  const { store } = useCanvas();
  const count = common((target) => pathOf(target).primitives.length);
  const only = targets.length === 1 ? targets[0] : undefined;
  return (
    <InspectorSection id="vector" title="Vector path">
      <div className="cv-insp-icon wide">
        <span>
          {count} {count === '1' ? 'path' : 'paths'}
        </span>
        {only && <span className="cut">{pathOf(only).viewBox}</span>}
      </div>
      {only && (
        <button type="button" className="button wide" onClick={() => store.setState({ pathTargetId: only.id })}>
          Edit vector path
        </button>
      )}
      <MainColor label="Path fill" targets={targets} send={send} common={common} isPath wide />
      <InspectorColorField
        label="Path stroke"
        part="stroke"
        isPath
        wide
        targets={targets}
        value={common((target) => readableColor(pathColor(target, pathOf(target), 'stroke')))}
        commit={(color) => send((target) => pathColorChange(pathOf(target), 'stroke', color))}
      />
      <InspectorField
        label="Stroke width"
        room="wide"
        value={common((target) => pathOf(target).strokeWidth ?? target.css?.strokeWidth ?? '1')}
        commit={(text) => {
          const width = parsePxLength(text);
          if (width >= 0) send(() => ({ replacePath: { strokeWidth: String(width) } }));
        }}
      />
    </InspectorSection>
  );
}

function FillSection({ targets, send, common, areLines }: FormPart & { areLines: boolean }) {
  const hasGradient = ({ node, css }: InspectorTarget) =>
    textField(node.style, 'gradient') || css?.backgroundImage.includes('gradient(');
  // Buttons and badges are texts with a ground of their own.
  const haveGround = targets.every(
    (target) => target.layer?.kind === 'text' && (textField(target.node.style, 'fill') || hasGradient(target)),
  );
  const isCovered = (target: InspectorTarget) => (haveGround || isFilled(target)) && hasGradient(target);
  return (
    <InspectorSection id="fill" title={areLines ? 'Stroke' : 'Fill'}>
      <MainColor
        label={haveGround ? 'Text color' : 'Fill color'}
        name={haveGround ? 'text' : undefined}
        targets={targets}
        send={send}
        common={common}
        wide
      />
      {haveGround && (
        <InspectorColorField
          label="Background color"
          name="background"
          part="ground"
          wide
          targets={targets}
          value={common((target) =>
            readableColor(resolveCssColor(textField(target.node.style, 'fill'), target, (css) => css.backgroundColor)),
          )}
          commit={(fill) => send(() => ({ setStyle: { fill } }))}
        />
      )}
      {targets.some(isCovered) && (
        <p className="cv-insp-note wide">A gradient covers the base color. Editing the color keeps the gradient.</p>
      )}
      {areLines && (
        <InspectorField
          label="Stroke width"
          room="long"
          value={common((target) => strokeOf(target).width)}
          commit={(text) => {
            const width = parsePxLength(text);
            if (width >= 1) send((target) => ({ setStyle: { stroke: { ...strokeOf(target), width } } }));
          }}
        />
      )}
    </InspectorSection>
  );
}

const ALIGNMENTS = ['left', 'center', 'right', 'justify'] as const;

function TypographySection({ send, common }: FormPart) {
  type Property = 'fontFamily' | 'fontWeight' | 'fontSize' | 'lineHeight' | 'letterSpacing' | 'textAlign';
  const read = (name: Property) =>
    common(({ node, css }) => textField(node.typography, name) ?? css?.getPropertyValue(cssName(name)) ?? '');
  const set =
    (name: Property, convert = (text: string) => text) =>
    (text: string) => {
      const value = convert(text);
      if (value && CSS.supports(cssName(name), value)) send(() => ({ setTypography: { [name]: value } }));
    };
  return (
    <InspectorSection id="typography" title="Typography">
      <InspectorField label="Font" room="wide" value={read('fontFamily')} commit={set('fontFamily')} />
      <InspectorField label="Weight" value={read('fontWeight')} commit={set('fontWeight')} />
      <InspectorField
        label="Size"
        value={read('fontSize').replace(/px$/, '')}
        commit={(text) => {
          const fontSize = parsePxLength(text);
          if (fontSize > 0) send(() => ({ setTypography: { fontSize } }));
        }}
      />
      <InspectorField
        label="Line-height"
        room="long"
        value={read('lineHeight')}
        commit={set('lineHeight', readLineHeight)}
      />
      <InspectorField
        label="Tracking"
        room="long"
        value={read('letterSpacing')}
        commit={set('letterSpacing', pxList)}
      />
      <InspectorSelect
        label="Align"
        room="wide"
        value={common(alignmentOf)}
        options={ALIGNMENTS}
        commit={(textAlign) => send(() => ({ setTypography: { textAlign } }))}
      />
    </InspectorSection>
  );
}

/** Where a text begins depends on its direction; the choices are sides. */
function alignmentOf({ node, css }: InspectorTarget): string {
  const align = textField(node.typography, 'textAlign') ?? css?.textAlign ?? '';
  if (align !== 'start' && align !== 'end') return align;
  return (align === 'start') === (css?.direction !== 'rtl') ? 'left' : 'right';
}

const cssName = (field: string) => field.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);

function AppearanceSection({ send, common, hasRadius }: FormPart & { hasRadius: boolean }) {
  return (
    <InspectorSection id="appearance" title="Appearance">
      {hasRadius && (
        <InspectorField
          label="Radius"
          value={common(({ node, css }) => textField(node.style, 'radius') ?? (css?.borderRadius || '0'))}
          commit={(text) => {
            const radius = pxList(text);
            if (CSS.supports('border-radius', radius)) send(() => ({ setStyle: { radius } }));
          }}
        />
      )}
      <InspectorField
        label="Opacity"
        hint="0–1 or percentage"
        value={common(({ node, css }) => textField(node.style, 'opacity') ?? css?.opacity ?? '1')}
        commit={(text) => {
          const opacity = parseOpacity(text);
          if (opacity !== undefined) send(() => ({ setStyle: { opacity } }));
        }}
      />
    </InspectorSection>
  );
}

const BORDER_ALIGNMENTS = ['Inside', 'Center', 'Outside'] as const;

function BorderSection({ targets, send, common }: FormPart) {
  const hasSides = targets.some((target) => sideLines(target).size > 0);
  const label = common((target) => {
    const sides = Array.from(sideLines(target).keys(), (side) => side.replace('border', ''));
    if (sides.length > 0) return sides.join(', ');
    const { width, align } = strokeOf(target);
    return Number(width) === 0 ? 'None' : strokeAlignLabel(align);
  });
  return (
    <InspectorSection id="border" title={`Border: ${label}`}>
      <InspectorField
        label="Border width"
        room={hasSides ? 'wide' : 'long'}
        value={common((target) => (sideLines(target).size > 0 && target.css?.borderWidth) || strokeOf(target).width)}
        commit={(text) => {
          const change = borderWidthChange(text);
          if (change) send(change);
        }}
      />
      {label !== 'None' && (
        <InspectorColorField
          label="Border color"
          part="border"
          targets={targets}
          value={common(borderColor)}
          commit={(color) => send((target) => borderColorChange(target, color))}
        />
      )}
      {label !== 'None' && !hasSides && (
        <InspectorSelect
          label="Border alignment"
          room="wide"
          value={label}
          options={BORDER_ALIGNMENTS}
          commit={(align) =>
            send((target) => ({ setStyle: { stroke: { ...strokeOf(target), align: align.toLowerCase() } } }))
          }
        />
      )}
    </InspectorSection>
  );
}
