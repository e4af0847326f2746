/** A new document keeps the window and what it holds; scripts of designs never run, so nobody else gets at it. */
const holder = window as unknown as {
  /** Rules by number. */
  varnokFonts?: Record<number, string>;
  varnokFile?: HTMLInputElement;
};

/**
 * Takes font rules, one without a text from the file that the page was given, then puts the wanted
 * ones into the document. The answer is whether all of them are there.
 */
export default async function putFonts(
  taken: readonly (readonly [rule: number, text: string | null])[],
  wanted: readonly number[] = [],
): Promise<boolean> {
  holder.varnokFonts ??= {};
  const rules = holder.varnokFonts;
  for (const [rule, text] of taken) {
    const given = text ?? (await holder.varnokFile?.files?.[0]?.text());
    if (given === undefined) return false;
    rules[rule] = given;
  }
  holder.varnokFile = undefined;
  if (wanted.some((rule) => rules[rule] === undefined)) return false;
  if (wanted.length === 0) return true;
  const style = document.createElement('style');
  style.dataset.canvasFonts = '';
  style.textContent = wanted.map((rule) => rules[rule]).join('\n');
  document.head.append(style);
  return true;
}
