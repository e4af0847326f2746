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
export function drawFileDialog({ kind, title, filter, places }: FileDialogOptions): FileDialog {
  let view: FolderView = { path: '', entries: [] };
  let shown: Entry[] = [];
  let marked = -1;
  let take = (_step: FileStep): void => undefined;

  const dialog = drawDialog('file-dialog', () => take({ kind: 'cancel' }), keys);
  const path = draw('input', { class: 'field', 'aria-label': 'Path', spellcheck: 'false', autocomplete: 'off' });
  const up = draw('button', { type: 'button', class: 'icon-button', 'aria-label': 'Parent folder' }, drawIcon('up'));
  const list = draw('div', { role: 'listbox', tabindex: '0', 'aria-label': 'Files and folders' });
  const note = draw('span', { class: 'cut', role: 'status' });
  const folderName = draw('input', {
    class: 'field',
    'aria-label': 'Name of the new folder',
    placeholder: 'Folder name',
  });
  const newFolder = drawButton('New folder', 'quiet', () => nameFolder(true));
  const placeRows = places.map((place) => {
    const row = draw('button', { type: 'button', class: 'row' }, draw('span', { class: 'cut' }, place.name));
    row.addEventListener('click', () => take({ kind: 'open', path: place.path }));
    return row;
  });
  folderName.hidden = true;
  dialog.element.setAttribute('aria-label', title);
  dialog.element.append(
    draw('header', {}, draw('h2', {}, title), up, path),
    draw('div', { class: 'columns' }, draw('nav', { 'aria-label': 'Places' }, ...placeRows), list),
    draw(
      'footer',
      {},
      kind === 'folder' && newFolder,
      folderName,
      note,
      drawButton('Cancel', '', () => take({ kind: 'cancel' })),
      drawButton('Open', 'primary', accept),
    ),
  );

  up.addEventListener('click', goUp);
  path.addEventListener('input', () => showEntries());
  list.addEventListener('click', (event) => mark(rowOf(event)));
  list.addEventListener('dblclick', (event) => openEntry(shown[rowOf(event)]));
  list.focus();

  function rowOf(event: Event): number {
    const row = event.target instanceof Element ? event.target.closest('[role="option"]') : null;
    return row ? [...list.children].indexOf(row) : -1;
  }

  function keys(event: KeyboardEvent): void {
    if (event.isComposing) return;
    if (folderName.matches(':focus')) {
      if (event.key === 'Enter') take({ kind: 'make-folder', name: folderName.value });
      if (event.key === 'Escape') nameFolder(false);
      if (event.key === 'Enter' || event.key === 'Escape') event.preventDefault();
    } else if (path.matches(':focus')) {
      if (event.key === 'ArrowDown') list.focus();
      if (event.key === 'ArrowDown') mark(Math.max(marked, 0));
      if (event.key === 'Enter') typed();
      if (event.key === 'Enter' || event.key === 'ArrowDown') event.preventDefault();
    } else if (list.matches(':focus')) {
      listKeys(event);
    }
  }

  function listKeys(event: KeyboardEvent): void {
    const page = Math.max(1, Math.floor(list.clientHeight / (list.firstElementChild?.clientHeight || 28)) - 1);
    const steps: Record<string, number> = {
      ArrowDown: marked + 1,
      ArrowUp: marked - 1,
      PageDown: marked + page,
      PageUp: marked - page,
      Home: 0,
      End: shown.length - 1,
    };
    const to = steps[event.key];
    if (to !== undefined) mark(Math.min(Math.max(to, 0), shown.length - 1));
    else if (event.key === 'Enter' && marked >= 0) openEntry(shown[marked]);
    else if (event.key === 'Enter') accept();
    else if (event.key === 'Backspace') goUp();
    // Typing goes on in the path, which narrows the list.
    else if (event.key.length === 1 && event.key !== ' ' && !event.ctrlKey && !event.metaKey) return path.focus();
    else return;
    event.preventDefault();
  }

  function mark(index: number): void {
    list.children[marked]?.setAttribute('aria-selected', 'false');
    marked = shown[index] ? index : -1;
    const row = list.children[marked];
    row?.setAttribute('aria-selected', 'true');
    row?.scrollIntoView({ block: 'nearest' });
    if (row) list.setAttribute('aria-activedescendant', row.id);
    else list.removeAttribute('aria-activedescendant');
  }

  function openEntry(entry: Entry | undefined): void {
    if (entry) take({ kind: entry.folder ? 'open' : 'choose', path: entry.path });
  }

  /** The button takes the marked entry; a folder dialog without one takes the folder it shows. */
  function accept(): void {
    const entry = shown[marked];
    if (entry) take({ kind: entry.folder && kind === 'file' ? 'open' : 'choose', path: entry.path });
    else typed();
  }

  /** A typed folder is opened first and chosen when it is shown already. */
  function typed(): void {
    const same = trimmed(path.value) === trimmed(view.path);
    take({ kind: same ? 'choose' : 'open', path: path.value });
  }

  function goUp(): void {
    if (view.parent) take({ kind: 'open', path: view.parent });
  }

  function nameFolder(asked: boolean): void {
    folderName.hidden = !asked;
    newFolder.hidden = asked;
    folderName.value = '';
    (asked ? folderName : list).focus();
  }

  function showEntries(): void {
    const prefix = withEnd(view.path);
    const wanted = path.value.startsWith(prefix) ? path.value.slice(prefix.length).toLowerCase() : '';
    const matches = view.entries.filter(({ name }) =>
      wanted ? name.toLowerCase().startsWith(wanted) : !name.startsWith('.'),
    );
    shown = matches.slice(0, MOST_ROWS);
    marked = -1;
    const rows = shown.map((entry, index) =>
      draw(
        'div',
        { class: 'row', role: 'option', id: `entry-${index}`, 'aria-selected': 'false' },
        drawIcon(entry.folder ? 'folder' : 'file'),
        draw('span', { class: 'cut' }, entry.name),
      ),
    );
    const nothing = kind === 'folder' ? 'No folders here' : `No ${filter ? `“${filter}” files` : 'files'} here`;
    list.replaceChildren(...(rows.length > 0 ? rows : [draw('p', { class: 'empty' }, nothing)]));
    if (wanted && shown.length > 0) mark(0);
  }

  return {
    step(next) {
      const moved = next.path !== view.path;
      view = next;
      if (moved) {
        nameFolder(false);
        path.value = withEnd(view.path);
        up.disabled = !view.parent;
        placeRows.forEach((row, index) => {
          row.toggleAttribute('aria-current', places[index]?.path === view.path);
        });
        showEntries();
        list.scrollTop = 0;
      }
      note.textContent = view.problem ?? (kind === 'file' && filter ? filter : '');
      note.classList.toggle('problem', view.problem !== undefined);
      return new Promise((resolve) => (take = resolve));
    },
    close: dialog.close,
  };
}

const separatorOf = (path: string) => (path.includes('\\') && !path.includes('/') ? '\\' : '/');
const trimmed = (path: string) => path.trim().replace(/(?<=.)[\\/]+$/, '');
function withEnd(path: string): string {
  const separator = separatorOf(path);
  return path.endsWith(separator) ? path : path + separator;
}
