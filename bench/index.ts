/*
 * Runs the benchmarks by name and prints what they find beside the limits they have to keep. A
 * table maps each name to a function that yields a list of figures; nearly all of these call
 * measuring functions from the neighbouring modules and turn their raw numbers into labelled
 * figures, mostly quotients of a measured time and that of a simple reference on the same machine.
 * `measureAll` checks the asked names against this table, runs the entries one after another and
 * prints an entry's figures once it has finished. Some entries share a running application, which
 * is why closing waits until the end of the whole run.
 */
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
import { atLeast, atMost, type Figure, note, printFigure, printHead, timesAtMost } from './measure';
import { measurePictureMarks } from './picture-marks';
import { measureSearch } from './search';
import { measureStartUp } from './start-up';
import { measureTerminal } from './terminal';
import { measureFiles, measureSheets } from './viewers';
import { measureWorkingShape } from './working-shape';
import { measureExpanding, measureWorkspace } from './workspace';

/* What many figures are compared with. */
const PLAIN_TEXT = '1,000 lines of plain text on the same page';
/**
 * Completes a sentence that begins with a key press, since "one" refers back to it. It suits a
 * figure whose label speaks of a key press, and the value must already be divided by the time in
 * such a field.
 */
const PLAIN_FIELD = 'one in a plain text field of the same page';

