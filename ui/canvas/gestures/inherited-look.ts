import type { ComputedStyles, MeasuredLayer } from '../stage/measured-box';

export type Values = Record<string, string | number>;

/** What a layer has from its container and would lose in another one, as properties of its own. */
interface InheritedLook {
  readonly setTypography?: Values;
  readonly setIcon?: { readonly color: string };
  readonly extraCss?: object;
}

/** The page itself is no container: there a layer takes all along. */
export function inheritedLook(measured: MeasuredLayer, container: Element | undefined): InheritedLook {
  const { layer } = measured;
  const { own: style, tokens } = stylesOf(measured);
  const around = container && getComputedStyle(container);
  const setTypography = layer.kind === 'text' || layer.kind === 'frame' ? inheritedText(measured, around) : {};
  const extraCss = inheritedVariables(measured, around);
  const { color = style.color } = tokens;
  const hasOtherColor = style.color !== around?.color;
  if (layer.kind === 'path' && hasOtherColor) extraCss.color = color;
  const takesColor = layer.kind === 'icon' && (!layer.color || layer.color === 'currentColor') && hasOtherColor;
  const own = layer.style?.extraCss as object | undefined;
  return {
    ...(Object.keys(setTypography).length > 0 && { setTypography }),
    ...(takesColor && { setIcon: { color } }),
    ...(Object.keys(extraCss).length > 0 && { extraCss: { ...own, ...extraCss } }),
  };
}

/** The layer with its look as it is now, for `buildReparentPatch` to take along when the layer looks different or is gone. */
export function keepStyles(measured: MeasuredLayer): MeasuredLayer {
  const { own, around, tokens } = stylesOf(measured);
  const keep = (now: CSSStyleDeclaration) => {
    const { style } = document.createElement('div');
    for (const name of [...Object.keys(INHERITED), ...READ]) Reflect.set(style, name, Reflect.get(now, name));
    return style;
  };
  const kept = keep(own);
  for (const [name, value] of Object.entries(inheritedVariables(measured, undefined))) {
    kept.setProperty(name, value);
  }
  return { ...measured, styles: { own: kept, around: around && keep(around), tokens } };
}

/** All else that is read of a layer's styles when it joins a flow. To keep every style would take milliseconds for each layer. */
const READ = (
  'position display direction textDecorationLine backgroundColor backgroundImage borderWidth outlineStyle boxShadow ' +
  'flexDirection alignItems justifyItems alignSelf justifySelf flexGrow flexBasis'
).split(' ');

export function stylesOf({ element, styles }: MeasuredLayer): ComputedStyles {
  if (styles) return styles;
  const around = element.parentElement;
  const own = getComputedStyle(element);
  return { own, around: around && getComputedStyle(around), tokens: inheritedTokens(element, own) };
}

/** Text styles that pass from a container to what is in it, with what of the computed value is worth keeping. */
const INHERITED: Readonly<Record<string, (value: string, style: CSSStyleDeclaration) => string | number | undefined>> =
  {
    fontFamily: (value) => value,
    fontSize: (value) => {
      const size = Number.parseFloat(value);
      return size > 0 && Number.isFinite(size) ? Math.round(size * 100) / 100 : undefined;
    },
    fontWeight: (value) => (value.trim() !== '' && Number.isFinite(Number(value)) ? Number(value) : value),
    fontStyle: (value) => (value === 'italic' || value === 'normal' ? value : undefined),
    lineHeight: (value) => (value === 'normal' ? undefined : value),
    letterSpacing: (value) => (value === 'normal' ? undefined : value),
    color: (value) => value,
    textAlign: (value, { direction }) => {
      if (['center', 'justify', 'left', 'right'].includes(value)) return value;
      if (value !== 'start' && value !== 'end') return undefined;
      return (value === 'start') === (direction !== 'rtl') ? 'left' : 'right';
    },
    textTransform: (value) => (value === 'none' ? undefined : value),
    whiteSpace: (value) => (value === 'normal' ? undefined : value),
  };

/** By text style, where the layer or the nearest container that sets it follows a token. */
function inheritedTokens(element: Element, own: CSSStyleDeclaration): Record<string, string> {
  const tokens: Record<string, string> = {};
  const around: HTMLElement[] = [];
  for (let one: Element | null = element; one; one = one.parentElement) around.push(one as HTMLElement);
  for (const field of Object.keys(INHERITED)) {
    const source = around.find(({ style }) => Reflect.get(style, field));
    const written = String(source && Reflect.get(source.style, field));
    const names = Array.from(written.matchAll(/--cv-[\w-]+/g), ([name]) => name);
    if (!source || names.length === 0) continue;
    const isSame = Reflect.get(getComputedStyle(source), field) === Reflect.get(own, field);
    // Shares of a font size would be counted anew.
    const isShare = names.some((name) => /\d(?:em|%)$/.test(own.getPropertyValue(name).trim()));
    if (isSame && !isShare) tokens[field] = written;
  }
  return tokens;
}

function inheritedText(measured: MeasuredLayer, around: CSSStyleDeclaration | undefined): Values {
  const { own: style, tokens } = stylesOf(measured);
  const taken: Values = {};
  const own = measured.layer.typography ?? {};
  for (const [field, keep] of Object.entries(INHERITED)) {
    const value: unknown = Reflect.get(style, field);
    if (own[field] !== undefined || typeof value !== 'string' || !value) continue;
    if (around && Reflect.get(around, field) === value) continue;
    const kept = tokens[field] ?? keep(value, style);
    if (kept !== undefined) taken[field] = kept;
  }
  // A line under the text is drawn by whoever asked for it, so it can't be compared.
  const { textDecorationLine } = style;
  if (own.textDecoration === undefined && textDecorationLine && textDecorationLine !== 'none') {
    taken.textDecoration = textDecorationLine;
  }
  return taken;
}

/** The variables that the layer and all in it use, where the new place has others. */
function inheritedVariables(measured: MeasuredLayer, around: CSSStyleDeclaration | undefined): Record<string, string> {
  const { layer, element } = measured;
  const { own: style, tokens } = stylesOf(measured);
  const root = element.getRootNode();
  const everywhere = root instanceof ShadowRoot ? getComputedStyle(root.host) : undefined;
  const taken: Record<string, string> = {};
  const own = Object(layer.style?.extraCss) as object;
  const texts = [JSON.stringify([layer, tokens])];
  for (let text = texts.pop(); text !== undefined; text = texts.pop()) {
    for (const [, name = ''] of text.matchAll(/var\(\s*(--[\w\u0080-\uffff-]+)/g)) {
      if (Object.hasOwn(taken, name) || Object.hasOwn(own, name)) continue;
      const value = style.getPropertyValue(name).trim();
      // The document's tokens are known on the page, too, and copies go on following them.
      const there = around ?? (name.startsWith('--cv-') ? everywhere : undefined);
      if (!value || value === there?.getPropertyValue(name).trim() || /[;{}]/.test(value)) continue;
      taken[name] = value;
      texts.push(value);
    }
  }
  return taken;
}
