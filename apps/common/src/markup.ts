/** Text that is markup already; everything else is escaped. */
export interface Markup {
  readonly markup: string;
}

/** Markup with its values put in safely. */
export function html(parts: TemplateStringsArray, ...values: (string | Markup | undefined)[]): Markup {
  const texts = values.map((value) => (typeof value === 'object' ? value.markup : escapeText(value ?? '')));
  return { markup: String.raw({ raw: parts }, ...texts) };
}

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };
const escapeText = (text: string) => text.replace(/[&<>"']/g, (sign) => ENTITIES[sign] ?? sign);
