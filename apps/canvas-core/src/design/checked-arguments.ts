import { CanvasError } from '../document/canvas-error';
import type { Fields } from '../document/fields';

/** A refusal that tells an agent what to send instead. */
export function invalidInput(message: string): CanvasError {
  return new CanvasError('INVALID_INPUT', message);
}

/** A text that has to be there, without white space around it. */
export function requiredText(args: Fields, key: string): string {
  const value = args[key];
  const text = typeof value === 'string' ? value.trim() : '';
  if (text === '') throw invalidInput(`${key} is required.`);
  return text;
}

export function positiveNumber(args: Fields, key: string): number {
  const value = args[key];
  if (typeof value !== 'number' || !Number.isFinite(value) || value <= 0) {
    throw invalidInput(`${key} must be positive.`);
  }
  return value;
}
