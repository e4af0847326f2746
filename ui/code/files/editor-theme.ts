import { HighlightStyle } from '@codemirror/language';
import { EditorView } from '@codemirror/view';
import { tags } from '@lezer/highlight';

/** The editor in the workspace's colours. */
export const codeEditorTheme = EditorView.theme({
  '&': { height: '100%', backgroundColor: 'var(--ground)', color: 'var(--ink)', fontSize: '12.5px' },
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': { fontFamily: 'var(--font-code)', lineHeight: '1.65', wordSpacing: 'normal' },
  '.cm-content': { padding: '6px 0 40px', caretColor: 'var(--ink)' },
  '.cm-line': { padding: '0 var(--space-4) 0 0' },
  '.cm-cursor, .cm-dropCursor': { borderLeftColor: 'var(--ink)' },
  '.cm-activeLine': { backgroundColor: 'light-dark(rgb(0 0 0 / 3.5%), rgb(255 255 255 / 3.5%))' },

  '.cm-gutters': { border: '0', backgroundColor: 'var(--ground)', color: 'var(--ink-faint)' },
  '.cm-lineNumbers .cm-gutterElement': { minWidth: '40px', padding: '0 0 0 8px' },
  '.cm-activeLineGutter': { backgroundColor: 'transparent', color: 'var(--ink)' },
  // Signs to fold with show only to whoever is near them.
  '.cm-foldGutter .cm-gutterElement': { width: '24px', textAlign: 'center', opacity: '0', cursor: 'pointer' },
  '.cm-gutters:hover .cm-foldGutter .cm-gutterElement': { opacity: '1' },
  '.cm-foldPlaceholder': {
    margin: '0 4px',
    padding: '0 5px',
    border: '0',
    borderRadius: '3px',
    backgroundColor: 'var(--fill-strong)',
    color: 'var(--ink-quiet)',
  },

  '&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground, .cm-selectionBackground': {
    backgroundColor: 'var(--selection)',
  },
  '.cm-selectionMatch': { backgroundColor: 'var(--fill-strong)' },
  '.cm-searchMatch': { borderRadius: '2px', backgroundColor: 'var(--found)' },
  '.cm-searchMatch.cm-searchMatch-selected': { backgroundColor: 'var(--found-now)', color: '#1b1b1b' },
  '.cm-searchMatch.cm-searchMatch-selected *': { color: 'inherit' },
  '&.cm-focused .cm-matchingBracket': { outline: '1px solid var(--line-strong)', backgroundColor: 'transparent' },
  '&.cm-focused .cm-nonmatchingBracket': { backgroundColor: 'var(--removed-fill)' },

  '.cm-panels': { border: '0', backgroundColor: 'var(--ground)', color: 'var(--ink)' },
  '.cm-panels-top': { borderBottom: '1px solid var(--line)' },
  '.cm-tooltip': {
    border: '1px solid var(--line)',
    borderRadius: 'var(--corner)',
    backgroundColor: 'var(--raised)',
    boxShadow: 'var(--shadow-menu)',
    overflow: 'hidden',
  },
  '.cm-tooltip-autocomplete > ul': { fontFamily: 'var(--font-code)' },
  '.cm-tooltip-autocomplete > ul > li': { padding: '2px 8px' },
  '.cm-tooltip-autocomplete ul li[aria-selected]': { backgroundColor: 'var(--fill-strong)', color: 'var(--ink)' },
});

export const codeHighlightStyle = HighlightStyle.define([
  { tag: [tags.keyword, tags.controlKeyword, tags.moduleKeyword, tags.operatorKeyword], color: 'var(--code-word)' },
  { tag: [tags.string, tags.special(tags.string), tags.regexp], color: 'var(--code-text)' },
  { tag: tags.comment, color: 'var(--code-note)', fontStyle: 'italic' },
  { tag: [tags.function(tags.variableName), tags.function(tags.propertyName)], color: 'var(--code-call)' },
  { tag: [tags.number, tags.bool, tags.null, tags.atom], color: 'var(--code-value)' },
  { tag: [tags.typeName, tags.className, tags.namespace], color: 'var(--code-type)' },
  { tag: [tags.propertyName, tags.attributeName], color: 'var(--code-name)' },
  { tag: tags.tagName, color: 'var(--code-tag)' },
  { tag: tags.heading, fontWeight: '600' },
  { tag: [tags.link, tags.url], textDecoration: 'underline' },
  { tag: tags.emphasis, fontStyle: 'italic' },
  { tag: tags.strong, fontWeight: '600' },
  { tag: tags.invalid, color: '#d0453c' },
]);
