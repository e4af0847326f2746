import { closeBenchBrowser } from './bench-page';
import { measureBridge } from './bridge';
import { measureBrowserTab } from './browser-tab';
import { measureCanvasEngine } from './canvas-engine';
import { measureCanvasPanels } from './canvas-panels';
import { measureCanvasRender } from './canvas-render';
import { measureCanvasReviews } from './canvas-reviews';
import { type GestureName, measureCanvasStage } from './canvas-stage';
import { measureCanvasTools } from './canvas-tools';
import { measureChatComposer, measureHistory } from './chat-page';
import { measureChatStart, measureChatWords, measureDocument } from './chat-service';
import { measureChatThread } from './chat-thread';
import { interruptSessions, openLongSession, streamText } from './code-host';
import { measureComputerUse } from './computer-use';
import { measureCreate } from './create';
import { measureCreateRun } from './create-run';
import { measureEntryBundle } from './entry-bundle';
import { closeApplication, measureComposer, measureMenusOfChat } from './in-application';
import { measureKills } from './kills';
import { measureLargeFile } from './large-file';
import { measureGrowth, measureLongThread } from './long-thread';
import { atLeast, atMost, type Figure, note, printFigure, printHead } from './measure';
import { measurePictureMarks } from './picture-marks';
import { measureSearch } from './search';
import { measureStartUp } from './start-up';
import { measureTerminal } from './terminal';
import { measureFiles, measureSheets } from './viewers';
import { measureWorkingShape } from './working-shape';
import { measureExpanding, measureWorkspace } from './workspace';

/** Milliseconds, at 60 a second. */
const FRAME = 1000 / 60;
/** What a key press may cost to be seen in the next frame: the browser needs the other half. */
const KEY = FRAME / 2;

/** Event to picture, by the same gesture on a whiteboard that people know. */
const STAGE_LIMITS: Readonly<Record<GestureName, number>> = {
  'pan, all in view': 1,
  'pan at 100 %': 1,
  'zoom, all in view': 1,
  'zoom at 100 %': 1,
  'drag of one': 0.5,
  'drag of 200': 0.5,
  marquee: 0.5,
};

