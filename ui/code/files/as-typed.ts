import { type Language, syntaxTree } from '@codemirror/language';
import type { EditorState, Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';

/** What languages call a text in quotes. An empty one may be an error: Java's `''`. */
const QUOTED = /string|quoted|attributeValue|char|rune|⚠/i;

/** A quote within a text in other quotes is one, and none that opens: `"'"`. */
export const quotesInTexts = EditorView.inputHandler.of((view, from, to, text, insert) => {
  const { state } = view;
  if (from !== to || !/^["'`]$/.test(text) || state.sliceDoc(from, from + 1) === text) return false;
  const around = syntaxTree(state).resolveInner(from, -1);
  if (!QUOTED.test(around.name) || around.from === from || around.to === from) return false;
  view.dispatch(insert());
  return true;
});

/** Languages add the end of a tag by themselves. Whoever types it as well would have it twice: `<p>One.</p></p>`. */
export const tagsAsTyped = EditorView.inputHandler.of((view, _from, _to, text, insert) => {
  if (!/^[>/%]$/.test(text)) return false;
  view.dispatch(insert());
  return true;
});

/**
 * Where three quotes begin and end a text, the editor adds the end by itself and takes the first quote
 * typed there for all three. The other two would stay in the file: `"""Adds."""""`.
 */
export function quotesOneByOne(state: EditorState, { data }: Language): Extension {
  return state.facet(data).map(({ closeBrackets }) => {
    const brackets: readonly string[] = closeBrackets?.brackets ?? [];
    const single = brackets.filter((bracket) => bracket.length === 1);
    return single.length < brackets.length ? data.of({ closeBrackets: { ...closeBrackets, brackets: single } }) : [];
  });
}
