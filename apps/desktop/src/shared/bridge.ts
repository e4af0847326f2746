import type { CanvasDocument } from '@varnok/canvas-core/document/types';
import type { EventChannel, Events, RequestArguments, RequestChannel, RequestResult } from './channels';
import type { CodeCall, PageMethod } from './code-requests';

type Call<C extends RequestChannel> = (...values: RequestArguments<C>) => Promise<RequestResult<C>>;
/** Removes the listener; a second call does nothing. */
export type Unsubscribe = () => void;
type Listen<C extends EventChannel> = (listener: (...values: Events[C]) => void) => Unsubscribe;

/** The object through which the page reaches the shell: `window.varnokDesktop`. */
export interface VarnokDesktop {
  readonly platform: string;
  readonly computer: {
    status: Call<'computer:status'>;
    stop: Call<'computer:stop'>;
    onState: Listen<'computer:state'>;
  };
  readonly account: {
    status: Call<'account:status'>;
    login: Call<'account:login'>;
    reopen: Call<'account:reopen'>;
    wait: Call<'account:wait'>;
    cancel: Call<'account:cancel'>;
    logout: Call<'account:logout'>;
    onChanged: Listen<'account:changed'>;
  };
  setTitleBarHeight: Call<'window:titleBar'>;
  whenWindowShown: Call<'window:whenShown'>;
  setTheme: Call<'theme:set'>;
  ready: Call<'app:ready'>;
  notify: Call<'app:notify'>;
  readonly code: {
    call: CodeCall<PageMethod>;
    appLogo: Call<'code:appLogo'>;
    cacheAppLogo: Call<'code:cacheAppLogo'>;
    projects: Call<'code:projects'>;
    knownProjects: Call<'code:knownProjects'>;
    pickFolder: Call<'code:pickFolder'>;
    addFolder: Call<'code:addFolder'>;
    pickSkill: (kind?: 'folder' | 'zip') => Promise<string | undefined>;
    removeProject: Call<'code:removeProject'>;
    reveal: Call<'code:reveal'>;
    onEvent: Listen<'code:event'>;
  };
  readonly browser: {
    open: Call<'browser:open'>;
    go: Call<'browser:go'>;
    action: Call<'browser:action'>;
    bounds: Call<'browser:bounds'>;
    close: Call<'browser:close'>;
    leave: Call<'browser:leave'>;
    pick: Call<'browser:pick'>;
    cancelPick: Call<'browser:cancelPick'>;
    onState: Listen<'browser:state'>;
    onAgentTab: Listen<'browser:agentTab'>;
    onFocusTab: Listen<'browser:focusTab'>;
    onClosed: Listen<'browser:closed'>;
    onAgent: Listen<'browser:agent'>;
    onPopup: Listen<'browser:popup'>;
  };
  readonly update: {
    ready: Call<'update:ready'>;
    restart: Call<'update:restart'>;
    onReady: Listen<'update:ready'>;
    state: Call<'update:state'>;
    onState: Listen<'update:state'>;
  };
  readonly textMenu: {
    onOpen: Listen<'context-menu:open'>;
    run: Call<'context-menu:run'>;
  };
  readonly files: {
    /** Path on disk of a dropped or chosen file; empty when it has none. */
    pathOf: (file: File) => Promise<string>;
    save: Call<'code:saveAttachment'>;
    grant: Call<'files:grant'>;
    info: Call<'files:info'>;
    readText: Call<'files:readText'>;
    writeText: Call<'files:writeText'>;
    openDefault: Call<'files:openDefault'>;
    reveal: Call<'files:reveal'>;
    watch: (file: string, changed: () => void) => Unsubscribe;
  };
  readonly prefs: {
    get: Call<'prefs:get'>;
    set: Call<'prefs:set'>;
    importCodeBackground: Call<'prefs:importCodeBackground'>;
    resetCodeAppearance: Call<'prefs:resetCodeAppearance'>;
    setOpenAtLogin: Call<'prefs:openAtLogin'>;
    checkForUpdates: Call<'update:check'>;
  };
  readonly appshots: {
    recent: Call<'appshot:recent'>;
    captureRecent: Call<'appshot:captureRecent'>;
    retry: Call<'appshot:retry'>;
    test: Call<'appshot:test'>;
    land: Call<'appshot:land'>;
    onCapture: Listen<'appshot'>;
    onStatus: Listen<'appshot:status'>;
  };
  readonly canvas: {
    attach: Call<'canvas:attach'>;
    list: Call<'canvas:list'>;
    preferences: Call<'canvas:preferences'>;
    changePreference: Call<'canvas:changePreference'>;
    onPreferencesChanged: Listen<'canvas:preferencesChanged'>;
    create: Call<'canvas:create'>;
    /** The document alone; `openSession` answers the whole record. */
    open: (directory: string, canvasId: string) => Promise<CanvasDocument>;
    controlVariants: Call<'canvas:controlVariants'>;
    retryReview: Call<'canvas:retryReview'>;
    onPresence: Listen<'canvas:presence'>;
    onReview: Listen<'canvas:review'>;
    openSession: Call<'canvas:open'>;
    createFrame: Call<'canvas:createFrame'>;
    createLayer: Call<'canvas:createLayer'>;
    editLayers: Call<'canvas:editLayers'>;
    deleteLayers: Call<'canvas:deleteLayers'>;
    convertIconToPath: Call<'canvas:convertIconToPath'>;
    duplicateFrame: Call<'canvas:duplicateFrame'>;
    pasteLayers: Call<'canvas:pasteLayers'>;
    duplicateLayers: Call<'canvas:duplicateLayers'>;
    groupLayers: Call<'canvas:groupLayers'>;
    ungroupLayer: Call<'canvas:ungroupLayer'>;
    undo: Call<'canvas:undo'>;
    redo: Call<'canvas:redo'>;
    undoAgentTurn: Call<'canvas:undoAgentTurn'>;
    captureReference: Call<'canvas:captureReference'>;
    setSelection: Call<'canvas:setSelection'>;
    suggestions: Call<'canvas:suggestions'>;
    ensureFonts: Call<'canvas:ensureFonts'>;
    ensureIcons: Call<'canvas:ensureIcons'>;
    onUpdated: Listen<'canvas:updated'>;
    onWriteSettled: Listen<'canvas:writeSettled'>;
    onSuggestions: Listen<'canvas:suggestions'>;
    onToolDelta: Listen<'canvas:toolDelta'>;
    onStepDiscarded: Listen<'canvas:stepDiscarded'>;
    onVariantBatch: Listen<'canvas:variantBatch'>;
  };
  readonly onNavigate: Listen<'app:navigate'>;
}

declare global {
  interface Window {
    readonly varnokDesktop: VarnokDesktop;
  }
}