/** What the application promises, by the names under which each part can be measured alone. */
const measurements: Readonly<Record<string, () => Promise<Figure[]>>> = {
  async 'start-up'() {
    const chat = await measureStartUp('chat');
    const { ratio, steps, emptyWindow } = await measureStartUp('code');
    return [
      atMost('From the interface’s first byte until Chat takes a click', chat.steps.interfaceShown, 300, 'ms'),
      atMost('The same of Code', steps.interfaceShown, 300, 'ms'),
      note('  the whole start of Chat, by an empty window', chat.ratio, '×'),
      note('  the whole start of Code, the same', ratio, '×'),
      note('  an empty window', emptyWindow, 'ms'),
      note('  the shell, until it starts the browser', steps.browserStarted, 'ms'),
      note('  the browser, until it takes commands', steps.browserReady, 'ms'),
      note('  until the interface begins to load', steps.pageLoading, 'ms'),
    ];
  },
  async 'entry-bundle'() {
    const { size, products } = await measureEntryBundle();
    return [
      atMost('What every start loads of the interface, compressed', size, 350, 'KB'),
      atMost('Products in it that should load on demand', products.length, 0, ''),
    ];
  },
  async bridge() {
    const { ratio, lost, time } = await measureBridge();
    return [
      atMost('A small request and its answer, by an echo of a bare WebSocket', ratio, 2, '×'),
      atMost('Events lost or out of place, of ten thousand in a row', lost, 0, ''),
      note('  all of them', time, 'ms'),
    ];
  },
  async 'large-file'() {
    return [atMost('Memory the shell takes to serve a file of 1 GB', await measureLargeFile(), 40, 'MB')];
  },
  async search() {
    const { ratio, sameLines } = await measureSearch();
    return [
      atMost('A search of an agent in 50,000 files, by `git grep`', ratio, 6, '×'),
      atLeast('  finds the same lines', Number(sameLines), 1, ''),
    ];
  },
  async 'code-host'() {
    const { open, readAndParse } = await openLongSession();
    const { viewsPerSecond, core } = await streamText();
    const { slowest } = await interruptSessions();
    return [
      atMost('Opening a session of 1,000 steps, by reading and parsing its files', open / readAndParse, 3, '×'),
      atMost('Views a second while text streams', viewsPerSecond, 60, ''),
      atMost('Processor core for that', 100 * core, 50, '%'),
      atMost('The slowest of 20 working sessions to stop when interrupted', slowest, 100, 'ms'),
    ];
  },
  async menus() {
    const { editMenu, productMenu, tooltip } = await measureMenusOfChat();
    return [
      atMost('A menu of the page, the slowest of 20', productMenu, 2, 'frames'),
      atMost('The menu of a text field, the slowest of 20', editMenu, 2, 'frames'),
      atMost('A tooltip after its 320 ms, the slowest of 20', tooltip, 2, 'frames'),
    ];
  },
  /** Takes an hour, so it has to be asked for by its name. */
  kills: measureKills,
  async typing() {
    const { longDraft, plain, streaming, plainStreaming } = await measureComposer();
    const inDraft = Math.max(0, longDraft - plain);
    const whileStreaming = Math.max(0, streaming - plainStreaming);
    return [
      atMost('A key press in a draft of 20,000 characters, beyond one in a plain field', inDraft, KEY, 'ms'),
      atMost('The same while an answer streams above', whileStreaming, KEY, 'ms'),
    ];
  },
  async terminal() {
    const { p99, behind } = await measureTerminal();
    return [
      atMost('Between two frames while a terminal takes 50 MB, 99 of 100', p99, 2 * FRAME, 'ms'),
      note('  from the last output to its line on screen', behind, 'ms'),
    ];
  },
  async 'working-shape'() {
    return [atMost('Main thread that a working agent’s moving shape takes', await measureWorkingShape(), 0.5, '%')];
  },
  async 'long-thread'() {
    const { openFrames, median, p95, redrawn } = await measureLongThread();
    return [
      atMost('Newest turns of a session of 500 turns and 3,000 steps on screen', openFrames, 2, 'frames'),
      atMost('An update of a streaming answer in it, 95 of 100', p95, 8, 'ms'),
      note('  the middle one', median, 'ms'),
      atMost('Settled turns that are drawn again meanwhile', redrawn, 0, ''),
    ];
  },
  async 'growing-thread'() {
    const { more, memory } = await measureGrowth();
    return [
      atMost('Work for the 500th turn of a conversation, beyond that for the 50th', more, 10, 'ms'),
      atMost('What the page grows by with each turn', memory, 0.2, 'MB'),
    ];
  },
  async workspace() {
    const { change, sidebarRenders, typing, typingWhileStreaming } = await measureWorkspace();
    const more = Math.max(0, typingWhileStreaming - typing);
    return [
      atMost('Thread of another of 300 conversations, from its data', change, 100, 'ms'),
      atMost('Whole renders of the sidebar while ten sessions answer', sidebarRenders, 0, ''),
      atMost('A key press while ten sessions answer, beyond one while none does', more, FRAME, 'ms'),
    ];
  },
  async 'chat-thread'() {
    const { size, open, median, p95, redrawn } = await measureChatThread();
    return [
      atMost('A chat of 300 messages on screen, from its data', open, 100, 'ms'),
      note('  its size', size / 1024, 'KB'),
      atMost('An event of a growing answer in it, in both of its frames, 95 of 100', p95, 20, 'ms'),
      note('  the middle one', median, 'ms'),
      atMost('Settled answers that are drawn again meanwhile', redrawn, 0, ''),
    ];
  },
  async 'chat-service'() {
    const { chat, bare } = await measureChatWords();
    const { time, standstill } = await measureDocument();
    return [
      atMost('Longer start of the service with 10,000 chats', await measureChatStart(), 20, 'ms'),
      atMost('A word on screen in a chat of 300 messages, beyond a bare event, 95 of 100', chat - bare, 120, 'ms'),
      note('  the bare event', bare, 'ms'),
      atMost('Words of a PDF of 300 pages', time, 2000, 'ms'),
      atMost('  longest time that the service stands still meanwhile', standstill, 20, 'ms'),
    ];
  },
  async 'chat-page'() {
    const { redrawn, answered, width } = await measureHistory(3000);
    const few = await measureHistory(30);
    const { longDraft, streaming, standstill } = await measureChatComposer();
    return [
      atMost(
        'A key press with 30,000 characters in Chat, beyond one in a plain field',
        Math.max(0, longDraft),
        KEY,
        'ms',
      ),
      atMost('The same in a short draft while an answer streams above', Math.max(0, streaming), KEY, 'ms'),
      atMost('Longest time the page stands still for a scan of 10 MB on its card', standstill, 50, 'ms'),
      atMost('Rows drawn when one of 3,000 conversations is answered', redrawn, 1, ''),
      note('  work until it is on screen', answered, 'ms'),
      atMost('A step of the sidebar’s edge beside them, beyond one beside 30', width - few.width, FRAME / 2, 'ms'),
      note('  the latter', few.width, 'ms'),
    ];
  },
  async create() {
    const { first, shown, longest, commits, glassDraws, busy, drag, dragCommits, glass, glassTime } =
      await measureCreate();
    return [
      atMost('First of 60 bubbles of a Create session on screen, from its data', first, 120, 'ms'),
      atMost('All of them', shown, 400, 'ms'),
      atMost('Longest time the page stands still until their pictures are there', longest, 150, 'ms'),
      atMost('Changes of the page by ten answers without news', commits, 0, ''),
      atMost('Frames of glass drawn meanwhile', glassDraws, 0, ''),
      atMost('Main thread that the graph takes at rest', busy, 1, '%'),
      atMost('Script in a frame that drags a bubble with ten threads, 95 of 100', drag, 8, 'ms'),
      atMost('Changes of other bubbles meanwhile', dragCommits, 0, ''),
      atMost('A frame of glass of 60 bubbles and 78 threads, by one of dots', glass, 12, '×'),
      note('  in software', glassTime, 'ms'),
      atMost(
        'A picture from its leaving the model server to its bubble, 95 of 100',
        await measureCreateRun(),
        1000,
        'ms',
      ),
    ];
  },
  async 'picture-marks'() {
    const { mouse, pen, fill, standstill } = await measurePictureMarks();
    return [
      atLeast('Moves of the mouse in the next frame, drawing on 24 megapixels', 100 * mouse, 95, '%'),
      atLeast('Moves of a pen, the same', 100 * pen, 95, '%'),
      atMost('A flood fill on it, by copying its pixels', fill, 4, '×'),
      atMost('Longest time that the page stands still for eight such pictures', standstill, 50, 'ms'),
    ];
  },
  async files() {
    const { firstPage, singlePage, longText, archive, archiveMemory } = await measureFiles();
    return [
      atMost('First page of a PDF of 1,000 pages, by that of a single page', firstPage, 2.5, '×'),
      note('  the single page', singlePage, 'ms'),
      atMost('A key press in a log of 20 MB, beyond one in an empty file', longText, KEY, 'ms'),
      atMost('The files of an archive of 500 MB, until they are listed', archive, 150, 'ms'),
      atMost('  memory of the page for them', archiveMemory, 20, 'MB'),
    ];
  },
  async sheets() {
    const [workbook, text] = [await measureSheets('xlsx'), await measureSheets('csv')];
    return [
      atMost('Longest time the page stands still for a workbook of 200,000 rows', workbook.standstill, 50, 'ms'),
      atMost('  its first rows, by the reader alone', workbook.ratio, 1.3, '×'),
      atMost('The same for 50 MB of text', text.standstill, 50, 'ms'),
      atMost('  its first rows', text.ratio, 1.3, '×'),
    ];
  },
  async 'browser-tab'() {
    const { press, pressMs, rate, differing, film, typing, typingAtRest } = await measureBrowserTab();
    return [
      atMost('From a press in a browser tab to its changed picture, by a bare screencast', press, 2, '×'),
      note('  in time', pressMs, 'ms'),
      atLeast('Pictures of a page that always moves, by those of a bare screencast', 100 * rate, 90, '%'),
      atMost('Pixels of a page at rest that differ from its screenshot, at three factors', differing, 0, ''),
      atMost('Processor time while a film plays, by the same page unseen', film, 4.5, '×'),
      atMost(
        'A key press beside it meanwhile, beyond one beside a page at rest',
        Math.max(0, typing - typingAtRest),
        KEY,
        'ms',
      ),
    ];
  },
  async 'computer-use'() {
    const { unused, call, flash, flight, possible, apart } = await measureComputerUse();
    return [
      atMost('What a Computer task that nobody uses adds to a message', unused, 15, 'ms'),
      atMost('A tool call, by a bare request and a bare line to the helper and back', call, 2, '×'),
      atMost('From a picture of a window to the first frame of its flash', flash, 65, 'ms'),
      atLeast('Frames of the flight of 8 megapixels, by those of a page at rest', (100 * flight) / possible, 95, '%'),
      note('  a second', flight, ''),
      atMost('Between both displays when it begins', apart, FRAME, 'ms'),
    ];
  },
  async 'canvas-engine'() {
    const { edit, undo, redo, flatEdit, markup, saveBlocks } = await measureCanvasEngine();
    return [
      atMost('An edit among 10,000 layers, by one among 100', Math.max(edit, flatEdit), 3, '×'),
      atMost('Its undo', undo, 3, '×'),
      atMost('Its redo', redo, 3, '×'),
      atMost('Markup of a layer among 20,000, by one among 2,000', markup, 2, '×'),
      atMost('Longest time that the shell stands still to save 5 MB', saveBlocks, 30, 'ms'),
    ];
  },
  async 'canvas-reviews'() {
    const { second, token, texts, alternatives, answer } = await measureCanvasReviews();
    return [
      atMost('The look at an agent’s second write to a screen, by one audit of it', second, 1.3, '×'),
      atMost('A new colour that one of 20 screens uses, by the look at one screen', token, 3, '×'),
      atMost('The audit of each of 6,000 texts, by each of 600', texts, 3, '×'),
      atMost('Four alternatives, by the sum of their compiling, writing and review', alternatives, 1.2, '×'),
      atMost('Characters of the answer when a header above 19 rows gets more padding', answer, 1000, ''),
    ];
  },
  async 'canvas-render'() {
    const { difference, onStage, compile, firstPicture, largeFonts, standstill, left } = await measureCanvasRender();
    return [
      atMost('Pixels of a stored design that differ, of sixteen sample screens the worst', 100 * difference, 0.5, '%'),
      atMost('The same on the stage', 100 * onStage, 0.5, '%'),
      atMost('HTML of 140 elements to layers, by a navigation to it', compile, 1.2, '×'),
      atMost('From no second browser to a picture, by Playwright’s start and picture', firstPicture, 1.2, '×'),
      atMost('20 MB of fonts, beyond small ones', largeFonts, 1250, 'ms'),
      atMost('Longest time that the shell stands still for them', standstill, 80, 'ms'),
      atMost('Processes left two minutes after the last design', left, 0, ''),
    ];
  },
  async 'canvas-tools'() {
    const { idle, inUse, pictures, tree, context, edit } = await measureCanvasTools();
    return [
      atMost('Characters that the canvas adds to a request while nobody draws', idle, 2000, ''),
      atMost('The same, when a canvas is in use', inUse, 24_000, ''),
      atMost('Pictures in one request, after 40 were taken', pictures, 7, ''),
      atMost('The layers of a screen, by a bare request with the same bytes', tree, 2, '×'),
      atMost('What an agent reads first, among 40 canvases by one', context, 1.5, '×'),
      atMost('A user’s edit while five agents write without pause, by one save', edit, 2.5, '×'),
    ];
  },
  async 'canvas-panels'() {
    const { open, select, move, piece, firstPieces, lastPieces } = await measureCanvasPanels();
    const { time, redrawn } = await measureExpanding();
    return [
      atMost('Opening 3,000 layers with their tree and style, by opening them without', open, 1.2, '×'),
      atMost('Boxes and style of all of them once they are selected', select, 100, 'ms'),
      atMost('A move of the pointer beside the tree, beyond one without it', move, 1, 'ms'),
      atMost('A piece of an agent’s write of 60 KB in 2,000 of them, 95 of 100', piece, 3, 'ms'),
      atMost('  the last pieces, by the first', lastPieces / firstPieces, 1.5, '×'),
      atMost('Expanding a canvas over a thread of 500 turns', time, 100, 'ms'),
      atMost('  turns drawn again for it', redrawn, 0, ''),
    ];
  },
  async 'canvas-stage'() {
    const { ratios, own, rendered, changed } = await measureCanvasStage();
    return [
      ...Object.entries(STAGE_LIMITS).flatMap(([name, limit]) => {
        const gesture = name as GestureName;
        const time = note(`  ${gesture}`, own[gesture], 'ms');
        const ratio = ratios[gesture];
        return ratio === undefined
          ? [time]
          : [atMost(`3,000 layers, ${name}, by a whiteboard`, ratio, limit, '×'), time];
      }),
      atMost('Renders while one pans, zooms and drags', rendered, 0, ''),
      atMost('Drawn things that an edit of one layer changes: it and its frame', changed, 2, ''),
    ];
  },
};

/** Prints a table of all measurements, or of the named ones. */
export async function measureAll(names: readonly string[]): Promise<void> {
  const unknown = names.filter((name) => !Object.hasOwn(measurements, name));
  if (unknown.length > 0) {
    console.error(`There is no measurement "${unknown[0]}". There are: ${Object.keys(measurements).join(', ')}.`);
    return;
  }
  printHead();
  for (const [name, measure] of Object.entries(measurements)) {
    if (names.length > 0 ? !names.includes(name) : name === 'kills') continue;
    try {
      for (const figure of await measure()) printFigure(figure);
    } catch (error) {
      // The others still count.
      console.error(`${name} could not be measured:`, error);
    }
  }
  await Promise.all([closeBenchBrowser(), closeApplication()]);
}
