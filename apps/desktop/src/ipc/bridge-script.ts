/*
 * Fills one object with functions made by `call` and `on`, each bound to a single channel name, so
 * nothing is sent before the page uses a member. A request goes through `bridgeClient.request` and
 * its promise goes back to the page, while an event member hands back the function that ends the
 * subscription. Only types are imported, which leaves the script nothing to load and lets it run
 * as a plain function body. At the end the groups are frozen, then the object itself, and it is
 * placed on `window`.
 */
import type { BridgeClient } from '../host/application-host';
import type { VarnokDesktop } from '../shared/bridge';
import type { EventChannel, Events, RequestArguments, RequestChannel, RequestResult } from '../shared/channels';

/*
 * Runs in every page of the main window before the page's own scripts, with
 * `bridgeClient` as its parameter, and leaves one object there: `varnokDesktop`.
 */
declare const bridgeClient: BridgeClient;

/** What arrives was typed on its way out, by the same channel table. */
function call<C extends RequestChannel>(channel: C) {
  // The cast works for the compiler only: the answer is not checked here at run time, so the
  // channel table must agree with what the handlers return.
  return (...values: RequestArguments<C>) => bridgeClient.request(channel, ...values) as Promise<RequestResult<C>>;
}
/**
 * The result of `bridgeClient.on` is passed through, and `watchFile` relies on it being a function
 * that stops the listening.
 */
function on<C extends EventChannel>(channel: C) {
  // The listener is wrapped in a new function at each subscription, so a caller must keep the
  // returned function to end it.
  return (listener: (...values: Events[C]) => void) =>
    bridgeClient.on(channel, (...values) => listener(...(values as Events[C])));
}

