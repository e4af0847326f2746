/** An object with members of unknown types; lists count as one too. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null;
}

/** An object that is no list. */
export function isPlainObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

export function optionalString(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

/** The value when it is one of the choices. */
export function oneOf<T extends string>(choices: readonly T[], value: unknown): T | undefined {
  return choices.find((choice) => choice === value);
}

export function booleanOr(value: unknown, otherwise: boolean): boolean {
  return typeof value === 'boolean' ? value : otherwise;
}

/** The words of a failure, whatever was thrown. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

export function clampNumber(value: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, value));
}

/** A PNG in base64, by the first bytes of the format. */
export function isPng(value: unknown): value is string {
  return typeof value === 'string' && value.startsWith('iVBORw0KGgo');
}

/** Beginning and end of a text, where the cause and the result stand. `advice` ends the note in the gap. */
export function cutMiddle(text: string, length: number, advice = ''): string {
  if (text.length <= length) return text;
  const half = Math.floor(length / 2);
  return `${text.slice(0, half)}\n(${text.length - 2 * half} characters left out${advice})\n${text.slice(-half)}`;
}