/** Event to picture, as a multiple of the same gesture on a whiteboard that people know. */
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
  // Chat and Code are started one after the other. The steps and the empty window in the notes
  // come from the run of Code; of Chat only the ratio and the whole time are shown. A limit of 1
  // means that the interface may take as long as the whole start of an empty window, but no
  // longer. Labels that begin with two spaces belong to the figure above them.
  async 'start-up'() {
    const chat = await measureStartUp('chat');
    const { ratio, steps, whole, emptyWindow } = await measureStartUp('code');
    const window = 'the whole start of an empty browser window';
    return [
      timesAtMost('From the interface’s first byte until Chat takes a click', chat.ratio, 1, window),
      timesAtMost('The same of Code', ratio, 1, window),
      note('  an empty browser window', emptyWindow, 'ms'),
      note('  the whole start of Chat', chat.whole, 'ms'),
      note('  the whole start of Code', whole, 'ms'),
      note('  the shell, until it starts the browser', steps.browserStarted, 'ms'),
      note('  the browser, until it takes commands', steps.browserReady, 'ms'),
      note('  until the interface begins to load', steps.pageLoading, 'ms'),
    ];
  },
  // Reads the built page in `dist/page`, so a build has to come first; without its `index.html`
  // the entry fails and is reported as not measured. The size is the sum of the files compressed
  // one by one, in units of 1,024 bytes. A product counts by its file name, and a single one
  // already exceeds the limit of 0.
  async 'entry-bundle'() {
    const { size, products } = await measureEntryBundle();
    return [
      atMost('What every start loads of the interface, compressed', size, 350, 'KB'),
      atMost('Products in it that should load on demand', products.length, 0, ''),
    ];
  },
  // The two limits are of different kinds: the request is judged as a multiple of a bare echo,
  // while lost events are a plain count in which one is too many. The time for all of them is
  // shown without a limit.
  async bridge() {
    const { ratio, lost, time } = await measureBridge();
    return [
      timesAtMost('A small request of the page to the shell, and its answer', ratio, 2, 'the echo of a bare WebSocket'),
      atMost('Events lost or out of place, of ten thousand in a row', lost, 0, ''),
      note('  all of them', time, 'ms'),
    ];
  },
  async 'large-file'() {
    return [atMost('Memory the shell takes to serve a file of 1 GB', await measureLargeFile(), 40, 'MB')];
  },
  // `sameLines` becomes 1 when true and 0 when false, so that a yes or no fits into a figure with
  // a lower limit of 1. It guards the ratio above it: a search that is fast because it misses
  // lines would otherwise look like a good one.
  async search() {
    const { ratio, sameLines } = await measureSearch();
    return [
      timesAtMost('A search of an agent in 50,000 files', ratio, 6, '`git grep` for the same lines'),
      atLeast('  finds the same lines', Number(sameLines), 1, ''),
    ];
  },
  // Three separate measurements, one after the other, so that none of them runs while another is
  // timed. `core` is a share of one processor core and becomes a percentage here: 0.3 is shown as
  // 30 %, under the limit of 50. The opening time is divided here, whereas the ratio for
  // interrupting arrives ready.
  async 'code-host'() {
    const { open, readAndParse } = await openLongSession();
    const { viewsPerSecond, core } = await streamText();
    const { slowest, ratio } = await interruptSessions();
    return [
      timesAtMost('Opening a session of 1,000 steps', open / readAndParse, 3, 'reading and parsing its files'),
      atMost('Views a second while text streams', viewsPerSecond, 60, ''),
      atMost('Processor core for that', 100 * core, 50, '%'),
      timesAtMost('Interrupting 20 working sessions, one after the other', ratio, 15, 'killing 20 plain commands'),
      note('  the slowest of them', slowest, 'ms'),
    ];
  },
  // Uses the application that `typing` uses too. Whichever of them runs first starts it, and it
  // stays open for the other. Both go to their own address in the page first, `/chat` here and
  // `/code` there, so either can also run alone.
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
  // Both values arrive as quotients: work for a key press in the composer, divided by that in an
  // empty field measured right after it. With 3 ms against 0.75 ms the figure is 4, which is
  // within 6 for the long draft and just within 4 for streaming. The long draft is deleted before
  // the message is sent, so the second figure does not contain its cost.
  async typing() {
    const { longDraft, streaming } = await measureComposer();
    return [
      timesAtMost('A key press in a draft of 20,000 characters', longDraft, 6, PLAIN_FIELD),
      timesAtMost('A key press while an answer streams above', streaming, 4, PLAIN_FIELD),
    ];
  },
  async terminal() {
    const { ratio, behind } = await measureTerminal();
    return [
      timesAtMost(
        'Between two frames while a terminal takes 50 MB, 99 of 100',
        ratio,
        8,
        'a plain element that shows the last lines of the same output',
      ),
      note('  from the last output to its line on screen', behind, 'ms'),
    ];
  },
  async 'working-shape'() {
    return [atMost('Main thread that a working agent’s moving shape takes', await measureWorkingShape(), 0.5, '%')];
  },
  // The update is divided by the work for plain text here, and must stay at half of it: 10 ms
  // against 20 ms gives 0.5, just within the limit. The median is shown in milliseconds without a
  // limit, to tell a slow tail from an update that is slow in general.
  async 'long-thread'() {
    const { openFrames, median, p95, redrawn, plain } = await measureLongThread();
    return [
      atMost('Newest turns of a session of 500 turns and 3,000 steps on screen', openFrames, 2, 'frames'),
      timesAtMost('An update of a streaming answer in it, 95 of 100', p95 / plain, 0.5, PLAIN_TEXT),
      note('  the middle one', median, 'ms'),
      atMost('Settled turns that are drawn again meanwhile', redrawn, 0, ''),
    ];
  },
  async 'growing-thread'() {
    const { ratio, memory } = await measureGrowth();
    return [
      timesAtMost('Work for the 500th turn of a conversation', ratio, 1.5, 'that for its 50th turn'),
      atMost('What the page grows by with each turn', memory, 0.2, 'MB'),
    ];
  },
  // The first and third figures are multiples of the work for plain text, the key press one of a
  // plain field. All three arrive already divided, so only the text of the comparison differs.
  async workspace() {
    const { change, sidebarRenders, streaming, typing } = await measureWorkspace();
    return [
      timesAtMost('Thread of another of 300 conversations, from its data', change, 3, PLAIN_TEXT),
      atMost('Whole renders of the sidebar while ten sessions answer', sidebarRenders, 0, ''),
      timesAtMost('Work of the page in a second in which ten sessions answer', streaming, 15, PLAIN_TEXT),
      timesAtMost('A key press meanwhile', typing, 4, PLAIN_FIELD),
    ];
  },
  // `open` and `p95` are raw times that share the divisor `plain`, so a change to how that is
  // measured moves both figures. The size is divided by 1,024 for kilobytes: 512,000 is shown as
  // 500 KB.
  async 'chat-thread'() {
    const { size, open, median, p95, redrawn, plain } = await measureChatThread();
    return [
      timesAtMost('A chat of 300 messages on screen, from its data', open / plain, 4, PLAIN_TEXT),
      note('  its size', size / 1024, 'KB'),
      timesAtMost('An event of a growing answer in it, in both of its frames, 95 of 100', p95 / plain, 0.8, PLAIN_TEXT),
      note('  the middle one', median, 'ms'),
      atMost('Settled answers that are drawn again meanwhile', redrawn, 0, ''),
    ];
  },
  // The start of the service is measured last, while the list is being built, because its call is
  // awaited inside it. `chat` appears twice, once divided by the plain request and once as it is.
  // `standstill` is a share of the time for the PDF: 0.08 is shown as 8 %, within the limit of 10.
  async 'chat-service'() {
    const { chat, plain } = await measureChatWords();
    const { ratio, standstill } = await measureDocument();
    return [
      timesAtMost('Start of the service with 10,000 chats', await measureChatStart(), 1.5, 'its start with none'),
      timesAtMost(
        'A word on screen after the model said it, in a chat of 300 messages, 95 of 100',
        chat / plain,
        2,
        'a plain request for the whole chat that shows one of its words',
      ),
      note('  in time', chat, 'ms'),
      timesAtMost('Words of a PDF of 300 pages', ratio, 2, 'the PDF library alone'),
      atMost('  longest time that the service stands still for it, of that time', 100 * standstill, 10, '%'),
    ];
  },
  // The history is measured with 3,000 conversations and again with 30, and of the second run only
  // `width` is used, as the divisor. If a step takes 6 ms beside the long list and 3 ms beside the
  // short one, the figure is 2, within its limit of 3. The count of rows may be 1, for the
  // answered conversation itself.
  async 'chat-page'() {
    const { redrawn, answered, width } = await measureHistory(3000);
    const few = await measureHistory(30);
    const { longDraft, streaming, standstill } = await measureChatComposer();
    return [
      timesAtMost('A key press with 30,000 characters in Chat', longDraft, 6, PLAIN_FIELD),
      timesAtMost('A key press in a short draft while an answer streams above', streaming, 4, PLAIN_FIELD),
      atMost(
        'Longest time the page stands still until a scan of 10 MB is on its card, of that time',
        100 * standstill,
        20,
        '%',
      ),
      atMost('Rows drawn when one of 3,000 conversations is answered', redrawn, 1, ''),
      note('  work until it is on screen', answered, 'ms'),
      timesAtMost('A step of the sidebar’s edge beside them', width / few.width, 3, 'one beside 30 conversations'),
    ];
  },
  // The last figure comes from a run with a service and an application of its own, started after
  // the graph's page is done. It divides the slow end of twelve pictures by that of plain requests
  // with 700 ms added: 1,200 ms against 700 + 100 gives 1.5, within 2. The pause named in its
  // label has to match the constant in that module. Nothing is printed before this run ends, so if
  // it fails, the graph's figures are lost as well.
  async create() {
    const { first, shown, longest, commits, glassDraws, busy, drag, dragCommits, glass, glassTime } =
      await measureCreate();
    // The three figures with this text are already divided by the median of five openings of the
    // bare page. Openings of 40, 41, 42, 43 and 60 ms give 42, so one slow round does not shift
    // the result; a first bubble after 126 ms then counts as 3.
    const bare = 'a bare page that shows 60 texts on dots drawn by WebGL';
    return [
      timesAtMost('First of 60 bubbles of a Create session on screen, from its data', first, 4, bare),
      timesAtMost('All of them', shown, 9, bare),
      timesAtMost('Longest time the page stands still until their pictures are there', longest, 3, bare),
      atMost('Changes of the page by ten answers without news', commits, 0, ''),
      atMost('Frames of glass drawn meanwhile', glassDraws, 0, ''),
      atMost('Main thread that the graph takes at rest', busy, 1, '%'),
      timesAtMost('Script in a frame that drags a bubble with ten threads, 95 of 100', drag, 0.4, PLAIN_TEXT),
      atMost('Changes of other bubbles meanwhile', dragCommits, 0, ''),
      timesAtMost(
        'A frame of glass of 60 bubbles and 78 threads',
        glass,
        16,
        'a frame that only draws the dots behind them',
      ),
      note('  in software', glassTime, 'ms'),
      timesAtMost(
        'A picture from its leaving the model server to its bubble, 95 of 100',
        await measureCreateRun(),
        2,
        'a pause of 0.7 s, then a plain request that loads and draws it',
      ),
    ];
  },
  // `mouse` and `pen` are shares with a lower limit, so 0.97 is shown as 97 % and passes 95.
  // `standstill` is a multiple of the work for plain text here, not a share of a duration as in
  // some other entries, and must not be multiplied by 100.
  async 'picture-marks'() {
    const { mouse, pen, fill, standstill } = await measurePictureMarks();
    return [
      atLeast('Moves of the mouse in the next frame, drawing on 24 megapixels', 100 * mouse, 95, '%'),
      atLeast('Moves of a pen, the same', 100 * pen, 95, '%'),
      timesAtMost('A flood fill on it', fill, 0.15, 'copying its pixels'),
      timesAtMost('Longest time the page stands still to send eight such pictures', standstill, 5, PLAIN_TEXT),
    ];
  },
  async files() {
    const { firstPage, singlePage, longText, archive, archiveMemory } = await measureFiles();
    return [
      timesAtMost('First page of a PDF of 1,000 pages', firstPage, 2.5, 'that of a PDF with a single page'),
      note('  the single page', singlePage, 'ms'),
      timesAtMost('A key press in a log of 20 MB', longText, 3, 'one in an empty file'),
      timesAtMost(
        'The 20,000 files of an archive, until they are listed',
        archive,
        6,
        'the list of an archive with one file',
      ),
      atMost('  memory of the page for them', archiveMemory, 20, 'MB'),
    ];
  },
  // The two awaits inside the list run in order, the workbook first and the text after it.
  // Measured at the same time, they would compete for the processor and spoil both ratios.
  // `standstill` is a share of the time that the same file took, hence the factor of 100.
  async sheets() {
    const [workbook, text] = [await measureSheets('xlsx'), await measureSheets('csv')];
    return [
      timesAtMost('First rows of a workbook of 200,000 rows', workbook.ratio, 1.3, 'the spreadsheet library alone'),
      atMost('  longest time the page stands still for it, of that time', 100 * workbook.standstill, 5, '%'),
      timesAtMost('First rows of 50 MB of text', text.ratio, 1.3, 'the spreadsheet library alone'),
      atMost('  longest time the page stands still for it, of that time', 100 * text.standstill, 5, '%'),
    ];
  },
  // A press is shown twice, as a multiple of the bare screencast and in milliseconds. `rate` is a
  // share with a lower limit, as fewer pictures than the screencast has are the failure here, not
  // more.
  async 'browser-tab'() {
    const { press, pressMs, rate, differing, film, typing } = await measureBrowserTab();
    const screencast = 'a bare screencast of the same browser';
    return [
      timesAtMost('From a press in a browser tab to its changed picture', press, 2, screencast),
      note('  in time', pressMs, 'ms'),
      atLeast('Pictures of a page that always moves, of those that a bare screencast has', 100 * rate, 90, '%'),
      atMost('Pixels of a page at rest that differ from its screenshot, at three factors', differing, 0, ''),
      timesAtMost('Processor time while a film plays in it', film, 2.5, 'a bare screencast of the same film'),
      timesAtMost('A key press beside it meanwhile', typing, 3, 'one beside a page at rest'),
    ];
  },
  // The flight is judged against what the display reached at rest, not against a fixed rate: 57
  // frames of a possible 60 are 95 %, just enough. The note below gives the same count undivided.
  async 'computer-use'() {
    const { unused, call, flash, flight, possible, apart } = await measureComputerUse();
    return [
      timesAtMost(
        'What a Computer task that nobody uses adds to a message',
        unused,
        12,
        'a bare request to the Code host and one back',
      ),
      timesAtMost('A tool call', call, 2, 'a bare request and a bare line to the helper and back'),
      timesAtMost(
        'From a picture of a window to the first frame of its flash',
        flash,
        5,
        'the next frame of a bare page',
      ),
      atLeast(
        'Frames of the flight of 8 megapixels, of those that a page at rest has',
        (100 * flight) / possible,
        95,
        '%',
      ),
      note('  a second', flight, ''),
      atMost('Between both displays when it begins', apart, 1, 'frames'),
    ];
  },
  // Edits are measured in two ways and the slower one has to keep the limit: with 2.1 and 2.8 the
  // figure is 2.8. An average would let a fast kind hide a slow one.
  async 'canvas-engine'() {
    const { edit, undo, redo, flatEdit, markup, saveBlocks } = await measureCanvasEngine();
    return [
      timesAtMost('An edit among 10,000 layers', Math.max(edit, flatEdit), 3, 'one among 100'),
      timesAtMost('Its undo', undo, 3, 'that of one among 100'),
      timesAtMost('Its redo', redo, 3, 'that of one among 100'),
      timesAtMost('Markup of a layer among 20,000', markup, 2, 'that of one among 2,000'),
      timesAtMost(
        'Longest time that the shell stands still to save 5 MB',
        saveBlocks,
        4,
        'writing them as JSON at once',
      ),
    ];
  },
  async 'canvas-reviews'() {
    const { second, token, texts, alternatives, answer } = await measureCanvasReviews();
    return [
      timesAtMost('The look at an agent’s second write to a screen', second, 1.3, 'one audit of it'),
      timesAtMost('The look at a new colour that one of 20 screens uses', token, 3, 'the look at one screen'),
      timesAtMost('The audit of each of 6,000 texts', texts, 3, 'that of each of 600'),
      timesAtMost('Four alternatives', alternatives, 1.2, 'the sum of their compiling, writing and review'),
      atMost('Characters of the answer when a header above 19 rows gets more padding', answer, 1000, ''),
    ];
  },
  // Both differences are shares of the pixels, turned into percent before they meet the limit:
  // 0.004 becomes 0.4 and passes 0.5. `standstill` is a multiple of writing the same as JSON, so
  // it stays as it is.
  async 'canvas-render'() {
    const { difference, onStage, compile, firstPicture, largeFonts, standstill, left } = await measureCanvasRender();
    return [
      atMost('Pixels of a stored design that differ, of sixteen sample screens the worst', 100 * difference, 0.5, '%'),
      atMost('The same on the stage', 100 * onStage, 0.5, '%'),
      timesAtMost('HTML of 140 elements to layers', compile, 1.2, 'a navigation of the browser to it'),
      timesAtMost('From no second browser to a picture', firstPicture, 1.2, 'Playwright’s start and picture'),
      timesAtMost('A screen with 20 MB of fonts', largeFonts, 2, 'a bare page that shows it'),
      timesAtMost('Longest time that the shell stands still for them', standstill, 2, 'writing them as JSON at once'),
      atMost('Processes left two minutes after the last design', left, 0, ''),
    ];
  },
  async 'canvas-tools'() {
    const { idle, inUse, pictures, tree, context, edit } = await measureCanvasTools();
    return [
      atMost('Characters that the canvas adds to a request while nobody draws', idle, 2000, ''),
      atMost('The same, when a canvas is in use', inUse, 24_000, ''),
      atMost('Pictures in one request, after 40 were taken', pictures, 7, ''),
      timesAtMost('The layers of a screen', tree, 2, 'a bare request with the same bytes'),
      timesAtMost('What an agent reads first, among 40 canvases', context, 1.5, 'the same with a single canvas'),
      timesAtMost('A user’s edit while five agents write without pause', edit, 2.5, 'one save'),
    ];
  },
  // Joins two measurements, that of the panels and that of expanding a canvas over a long thread.
  // The pieces are compared with each other: 12 ms for the last against 10 ms for the first gives
  // 1.2, within 1.5, so a write that slows down as it grows shows up even if a single piece is
  // quick.
  async 'canvas-panels'() {
    const { open, select, move, piece, firstPieces, lastPieces } = await measureCanvasPanels();
    const { ratio, redrawn } = await measureExpanding();
    return [
      timesAtMost('Opening 3,000 layers with their tree and style', open, 1.2, 'opening them without'),
      timesAtMost('Boxes and style of all of them once they are selected', select, 4, PLAIN_TEXT),
      timesAtMost('A move of the pointer beside the tree', move, 3, 'one without it'),
      timesAtMost('A piece of an agent’s write of 60 KB in 2,000 of them, 95 of 100', piece, 0.1, PLAIN_TEXT),
      timesAtMost('  the last pieces', lastPieces / firstPieces, 1.5, 'the first ones'),
      timesAtMost('Expanding a canvas over a thread of 500 turns', ratio, 2, PLAIN_TEXT),
      atMost('  turns drawn again for it', redrawn, 0, ''),
    ];
  },
  // The gestures come out in the order of `STAGE_LIMITS`. Its type asks for a limit for each
  // `GestureName`, so a new gesture does not compile until it has one there.
  async 'canvas-stage'() {
    const { ratios, own, rendered, changed } = await measureCanvasStage();
    return [
      ...Object.entries(STAGE_LIMITS).flatMap(([name, limit]) => {
        // `Object.entries` gives its keys as plain strings, which cannot index `own` and `ratios`.
        // The cast holds because the keys come from a table written out with just these names.
        const gesture = name as GestureName;
        const time = note(`  ${gesture}`, own[gesture], 'ms');
        const ratio = ratios[gesture];
        // A gesture can lack a ratio, and then there is nothing to hold against the limit, so its
        // own time stands alone. Otherwise the ratio comes first and the indented time reads as
        // its detail.
        return ratio === undefined
          ? [time]
          : [timesAtMost(`3,000 layers, ${name}`, ratio, limit, 'the same on a whiteboard that people know'), time];
      }),
      atMost('Renders while one pans, zooms and drags', rendered, 0, ''),
      atMost('Drawn things that an edit of one layer changes: it and its frame', changed, 2, ''),
    ];
  },
};

