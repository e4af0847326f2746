/* Forms whose pages a program draws from a description. The library gives them as elements of a page. */

interface FormElement {
  name: string;
  value?: string;
  attributes?: Record<string, unknown>;
  children?: FormElement[];
}

/** Its words and what is filled in, each in its place. */
export function dynamicFormText(page: unknown): string {
  return page ? linesOf(page as FormElement).join('\n') : '';
}

const FIELDS = new Set(['input', 'textarea', 'select']);
/** Words in here are one line, however many pieces they come in. */
const LINES = new Set(['p', 'span', 'li', 'a', 'b', 'i']);

function linesOf(element: FormElement): string[] {
  if (FIELDS.has(element.name)) return fieldLine(element);
  if (LINES.has(element.name)) return [wordsOf(element).trim()].filter(Boolean);
  return [ownWords(element).trim(), ...(element.children ?? []).flatMap(linesOf)].filter(Boolean);
}

const ownWords = ({ value, attributes }: FormElement): string =>
  typeof attributes?.textContent === 'string' ? attributes.textContent : (value ?? '');
const wordsOf = (element: FormElement): string => ownWords(element) + (element.children ?? []).map(wordsOf).join('');

function fieldLine({ name, attributes = {}, children = [] }: FormElement): string[] {
  const { type, checked, value, textContent, dataId } = attributes;
  if (type === 'password') return [];
  const isButton = type === 'checkbox' || type === 'radio';
  if (isButton && !checked) return [];
  const chosen = name === 'select' ? children.find((option) => option.attributes?.selected)?.value : undefined;
  const filled = isButton ? 'yes' : (chosen ?? textContent ?? value);
  if (typeof filled !== 'string' || !filled.trim()) return [];
  const label = attributes['aria-label'] ?? String(dataId ?? 'Field').replace(/\d+$/, '');
  return [`${String(label).replace(/\s+/g, ' ').trim()}: ${filled.trim()}`];
}
