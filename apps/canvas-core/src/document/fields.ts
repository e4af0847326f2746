export type Fields = Readonly<Record<string, unknown>>;

export function isRecord(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The text of a value that may be one; agents also send numbers. Records and lists are no text. */
export function textOf(value: unknown): string | undefined {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : undefined;
}

/** With one blank for all white space between words, and none around them. */
export function collapsed(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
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

/**
 * A frozen copy in which all that equals a part of `known` is that part, so that
 * whoever compares records sees what has changed. `known` is frozen already.
 * Items of lists are matched by their ids, others by their place.
 */
export function frozenLike<T>(value: T, known: unknown): T {
  return matched(value, known) as T;
}

function matched(value: unknown, known: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (typeof known !== 'object' || known === null || Array.isArray(value) !== Array.isArray(known)) {
    return copied(value);
  }
  return Array.isArray(value) ? matchedList(value, known as readonly unknown[]) : matchedRecord(value, known);
}

function matchedList(list: readonly unknown[], known: readonly unknown[]): readonly unknown[] {
  let byId: Map<unknown, unknown> | undefined;
  let isSame = list.length === known.length;
  const copy = list.map((item, at) => {
    const id = idOf(item);
    let other = known[at];
    if (id !== undefined && idOf(other) !== id) {
      byId ??= new Map(known.map((one) => [idOf(one), one]));
      other = byId.get(id);
    }
    const result = matched(item, other);
    isSame &&= result === known[at];
    return result;
  });
  return isSame ? known : Object.freeze(copy);
}

function idOf(item: unknown): unknown {
  return typeof item === 'object' && item !== null ? Reflect.get(item, 'id') : undefined;
}

function matchedRecord(record: object, known: object): object {
  const names = Object.keys(record).filter((name) => name !== '__proto__' && Reflect.get(record, name) !== undefined);
  const knownNames = Object.keys(known);
  // The order counts too: of declarations the last wins.
  let isSame = names.length === knownNames.length && names.every((name, at) => name === knownNames[at]);
  const copy: Record<string, unknown> = {};
  for (const name of names) {
    const other: unknown = Object.hasOwn(known, name) ? Reflect.get(known, name) : undefined;
    copy[name] = matched(Reflect.get(record, name), other);
    isSame &&= copy[name] === other;
  }
  return isSame ? known : Object.freeze(copy);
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
