import type { FileDialogOptions, FileStep, FolderView } from '../system/file-dialogs';
import { draw, drawButton, drawDialog } from './drawn-dialog';

export interface FileDialog {
  step(view: FolderView): Promise<FileStep>;
  close(): void;
}
type Entry = FolderView['entries'][number];

/** More rows than anyone reads; typing finds the others. */
const MOST_ROWS = 1000;

const ICONS = {
  folder:
    'M20 20a2 2 0 0 0 2-2V8a2 2 0 0 0-2-2h-7.9a2 2 0 0 1-1.69-.9L9.6 3.9A2 2 0 0 0 7.93 3H4a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2Z',
  file: 'M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.704.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2zM14 2v5a1 1 0 0 0 1 1h5',
  up: 'm5 12l7-7l7 7m-7 7V5',
};

function drawIcon(name: keyof typeof ICONS): SVGElement {
  const icon = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
  const path = document.createElementNS('http://www.w3.org/2000/svg', 'path');
  icon.setAttribute('class', 'icon');
  icon.setAttribute('viewBox', '0 0 24 24');
  icon.setAttribute('aria-hidden', 'true');
  path.setAttribute('d', ICONS[name]);
  icon.append(path);
  return icon;
}

/** Chooses a file or folder by keys, pointer or typed path; the host reads the folders. */
export function drawFileDialog({ kind, multiple, title, filter, places }: FileDialogOptions): FileDialog {
  let view: FolderView = { path: '', entries: [] };
  /** The folder in the path field, as it is written there, that the list shows. */
  let listed = '';
  /** The one that was asked for while typing. */
  let asked: string | undefined;
  let shown: Entry[] = [];
  let marked = -1;
  /** Rows that are chosen together with the marked one. */
  const also = new Set<number>();
  /** Tells the host the next step; absent while it reads a folder. */
  let take: ((step: FileStep) => void) | undefined;
  /** What the user did meanwhile, which is meant for the folder that comes. */
  const early: (() => void)[] = [];

  const dialog = drawDialog('file-dialog', cancel, keys);
  const path = draw('input', { class: 'field', 'aria-label': 'Path', spellcheck: 'false', autocomplete: 'off' });
  const up = draw('button', { type: 'button', class: 'icon-button', 'aria-label': 'Parent folder' }, drawIcon('up'));
  const list = draw('div', { role: 'listbox', tabindex: '0', 'aria-label': 'Files and folders' });
  const note = draw('span', { class: 'cut', role: 'status' });
  const name = draw('input', { class: 'field', 'aria-label': 'Name of the new folder', placeholder: 'Folder name' });
  const newFolder = drawButton('New folder', 'quiet', () => {
    // From here on keys are for its name.
    list.focus();
    whenRead(() => nameFolder(true));
  });
  const go = drawButton('Open', 'primary', () => whenRead(() => (name.hidden ? accept() : makeFolder())));
  const placeRows = places.map((place) => {
    const row = draw('button', { type: 'button', class: 'row' }, draw('span', { class: 'cut' }, place.name));
    row.addEventListener('click', () => whenRead(() => tell({ kind: 'open', path: place.path })));
    return row;
  });
  name.hidden = true;
  dialog.element.setAttribute('aria-label', title);
  dialog.element.append(
    draw('header', {}, draw('h2', {}, title), up, path),
    draw('div', { class: 'columns' }, draw('nav', { 'aria-label': 'Places' }, ...placeRows), list),
    draw('footer', {}, kind === 'folder' && newFolder, name, note, drawButton('Cancel', '', cancel), go),
  );

  up.addEventListener('click', () => whenRead(goUp));
  path.addEventListener('input', followTyping);
  if (multiple) list.setAttribute('aria-multiselectable', 'true');
  list.addEventListener('click', (event) => {
    const row = rowOf(event);
    if (multiple && row >= 0 && event.shiftKey) markTo(row);
    else if (multiple && row >= 0 && (event.ctrlKey || event.metaKey)) toggle(row);
    else mark(row);
  });
  list.addEventListener('dblclick', (event) => {
    const entry = shown[rowOf(event)];
    whenRead(() => openEntry(entry));
  });
  list.focus();

  function whenRead(act: () => void): void {
    if (take) act();
    else early.push(act);
  }

  function catchUp(): void {
    while (take && early.length > 0) early.shift()?.();
  }

  function tell(step: FileStep): void {
    take?.(step);
    take = undefined;
  }

  function cancel(): void {
    early.length = 0;
    whenRead(() => tell({ kind: 'cancel' }));
  }

  function rowOf(event: Event): number {
    const row = event.target instanceof Element ? event.target.closest('[role="option"]') : null;
    return row ? [...list.children].indexOf(row) : -1;
  }

  function keys(event: KeyboardEvent): void {
    if (event.isComposing) return;
    if (take || !isForNext(event)) {
      if (pressKey(event)) event.preventDefault();
      return;
    }
    event.preventDefault();
    early.push(() => {
      if (pressKey(event)) return;
      if (event.key === 'Backspace') document.execCommand('delete');
      else if (event.key.length === 1) document.execCommand('insertText', false, event.key);
    });
  }

  /** Of a key that is pressed while a folder is being read. */
  function isForNext({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
    if (ctrlKey || metaKey || altKey) return false;
    const inPath = path.matches(':focus');
    // These press a button.
    if (/^(Enter| )$/.test(key) && !inPath && !list.matches(':focus') && !name.matches(':focus')) return false;
    // While the list follows what is typed, the path takes letters at once.
    const typing = inPath && asked !== undefined && early.length === 0;
    return /^(Enter|Arrow(Up|Down))$/.test(key) || (!typing && /^(.|Backspace|Page.+|Home|End)$/u.test(key));
  }

  function pressKey(event: KeyboardEvent): boolean {
    const field = [name, path].find((input) => input.matches(':focus'));
    return field === name ? nameKey(event.key) : field === path ? pathKey(event) : listKey(event);
  }

  function nameKey(key: string): boolean {
    if (key === 'Enter') makeFolder();
    if (key === 'Escape') nameFolder(false);
    return key === 'Enter' || key === 'Escape';
  }

  function pathKey({ key, shiftKey }: KeyboardEvent): boolean {
    if (key === 'Enter') accept();
    if (key === 'ArrowDown' || key === 'ArrowUp') step(key === 'ArrowDown' ? 1 : -1, shiftKey);
    return key === 'Enter' || key === 'ArrowDown' || key === 'ArrowUp';
  }

  /** Buttons keep the keys that press them; typing goes on in the path, which narrows the list. */
  function listKey(event: KeyboardEvent): boolean {
    const { key } = event;
    const inList = list.matches(':focus');
    const page = Math.max(1, Math.floor(list.clientHeight / (list.firstElementChild?.clientHeight || 1)) - 1);
    const steps: Record<string, number> = {
      ArrowDown: 1,
      ArrowUp: -1,
      PageDown: page,
      PageUp: -page,
      Home: -shown.length,
      End: shown.length,
    };
    if (steps[key]) {
      list.focus();
      step(steps[key], event.shiftKey);
    } else if (key === 'Enter' && inList) {
      if (shown[marked] && also.size === 0) openEntry(shown[marked]);
      else accept();
    } else if (key === 'Backspace') {
      goUp();
    } else {
      if (key.length === 1 && key !== ' ' && !event.ctrlKey && !event.metaKey) {
        path.focus();
        // The beginning of a path of its own.
        if (key === '/' || key === '~') path.select();
      }
      return false;
    }
    return true;
  }

  function step(by: number, further: boolean): void {
    const from = marked < 0 && by > 0 ? -1 : marked;
    const to = Math.min(Math.max(from + by, 0), shown.length - 1);
    if (multiple && further && marked >= 0) markTo(to);
    else mark(to);
  }

  /** The chosen rows stay, and this one comes to them or leaves them. */
  function toggle(index: number): void {
    const chosen = new Set([...also, marked]);
    if (!chosen.delete(index)) chosen.add(index);
    const [first = -1, ...others] = [...chosen].filter((row) => row >= 0).reverse();
    mark(first);
    others.forEach(markAlso);
  }

  /** All from the marked row to this one. */
  function markTo(index: number): void {
    const rows = [...also, marked, index].filter((row) => row >= 0);
    const [from, to] = [Math.min(...rows), Math.max(...rows)];
    mark(index);
    for (let row = from; row <= to; row++) if (row !== index) markAlso(row);
  }

  function markAlso(row: number): void {
    also.add(row);
    list.children[row]?.setAttribute('aria-selected', 'true');
  }

  function mark(index: number): void {
    for (const row of [marked, ...also]) list.children[row]?.setAttribute('aria-selected', 'false');
    also.clear();
    marked = shown[index] ? index : -1;
    const row = list.children[marked];
    row?.setAttribute('aria-selected', 'true');
    row?.scrollIntoView({ block: 'nearest' });
    if (row) list.setAttribute('aria-activedescendant', row.id);
    else list.removeAttribute('aria-activedescendant');
  }

  function openEntry(entry: Entry | undefined): void {
    if (entry) tell({ kind: entry.folder ? 'open' : 'choose', path: entry.path });
  }

  /** Takes what is marked; a typed path that names no entry counts by itself, a bare folder as the choice. */
  function accept(): void {
    const entry = shown[marked];
    const rows = [marked, ...also].sort((a, b) => a - b);
    const [first, ...others] = rows.flatMap((row) => (shown[row]?.folder === false ? [shown[row].path] : []));
    if (first && others.length > 0) tell({ kind: 'choose', path: first, also: others });
    else if (entry && path.matches(':focus')) openEntry(entry);
    else if (entry) tell({ kind: entry.folder && kind === 'file' ? 'open' : 'choose', path: entry.path });
    else tell({ kind: path.value === listed ? 'choose' : 'open', path: path.value.trimEnd() });
  }

  function goUp(): void {
    if (view.parent) tell({ kind: 'open', path: view.parent });
  }

  function nameFolder(asked: boolean): void {
    name.hidden = !asked;
    newFolder.hidden = asked;
    go.textContent = asked ? 'Create folder' : 'Open';
    name.value = '';
    (asked ? name : list).focus();
  }

  function makeFolder(): void {
    tell({ kind: 'make-folder', name: name.value });
  }

  /** The list shows what the typed path could mean. */
  function followTyping(): void {
    if (!take) return;
    const folder = folderPart(path.value);
    if (folder === listed) return showEntries(path.value.slice(folder.length));
    asked = folder;
    tell({ kind: 'open', path: folder });
  }

  function showEntries(beginning: string): void {
    // On disk an accent may be a sign of its own.
    const wanted = beginning.normalize().toLowerCase();
    const matches = view.entries.filter((entry) =>
      wanted ? entry.name.normalize().toLowerCase().startsWith(wanted) : !entry.name.startsWith('.'),
    );
    shown = matches.slice(0, MOST_ROWS);
    marked = -1;
    also.clear();
    const rows = shown.map((entry, index) =>
      draw(
        'div',
        { class: 'row', role: 'option', id: `entry-${index}`, 'aria-selected': 'false' },
        drawIcon(entry.folder ? 'folder' : 'file'),
        draw('span', { class: 'cut' }, entry.name),
      ),
    );
    const nothing = kind === 'folder' ? 'No folders here' : 'No such files here';
    const empty = draw('p', { class: 'empty' }, view.problem ? '' : nothing);
    list.replaceChildren(...(rows.length > 0 ? rows : [empty]));
    list.scrollTop = 0;
    // Folders come first, and letter case doesn't count, but a whole name means one entry.
    const exact = shown.findIndex((entry) => entry.name.normalize() === beginning.normalize());
    if (wanted) mark(Math.max(0, exact));
  }

  function show(next: FolderView): void {
    note.textContent = next.problem ?? filter ?? '';
    note.classList.toggle('problem', next.problem !== undefined);
    if (asked !== undefined) {
      listed = asked;
      view = next.problem ? { ...next, entries: [] } : next;
    } else if (next.problem) {
      return;
    } else {
      if (next.path !== view.path) nameFolder(false);
      view = next;
      path.value = withSeparator(view.path);
      listed = path.value;
    }
    up.disabled = !view.parent;
    placeRows.forEach((row, index) => {
      row.toggleAttribute('aria-current', places[index]?.path === view.path);
    });
    showEntries(path.value.slice(listed.length));
  }

  return {
    step(next) {
      show(next);
      const typedOn = asked !== undefined && asked !== folderPart(path.value);
      asked = undefined;
      return new Promise((resolve) => {
        take = resolve;
        if (typedOn) followTyping();
        catchUp();
      });
    },
    close: () => dialog.close(),
  };
}

/** Up to and with the last separator. */
const folderPart = (path: string) => /^.*[\\/]/.exec(path)?.[0] ?? '';
const withSeparator = (path: string) => {
  const separator = path.includes('\\') ? '\\' : '/';
  return path.endsWith(separator) ? path : path + separator;
};
