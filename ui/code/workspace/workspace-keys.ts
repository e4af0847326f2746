import { shortcut } from '@varnok/desktop/shared/shortcuts';
import { desktop } from '@varnok/shell/bridge';
import { closeLastOpened } from './closing-keys';

export interface WorkspaceKeys {
  /** Absent while no tab is shown that could be closed. */
  closeTab?: () => void;
  /** Absent while no folder is open. */
  toggleTerminal?: () => void;
  /** Absent while no canvas is in front. */
  toggleCanvas?: () => void;
  /** Takes the conversation away that lies over a canvas. */
  closeChat: () => void;
  toggleSidebar: () => void;
  navigate: (step: -1 | 1) => void;
}

const TEXT_FIELDS = 'input, textarea, select, [contenteditable]:not([contenteditable="false"]), .term-screen';
const MODAL = 'dialog[open]:modal, [aria-modal="true"]';

/** The chords that mean the same anywhere in the workspace. Text fields keep theirs. */
export function handleWorkspaceKeys(event: KeyboardEvent, keys: WorkspaceKeys) {
  if (event.isComposing || event.defaultPrevented) return;
  const action = shortcut(event, desktop.platform === 'darwin');
  if (action === 'closeTab') {
    if (!keys.closeTab || event.repeat || hasModal()) return;
    event.preventDefault();
    leaveField();
    keys.closeTab();
    return;
  }
  if (action === 'toggleTerminal' && keys.toggleTerminal) {
    event.preventDefault();
    keys.toggleTerminal();
    return;
  }
  if (event.key === 'Escape' && !hasModal()) {
    if (closeLastOpened()) event.preventDefault();
    else keys.closeChat();
    return;
  }
  // The texts of a design lie in trees of their own.
  const [target] = event.composedPath();
  if (target instanceof Element && target.closest(TEXT_FIELDS)) return;
  if (isSelectAll(event) && !hasModal() && selectContent(event.target)) {
    event.preventDefault();
    return;
  }
  const step = stepOf(event);
  const act =
    action === 'toggleCanvas'
      ? keys.toggleCanvas
      : action === 'toggleSidebar'
        ? keys.toggleSidebar
        : step && (() => keys.navigate(step));
  if (!act) return;
  event.preventDefault();
  act();
}

/** What is typed on a page of the side panel is taken when its field is left. The keyboard stays in the panel. */
function leaveField() {
  const panel = document.activeElement?.closest('.side-panel-page')?.closest('.side-panel');
  panel?.querySelector<HTMLElement>('[role="tab"][aria-selected="true"]')?.focus({ preventScroll: true });
}

function isSelectAll({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean {
  const command = desktop.platform === 'darwin' ? metaKey : ctrlKey;
  return command && !altKey && !shiftKey && key.toLowerCase() === 'a';
}

/** What is read beside the focus: a page of the side panel, else the conversation. */
function selectContent(target: EventTarget | null): boolean {
  const element = target instanceof Element ? target : undefined;
  // A canvas selects its own things.
  if (element?.closest('.cv-root')) return false;
  const page = element?.closest('.side-panel-page');
  const content = page ?? document.querySelector('.code .turns');
  if (content) document.getSelection()?.selectAllChildren(content);
  return content !== null;
}

function stepOf({ altKey, ctrlKey, metaKey, key }: KeyboardEvent): -1 | 1 | undefined {
  if (!altKey || ctrlKey || metaKey) return undefined;
  return key === 'ArrowLeft' ? -1 : key === 'ArrowRight' ? 1 : undefined;
}

export function hasModal(): boolean {
  return [...document.querySelectorAll(MODAL)].some((element) => element.checkVisibility());
}
