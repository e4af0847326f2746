/** The computed value of a property. */
export type ReadStyle = (property: string) => string;

/** Reads each value once: a layer's are also asked for by everything inside it. */
export function styleReader(style: CSSStyleDeclaration, element?: Element): ReadStyle {
  const values = new Map<string, string>();
  return (property) => {
    let value = values.get(property);
    if (value === undefined) {
      value = style.getPropertyValue(property);
      if (property === 'line-height' && element) value = lineHeightOf(element, style) ?? value;
      values.set(property, value);
    }
    return value;
  };
}

/** Lines that are so many times as high as the letters stay so when the letters become larger; the style only tells pixels. */
function lineHeightOf(element: Element, { fontSize, lineHeight }: CSSStyleDeclaration): string | undefined {
  const times = element.computedStyleMap().get('line-height');
  if (!(times instanceof CSSUnitValue) || times.unit !== 'number') return undefined;
  const isSame = Math.abs(times.value * Number.parseFloat(fontSize) - Number.parseFloat(lineHeight)) < 0.1;
  return isSame ? String(Number(times.value.toFixed(4))) : undefined;
}
