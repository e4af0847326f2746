/** Gives an editor the keyboard where one wrote last, else behind what stands there. */
export function writeOn(editor: HTMLElement) {
  const selection = getSelection();
  const hadCaret = editor.contains(selection?.anchorNode ?? null);
  editor.focus({ preventScroll: true });
  if (hadCaret || editor instanceof HTMLTextAreaElement) return;
  // Else the caret stands before a draft.
  selection?.selectAllChildren(editor.lastElementChild ?? editor);
  selection?.collapseToEnd();
}
