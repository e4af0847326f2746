import { acceptCompletion, autocompletion } from '@codemirror/autocomplete';
import { indentWithTab } from '@codemirror/commands';
import { indentUnit, LanguageDescription, syntaxHighlighting } from '@codemirror/language';
import { languages } from '@codemirror/language-data';
import { Compartment, EditorState, Transaction } from '@codemirror/state';
import { keymap } from '@codemirror/view';
import { desktop } from '@varnok/shell/bridge';
import { DelayedStatus, Skeleton } from '@varnok/shell/kit/loading';
import { basicSetup, EditorView } from 'codemirror';
import { type Ref, useContext, useEffect, useImperativeHandle, useRef, useState } from 'react';
import { quotesInTexts, quotesOneByOne, tagsAsTyped } from './as-typed';
import { takeIn } from './edited-text';
import { codeEditorTheme, codeHighlightStyle } from './editor-theme';
import { findPanel } from './find-panel';
import { indentUnitOf } from './indent-unit';
import { unhurriedLanguage } from './large-code';
import { leaveEditor, returnToEditor, showPlace } from './left-editors';
import { fromDisk, othersWords } from './own-undo';
import { PageKeyboard } from './page-keyboard';
import { tabThrough } from './tab-through';
import { TextDecision } from './text-decision';
import { openText, readFailure, type TextSync, type TextSyncState } from './text-sync';
import { isProse } from './viewer-kinds';
import './text-editor.css';

interface SelectedLines {
  /** "lines 3–5", counted from 1. */
  place: string;
  text: string;
}

export interface TextFileEditorHandle {
  /** What the user has selected, when that is whole lines or several. */
  selectedLines: () => SelectedLines | undefined;
}

interface TextFileEditorProps {
  ref?: Ref<TextFileEditorHandle>;
  file: string;
  name: string;
  /** Its tab is in front. */
  active: boolean;
  /** The file lies in an archive: what is typed would be lost with the copy. */
  readOnly?: boolean;
  /** To be shown, counted from 1. */
  wantedLine?: number;
  onLineShown?: () => void;
  /** The tab closes, and the text could not be saved; it is kept. */
  onUnsaved: (name: string) => void;
  /** The user let go of a text that has no file any more. */
  onDiscarded: () => void;
}

/** In a line. With more it would hold up every key once it is wrapped: a page without line ends. */
const MOST_TAGS = 300;
const isWrapped = (name: string, text: string) =>
  isProse(name) && text.split('\n').every((line) => line.split('<').length <= MOST_TAGS);

