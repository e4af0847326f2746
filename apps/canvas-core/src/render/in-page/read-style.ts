/** The computed value of a property. */
export type ReadStyle = (property: string) => string;

/** Reads each value once: a layer's are also asked for by everything inside it. */
export function styleReader(style: CSSStyleDeclaration): ReadStyle {
  const values = new Map<string, string>();
  return (property) => {
    let value = values.get(property);
    if (value === undefined) {
      value = style.getPropertyValue(property);
      values.set(property, value);
    }
    return value;
  };
}
