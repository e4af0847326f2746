const UNITS = ['B', 'KB', 'MB', 'GB'] as const;

/** Steps of 1024; one decimal below ten, none in bytes. */
export function formatBytes(bytes: number): string {
  let value = bytes;
  let unit = 0;
  while (value >= 1024 && unit < UNITS.length - 1) {
    value /= 1024;
    unit += 1;
  }
  const rounded = unit === 0 || value >= 10 ? Math.round(value) : Math.round(value * 10) / 10;
  return `${rounded} ${UNITS[unit]}`;
}

/** Takes `formatBytes` back, up to its rounding; 0 for any other text. */
export function parseByteSize(text: string): number {
  const [, number, unit] = /^(\d+(?:\.\d+)?) (B|KB|MB|GB)$/.exec(text) ?? [];
  const power = UNITS.findIndex((name) => name === unit);
  return power < 0 ? 0 : Math.round(Number(number) * 1024 ** power);
}
