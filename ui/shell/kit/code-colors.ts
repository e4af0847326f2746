import { LanguageDescription } from '@codemirror/language';
import { languages } from '@codemirror/language-data';
import { highlightCode, tagHighlighter, tags } from '@lezer/highlight';

/** A run of code in one colour; plain without a kind. */
export interface CodeRun {
  text: string;
  kind?: string;
}

/** Few and quiet hues: words of the language, texts and values, notes. */
const kinds = tagHighlighter([
  { tag: [tags.keyword, tags.tagName, tags.heading], class: 'word' },
  { tag: [tags.string, tags.number, tags.bool, tags.null, tags.regexp, tags.attributeValue], class: 'text' },
  { tag: [tags.comment, tags.meta], class: 'note' },
  { tag: tags.inserted, class: 'added' },
  { tag: tags.deleted, class: 'removed' },
]);

/** Longer code stays plain: colours are not worth a pause. */
const MAX_LENGTH = 50_000;

/** Nothing for a language that has no parser. */
export async function colorCode(code: string, language: string): Promise<CodeRun[] | undefined> {
  if (code.length > MAX_LENGTH) return undefined;
  const description =
    LanguageDescription.matchLanguageName(languages, language, false) ??
    LanguageDescription.matchFilename(languages, `code.${language}`);
  const support = await description?.load();
  if (!support) return undefined;
  const runs: CodeRun[] = [];
  const put = (text: string, kind: string) => {
    const last = runs.at(-1);
    if (last && (last.kind ?? '') === kind) last.text += text;
    else runs.push(kind ? { text, kind } : { text });
  };
  highlightCode(code, support.language.parser.parse(code), kinds, put, () => put('\n', ''));
  return runs;
}
