/** Signs of fonts that draw them in place of letters, by their numbers there; boxes and ticks that mean the same are one. */
const SIGNS: Record<string, Record<string, string>> = {
  Wingdings: { '☒': 'xýþ', '☐': 'oqr¨', '✓': 'ü', '✗': 'û' },
  'Wingdings 2': { '☒': 'QRST', '☐': '£', '✓': 'P', '✗': 'O' },
  Symbol: { '≤': '£', '≥': '³', '≠': '¹', '±': '±', '×': '´', '−': '-', '€': '\u00a0', '°': '°' },
};

/** What a symbol of a Word document shows; `code` is hexadecimal, and of such fonts often begins with F0. */
export function symbolOf(font: string, code: string): string {
  const number = Number.parseInt(code, 16);
  if (!(number > 0 && number <= 0xffff)) return '';
  const isPrivate = number >= 0xf000 && number <= 0xf0ff;
  const letter = String.fromCharCode(isPrivate ? number - 0xf000 : number);
  const signs = SIGNS[font];
  if (signs) return Object.entries(signs).find(([, letters]) => letters.includes(letter))?.[0] ?? '';
  return isPrivate ? '' : letter;
}
