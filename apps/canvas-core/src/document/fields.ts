export type Fields = Readonly<Record<string, unknown>>;

export function isRecord(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The text of a value that may be one; agents also send numbers. Records and lists are no text. */
export function textOf(value: unknown): string | undefined {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : undefined;
}

/** A deep copy that nobody can change. Absent members are left out, as JSON leaves them out. */
export function frozenCopy<T>(value: T): T {
  return copied(value) as T;
}

function copied(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return Object.freeze(value.map(copied));
  const copy: Record<string, unknown> = {};
  for (const name of Object.keys(value)) {
    const member: unknown = Reflect.get(value, name);
    // Assigned, this name would exchange the copy's prototype.
    if (member !== undefined && name !== '__proto__') copy[name] = copied(member);
  }
  return Object.freeze(copy);
}

/** The value at a path such as "style.fill", or nothing. */
export function getNestedField(target: object, path: string): unknown {
  let value: unknown = target;
  for (const name of path.split('.')) {
    if (!isRecord(value) || !Object.hasOwn(value, name)) return undefined;
    value = value[name];
  }
  return value;
}

/** The record with another value at the path. An absent value removes the field and never creates records on the way. */
export function setNestedField<T extends object>(target: T, path: string, value: unknown): T {
  return withField(target as Fields, path.split('.'), value) as T;
}

function withField(target: Fields, [name = '', ...rest]: readonly string[], value: unknown): Fields {
  if (rest.length > 0) {
    const inner = Object.hasOwn(target, name) ? target[name] : undefined;
    if (!isRecord(inner) && value === undefined) return target;
    return Object.freeze({ ...target, [name]: withField(isRecord(inner) ? inner : {}, rest, value) });
  }
  if (value !== undefined) return Object.freeze({ ...target, [name]: value });
  const { [name]: _removed, ...others } = target;
  return Object.freeze(others);
}