const desktop: VarnokDesktop = {
  platform: bridgeClient.platform,
  computer: {
    status: call('computer:status'),
    stop: call('computer:stop'),
    onState: on('computer:state'),
  },
  account: {
    status: call('account:status'),
    login: call('account:login'),
    reopen: call('account:reopen'),
    wait: call('account:wait'),
    cancel: call('account:cancel'),
    logout: call('account:logout'),
    onChanged: on('account:changed'),
  },
  setTitleBarHeight: call('window:titleBar'),
  whenWindowShown: call('window:whenShown'),
  setTheme: call('theme:set'),
  ready: call('app:ready'),
  notify: call('app:notify'),
  code: {
    call: call('code:call'),
    appLogo: call('code:appLogo'),
    cacheAppLogo: call('code:cacheAppLogo'),
    projects: call('code:projects'),
    knownProjects: call('code:knownProjects'),
    pickFolder: call('code:pickFolder'),
    addFolder: call('code:addFolder'),
    // The default stands in for `undefined` only; a `null` from the page is sent as it is.
    pickSkill: (kind = 'folder') => call('code:pickSkill')(kind),
    removeProject: call('code:removeProject'),
    reveal: call('code:reveal'),
    onEvent: on('code:event'),
  },
  browser: {
    open: call('browser:open'),
    go: call('browser:go'),
    action: call('browser:action'),
    bounds: call('browser:bounds'),
    close: call('browser:close'),
    leave: call('browser:leave'),
    pick: call('browser:pick'),
    cancelPick: call('browser:cancelPick'),
    onState: on('browser:state'),
    onAgentTab: on('browser:agentTab'),
    onFocusTab: on('browser:focusTab'),
    onClosed: on('browser:closed'),
    onAgent: on('browser:agent'),
    onPopup: on('browser:popup'),
  },
  update: {
    ready: call('update:ready'),
    restart: call('update:restart'),
    onReady: on('update:ready'),
    state: call('update:state'),
    onState: on('update:state'),
  },
  textMenu: {
    onOpen: on('context-menu:open'),
    run: call('context-menu:run'),
  },
  files: {
    // A failed lookup becomes an empty string, so the page tests for '' and needs no catch.
    pathOf: (file) => bridgeClient.pathOf(file).catch(() => ''),
    save: call('code:saveAttachment'),
    grant: call('files:grant'),
    info: call('files:info'),
    readText: call('files:readText'),
    writeText: call('files:writeText'),
    openDefault: call('files:openDefault'),
    reveal: call('files:reveal'),
    watch: watchFile,
  },
  prefs: {
    get: call('prefs:get'),
    set: call('prefs:set'),
    importCodeBackground: call('prefs:importCodeBackground'),
    resetCodeAppearance: call('prefs:resetCodeAppearance'),
    setOpenAtLogin: call('prefs:openAtLogin'),
    checkForUpdates: call('update:check'),
  },
  appshots: {
    recent: call('appshot:recent'),
    captureRecent: call('appshot:captureRecent'),
    retry: call('appshot:retry'),
    test: call('appshot:test'),
    land: call('appshot:land'),
    onCapture: on('appshot'),
    onStatus: on('appshot:status'),
  },
  canvas: {
    attach: call('canvas:attach'),
    list: call('canvas:list'),
    preferences: call('canvas:preferences'),
    changePreference: call('canvas:changePreference'),
    onPreferencesChanged: on('canvas:preferencesChanged'),
    create: call('canvas:create'),
    // Sends the same request as `openSession` but keeps only the document: from `{ doc, canUndo }`
    // the caller gets `doc`.
    open: async (directory, canvasId) => (await call('canvas:open')(directory, canvasId)).doc,
    controlVariants: call('canvas:controlVariants'),
    retryReview: call('canvas:retryReview'),
    onPresence: on('canvas:presence'),
    onReview: on('canvas:review'),
    openSession: call('canvas:open'),
    createFrame: call('canvas:createFrame'),
    createLayer: call('canvas:createLayer'),
    editLayers: call('canvas:editLayers'),
    deleteLayers: call('canvas:deleteLayers'),
    convertIconToPath: call('canvas:convertIconToPath'),
    duplicateFrame: call('canvas:duplicateFrame'),
    pasteLayers: call('canvas:pasteLayers'),
    duplicateLayers: call('canvas:duplicateLayers'),
    groupLayers: call('canvas:groupLayers'),
    ungroupLayer: call('canvas:ungroupLayer'),
    undo: call('canvas:undo'),
    redo: call('canvas:redo'),
    undoAgentTurn: call('canvas:undoAgentTurn'),
    captureReference: call('canvas:captureReference'),
    setSelection: call('canvas:setSelection'),
    suggestions: call('canvas:suggestions'),
    ensureFonts: call('canvas:ensureFonts'),
    ensureIcons: call('canvas:ensureIcons'),
    onUpdated: on('canvas:updated'),
    onWriteSettled: on('canvas:writeSettled'),
    onSuggestions: on('canvas:suggestions'),
    onToolDelta: on('canvas:toolDelta'),
    onStepDiscarded: on('canvas:stepDiscarded'),
    onVariantBatch: on('canvas:variantBatch'),
  },
  onNavigate: on('app:navigate'),
};

/** The listener comes first, so that no change is missed while the watch is being set up. */
function watchFile(file: string, changed: () => void): () => void {
  // The event carries the path of whichever watched file changed, so each watch picks out its own.
  // Letter case is ignored: a report of C:\Work\A.txt counts for a watch on C:\work\a.txt.
  const stopListening = on('files:changed')((path) => {
    if (path.toLowerCase() === file.toLowerCase()) changed();
  });
  // A refused watch turns into `undefined` here, which avoids an unhandled rejection and later
  // tells the stop function that there is no number to give back.
  const id = call('files:watch')(file).catch(() => undefined);
  // Makes stopping repeatable: a second call returns early, so one watch sends at most one
  // `files:unwatch`.
  let watching = true;
  return () => {
    if (!watching) return;
    watching = false;
    // Listening ends at once, even when the number of the watch has not arrived yet.
    stopListening();
    // Chained on the pending number, so a stop that comes right after the start still ends the
    // watch once the number is known. Errors are dropped because the caller has already finished
    // with the file.
    void id.then((known) => (known === undefined ? undefined : call('files:unwatch')(known))).catch(() => {});
  };
}

// `Object.freeze` reaches one level only, so each group needs its own call. It also meets the
// plain functions, which it freezes, and the `platform` value.
for (const group of Object.values(desktop)) Object.freeze(group);
// A property defined this way is neither writable nor configurable, so page scripts can not
// replace or delete it; `enumerable` keeps it visible when the window's keys are listed.
Object.defineProperty(window, 'varnokDesktop', { value: Object.freeze(desktop), enumerable: true });