/** Prints a table of all measurements, or of the named ones. */
export async function measureAll(names: readonly string[]): Promise<void> {
  // `Object.hasOwn` looks at the table's own keys. With `in`, an inherited name such as `toString`
  // would pass, and the loop below would then print an empty table without a word.
  const unknown = names.filter((name) => !Object.hasOwn(measurements, name));
  // One wrong name stops the run before anything is measured, even if the others are right, and
  // the first wrong one is reported. Nothing has been opened by then, so there is nothing to
  // close.
  if (unknown.length > 0) {
    console.error(`There is no measurement "${unknown[0]}". There are: ${Object.keys(measurements).join(', ')}.`);
    return;
  }
  printHead();
  // Runs in the order of the table, not in that of the names, and a name given twice is measured
  // once. The entries must not overlap, since they time work on the same machine.
  for (const [name, measure] of Object.entries(measurements)) {
    // With names, everything not among them is skipped. Without any, all run but `kills`: an empty
    // list leaves it out, and `['kills']` runs it alone.
    if (names.length > 0 ? !names.includes(name) : name === 'kills') continue;
    try {
      // The whole list is awaited before its first figure is printed, so an entry that fails
      // halfway prints an error and no figures.
      for (const figure of await measure()) printFigure(figure);
    } catch (error) {
      // The others still count.
      console.error(`${name} could not be measured:`, error);
    }
  }
  // Comes after the loop because entries share what is closed here. If no entry has started the
  // application, `closeApplication` finds nothing and does nothing, so this also suits a run of a
  // few names.
  await Promise.all([closeBenchBrowser(), closeApplication()]);
}
