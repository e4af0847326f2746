import type { Question } from '../application-host';
import type { FileDialogOptions, FileStep, FolderView } from '../system/file-dialogs';
import { keepKeysFromPage } from './drawn-dialog';
import { drawFileDialog, type FileDialog } from './drawn-file-dialog';
import { type DrawnItem, drawMenu } from './drawn-menu';
import { drawPageDialog, type PageAnswer, type PageDialog, type PageQuestion } from './drawn-page-dialog';
import { drawQuestion } from './drawn-question';

/*
 * Runs in a world of its own beside the page's scripts, which see neither its objects nor
 * inside its dialogs: a question about a permission is answered by the user alone.
 */

/** What the host calls here, by name. */
export interface HiddenWorld {
  ask(id: number, question: Question): Promise<number>;
  /** Closes a question; its answer is then the cancel button. */
  dismiss(id: number): void;
  /**
   * The dialog of a page in a tab; nothing when it was closed from outside. Asked `again`, one that
   * is still there stays as it is, and answers whoever asked first.
   */
  askForPage(view: string, question: PageQuestion, again?: boolean): Promise<PageAnswer | undefined>;
  dismissForPage(view: string): void;
  /** A popup menu over a tab, at a point of its page; answers the place of the chosen entry. */
  popup(view: string, items: DrawnItem[], x: number, y: number): Promise<number | undefined>;
  openFileDialog(options: FileDialogOptions): void;
  /** Shows a folder and waits for what the user does there. */
  fileStep(view: FolderView): Promise<FileStep>;
  closeFileDialog(): void;
  /** A file of the page, handed over by the bridge; it can be taken once. */
  takeFile(number: number): File | undefined;
  hasUnsavedChanges(): boolean;
  copyText(text: string): Promise<void>;
  /** By type: text, or the bytes of a picture in base64. */
  copyContent(content: Record<string, string>): Promise<void>;
  copyImageAt(x: number, y: number): Promise<void>;
}

const questions = new Map<number, () => void>();
const pageDialogs = new Map<string, PageDialog>();
const files = new Map<number, File>();
let fileDialog: FileDialog | undefined;

const world: HiddenWorld = {
  async ask(id, question) {
    const { answer, dismiss } = drawQuestion(question);
    questions.set(id, dismiss);
    return await answer.finally(() => questions.delete(id));
  },
  dismiss(id) {
    questions.get(id)?.();
  },
  async askForPage(view, question, again) {
    const last = pageDialogs.get(view);
    if (again && last?.drawn) return undefined;
    last?.dismiss();
    const dialog = drawPageDialog(view, question);
    pageDialogs.set(view, dialog);
    return await dialog.answer;
  },
  dismissForPage(view) {
    pageDialogs.get(view)?.dismiss();
    pageDialogs.delete(view);
  },
  async popup(view, items, x, y) {
    const place = document.querySelector(`[data-view="${CSS.escape(view)}"]`)?.getBoundingClientRect();
    return await drawMenu(items, (place?.x ?? 0) + x, (place?.y ?? 0) + y);
  },
  openFileDialog(options) {
    fileDialog?.close();
    fileDialog = drawFileDialog(options);
  },
  fileStep: (view) => fileDialog?.step(view) ?? Promise.resolve({ kind: 'cancel' }),
  closeFileDialog() {
    fileDialog?.close();
    fileDialog = undefined;
  },
  takeFile(number) {
    const file = files.get(number);
    files.delete(number);
    return file;
  },
  hasUnsavedChanges() {
    // Not trusted, so the bridge's own listener lets it pass.
    const event = document.createEvent('BeforeUnloadEvent');
    event.initEvent('beforeunload', false, true);
    return !window.dispatchEvent(event) || String(event.returnValue || '') !== '';
  },
  copyText: (text) => navigator.clipboard.writeText(text),
  async copyContent(content) {
    const parts = Object.entries(content).map(([type, data]) => {
      const bytes = type.startsWith('text/') ? data : Uint8Array.from(atob(data), (sign) => sign.charCodeAt(0));
      return [type, new Blob([bytes], { type })];
    });
    if (parts.length > 0) await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(parts))]);
  },
  async copyImageAt(x, y) {
    const image = document.elementsFromPoint(x, y).find((element) => element instanceof HTMLImageElement);
    if (!image) throw new Error('There is no image here');
    const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight);
    canvas.getContext('2d')?.drawImage(image, 0, 0);
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': canvas.convertToBlob({ type: 'image/png' }) })]);
  },
};
Object.assign(globalThis, world);

keepKeysFromPage();
window.addEventListener(
  'host:file',
  (event) => {
    event.stopImmediatePropagation();
    const file = event instanceof InputEvent && event.dataTransfer?.files[0];
    if (file) files.set(Number(event.data), file);
  },
  true,
);
