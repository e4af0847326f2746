/** Rules by number. A new document keeps the window and what it holds; scripts of designs never run, so nobody else gets at it. */
const holder = window as unknown as { varnokFonts?: Record<number, string> };

/** Takes pieces of font rules, then puts the wanted ones into the document. The answer is whether all of them are there. */
export default function putFonts(
  pieces: readonly (readonly [rule: number, text: string])[],
  wanted: readonly number[] = [],
): boolean {
  holder.varnokFonts ??= {};
  const rules = holder.varnokFonts;
  for (const [rule, text] of pieces) rules[rule] = (rules[rule] ?? '') + text;
  if (wanted.some((rule) => rules[rule] === undefined)) return false;
  if (wanted.length === 0) return true;
  const style = document.createElement('style');
  style.dataset.canvasFonts = '';
  style.textContent = wanted.map((rule) => rules[rule]).join('\n');
  document.head.append(style);
  return true;
}
