import type { FileChoice } from '../application-host';
import type { Session } from '../chromium/devtools-pipe';
import type { CallWorld } from '../window/call-hidden-world';
import type { PageAnswer, PageQuestion } from '../window/drawn-page-dialog';

export interface WidgetOptions {
  /** Id of the tab in the interface. */
  view: string;
  hiddenWorld: CallWorld;
}
export interface ViewWidgets {
  /** Whether a dialog is open, which may hold the page up. */
  readonly asking: boolean;
  /** Draws an open dialog again where the interface has lost it. */
  redraw(): void;
  /** A question of our own about the page. Nothing is answered while a dialog is open, or once this one is dropped. */
  ask(question: PageQuestion): Promise<PageAnswer | undefined>;
  /** Closes an open dialog as if the user had refused. */
  drop(): void;
}

interface OpenDialog {
  question: PageQuestion;
  answer: (answer?: PageAnswer) => void;
}

/** What a page opens outside its picture: dialogs and file choosers. Lists and pickers go by the watcher. */
export function viewWidgets(page: Session, { view, hiddenWorld }: WidgetOptions): ViewWidgets {
  let open: OpenDialog | undefined;

  async function draw(dialog: OpenDialog, again = false): Promise<void> {
    open = dialog;
    const answer = await hiddenWorld('askForPage', view, dialog.question, again).catch(() => undefined);
    // An agent may have been first.
    if (answer && open === dialog) dialog.answer(answer);
  }
  function close(): void {
    open = undefined;
    hiddenWorld('dismissForPage', view).catch(() => undefined);
  }
  page.on('Page.javascriptDialogOpening', ({ type, url, message, defaultPrompt }) => {
    open?.answer();
    void draw({
      question: { type, site: siteOf(url), message, text: defaultPrompt ?? '' },
      answer({ accept, texts: [promptText] } = { accept: false, texts: [] }) {
        // A page that has gone tells of no end.
        page.send('Page.handleJavaScriptDialog', { accept, promptText }).catch(close);
      },
    });
  });
  page.on('Page.javascriptDialogClosed', close);

  return {
    get asking() {
      return open !== undefined;
    },
    redraw() {
      if (open) void draw(open, true);
    },
    ask: (question) =>
      new Promise((resolve) => {
        if (open) return resolve(undefined);
        const answer = (given?: PageAnswer) => {
          close();
          resolve(given);
        };
        void draw({ question, answer });
      }),
    drop: () => open?.answer(),
  };
}

/** Whose words a dialog holds. */
export const siteOf = (url: string): string => (URL.canParse(url) && new URL(url).host) || 'This page';

/** Also needed for each frame that has a process of its own. */
export async function answerFileChoosers(
  frame: Session,
  chooseFiles: (choice: FileChoice) => Promise<string[]>,
): Promise<void> {
  frame.on('Page.fileChooserOpened', ({ mode, backendNodeId }) => {
    if (backendNodeId === undefined) return;
    const choose = async () => {
      const { node } = await frame.send('DOM.describeNode', { backendNodeId });
      const attribute = (name: string) =>
        node.attributes?.find((_value, at, all) => at % 2 === 1 && all[at - 1] === name);
      const files = await chooseFiles({
        kind: attribute('webkitdirectory') === undefined ? 'file' : 'folder',
        multiple: mode === 'selectMultiple',
        filter: filterOf(attribute('accept') ?? ''),
      });
      if (files.length > 0) await frame.send('DOM.setFileInputFiles', { files, backendNodeId });
    };
    // The page may have gone meanwhile.
    choose().catch(() => undefined);
  });
  await frame.send('Page.setInterceptFileChooserDialog', { enabled: true });
}

const PICTURES = ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'avif', 'bmp'];

/** Only what is named by endings, or pictures; with any other type every file can be chosen. */
function filterOf(accepted: string): FileChoice['filter'] {
  const types = accepted.split(',').map((type) => type.trim().toLowerCase());
  const extensions = types.flatMap((type) => {
    if (type === 'image/*') return PICTURES;
    return type.startsWith('.') ? [type.slice(1)] : [''];
  });
  return extensions.includes('') ? undefined : { name: types.join(', '), extensions };
}