/** Edits a text file in its place. It saves itself, and takes in what others write meanwhile. */
export function TextFileEditor(props: TextFileEditorProps) {
  const { ref, file, name, active, readOnly = false, wantedLine, onLineShown, onUnsaved, onDiscarded } = props;
  const takesKeyboard = useContext(PageKeyboard);
  const place = useRef<HTMLDivElement>(null);
  const editor = useRef<EditorView>(undefined);
  const [sync, setSync] = useState<TextSync>();
  const [state, setState] = useState<TextSyncState>();
  const [error, setError] = useState<string>();
  useImperativeHandle(ref, () => ({ selectedLines: () => editor.current && selectedLines(editor.current.state) }), []);
  const latest = useRef({ name, onUnsaved });
  useEffect(() => {
    latest.current = { name, onUnsaved };
  });

  useEffect(() => {
    let isGone = false;
    let text: TextSync | undefined;
    const open = async () => {
      text = await openText({
        file,
        files: desktop.files,
        changed: (next) => isGone || setState(next),
        change: (changes, { canUndo }) =>
          editor.current?.dispatch({
            ...takeIn(editor.current.state, changes),
            annotations: [fromDisk.of(true), Transaction.addToHistory.of(canUndo)],
          }),
      });
      if (isGone || !place.current) return void text.close();
      editor.current = createEditor(place.current, text, { file, name, readOnly });
      setSync(text);
      setError(undefined);
    };
    let opening = Promise.resolve();
    /** A file that could not be opened may have come back. */
    const look = () => {
      opening = opening
        .then(async () => {
          if (text) void text.look();
          else if (!isGone) await open();
        })
        .catch((reason: unknown) => {
          if (!isGone) setError(readFailure(reason));
        });
    };
    look();
    const stopWatch = desktop.files.watch(file, look);
    return () => {
      isGone = true;
      stopWatch();
      const closing = text?.close();
      if (editor.current) leaveEditor(file, editor.current);
      editor.current?.destroy();
      editor.current = undefined;
      void closing?.then((isSaved) => isSaved || latest.current.onUnsaved(latest.current.name));
    };
  }, [file, name, readOnly]);

  useEffect(() => {
    const view = editor.current;
    if (!active || !sync || !view) return;
    showPlace(view);
    if (takesKeyboard()) view.focus();
  }, [active, sync, takesKeyboard]);

  useEffect(() => {
    const view = editor.current;
    if (!active || !sync || !view || wantedLine === undefined) return;
    const { doc } = view.state;
    const { from } = doc.line(Math.min(Math.max(1, wantedLine), doc.lines));
    view.dispatch({ selection: { anchor: from }, effects: EditorView.scrollIntoView(from, { y: 'center' }) });
    // The tab may have been in front already.
    view.focus();
    onLineShown?.();
  }, [active, sync, wantedLine, onLineShown]);

  const isLoading = !sync && error === undefined;
  return (
    <div className="text-editor">
      {error !== undefined && (
        <p className="file-note" role="alert">
          {error}
        </p>
      )}
      {sync && state && (
        <TextDecision sync={sync} state={state} goOn={() => editor.current?.focus()} onDiscarded={onDiscarded} />
      )}
      {isLoading && <Skeleton className="file-skeleton" label={`Opening ${name}`} shape="lines" rows={8} />}
      <div ref={place} className="text-editor-place" hidden={!sync} />
      {state?.isSaving && <DelayedStatus className="text-editor-state">Saving…</DelayedStatus>}
    </div>
  );
}

function createEditor(
  parent: HTMLElement,
  sync: TextSync,
  { file, name, readOnly }: { file: string; name: string; readOnly: boolean },
): EditorView {
  const language = new Compartment();
  const unit = indentUnitOf(name, sync.text);
  const view = returnToEditor(parent, file, sync.text, [
    // Before the standard keys, one of which would take it.
    keymap.of([{ key: 'Mod-s', run: () => (void sync.save(), true), stopPropagation: true, preventDefault: true }]),
    quotesInTexts,
    tagsAsTyped,
    tabThrough,
    basicSetup,
    // Enter ends the line and Tab indents it; they take a suggestion only once it was chosen.
    // Else `import re` would become `import repr`.
    autocompletion({ selectOnOpen: false }),
    keymap.of([{ key: 'Tab', run: acceptCompletion }, indentWithTab]),
    unit === undefined ? [] : indentUnit.of(unit),
    isWrapped(name, sync.text) ? EditorView.lineWrapping : [],
    findPanel,
    EditorState.allowMultipleSelections.of(true),
    EditorState.readOnly.of(readOnly),
    syntaxHighlighting(codeHighlightStyle),
    codeEditorTheme,
    language.of([]),
    EditorView.contentAttributes.of({ 'aria-label': name }),
    othersWords,
    EditorView.updateListener.of(({ transactions }) => {
      for (const transaction of transactions) {
        if (transaction.docChanged && !transaction.annotation(fromDisk)) sync.edited(transaction.changes);
      }
    }),
  ]);
  void LanguageDescription.matchFilename(languages, name)
    ?.load()
    // A text without colours is still a text.
    .then((support) => {
      const own = [quotesOneByOne(view.state, support.language), unhurriedLanguage(support)];
      view.dispatch({ effects: language.reconfigure(own) });
    })
    .catch(() => undefined);
  return view;
}

/** A word alone is rather what somebody searched for. */
function selectedLines({ doc, selection }: EditorState): SelectedLines | undefined {
  const { from, to, empty } = selection.main;
  // Up to the beginning of a line is up to the end of the one before.
  const [first, last] = [doc.lineAt(from), doc.lineAt(Math.max(from, to - 1))];
  const text = doc.sliceString(from, to);
  if (first.number < last.number) return { place: `lines ${first.number}–${last.number}`, text };
  const isWhole = !empty && text.trim() === first.text.trim();
  return isWhole ? { place: `line ${first.number}`, text } : undefined;
}
