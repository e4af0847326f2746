import type { AgentBrowserState, BrowserOutcome } from './code-protocol';
import type {
  AlwaysAllowRule,
  AppCapabilities,
  AppIssue,
  AppRecord,
  AppSignInLink,
  CodeHostSettings,
  ConversationEntry,
  DiffFile,
  FeaturedSkill,
  McpServerEntry,
  ModelChoice,
  ModelEntry,
  ProjectState,
  QueuedSend,
  RestoreDraft,
  SendReply,
  SentImage,
  SessionGoal,
  SkillDetails,
  SkillRecord,
  SkillScope,
} from './code-records';
import type {
  AttachedFile,
  PermissionProfile,
  SessionMode,
  SessionView,
  SkillRef,
  SubagentSummary,
} from './session-records';

/** A list of files holds no more of them. */
export const MAX_FILE_MATCHES = 50;

/*
 * Every request to the Code host, with its parameters and its answer. The host's methods
 * and all who ask compile against this; who asks still reads the answer as data from outside.
 * These are types and not interfaces, so that they pass as plain records.
 */

/** An absolute path. */
type Folder = { directory: string };
type InSession = Folder & { session: string };
type MessageIn = InSession & { id: string };
/** Absent and null both mean the folder's draft, or the session that is open there. */
type MaybeSession = Folder & { session?: string | null };
/** A question of the session, or of the subagent `child`. */
type Question = MaybeSession & { id: string; child?: string | null };

export type NamedApps = {
  apps?: string[] | null;
  /** The first of them. */
  app?: string;
};

export type SentMessage = MaybeSession &
  NamedApps & {
    /** A second message with the same id adds nothing. */
    id?: string | null;
    text: string;
    images?: SentImage[] | null;
    files?: AttachedFile[] | null;
    skills?: SkillRef[] | null;
    /** The page asks for computer use; the shell answers it with the session that it was started for. */
    computer?: boolean;
    computerSession?: string | null;
  };
type Send = SentMessage & { choice: ModelChoice };

type OwnSkill = Folder & { id: string; scope: SkillScope };
/** `disabled` is what the skill is now. */
type KeptSkill = OwnSkill & { disabled: boolean };
type FoundSkill = Folder & { source: string; skill: string };
type App = Folder & { id: string };
type AppAttempt = App & { attempt: string };
type Server = Folder & { name: string };

/** What the page may ask. */
interface PageRequests {
  'host.info': () => { version: string };
  'settings.read': () => CodeHostSettings;
  'settings.write': (change: Partial<Omit<CodeHostSettings, 'shells'>>) => void;
  'permissions.saved': () => AlwaysAllowRule[];
  'permissions.forget': (rule: { id: string }) => void;
  'models.catalog': () => ModelEntry[];
  'models.efforts': () => unknown;

  'projects.known': () => { directory: string }[];
  'project.open': (place: MaybeSession) => ProjectState;
  'project.sessions': () => unknown;
  /** Is another task at work in the folder, and could this one run in a checkout of its own? */
  'project.execution': (place: MaybeSession) => { blocked: boolean; worktree: boolean };
  'project.worktree': (
    task: MaybeSession & { files?: AttachedFile[]; skills?: SkillRef[] },
  ) => Folder & { project: string; files: AttachedFile[]; skills: SkillRef[] };
  /** Unless it has to be `fresh`, the list of files may be a few seconds old. */
  'files.find': (search: Folder & { query: string; fresh?: boolean }) => { path: string; uri: string }[];
  'vcs.branch': (place: Folder) => string | null | undefined;

  'conversations.list': () => ConversationEntry[];
  'conversations.views': () => { queued: QueuedSend[]; unread: string[] };
  'conversations.visible': (shown: Partial<MaybeSession>) => void;
  'conversations.draft': () => string;
  'conversations.create': () => string;
  'conversations.checkDraftApp': (message: NamedApps & { text: string }) => { appIssue: AppIssue } | null;
  /** Sends as soon as the folder is free. */
  'conversations.enqueue': (message: Send) => SendReply;
  'conversations.retry': (message: MessageIn) => void;
  /** The message comes back to the user. */
  'conversations.cancel': (message: MessageIn) => void;

  'session.open': (session: Folder & { id: string }) => void;
  /** `from`: the folder in which the conversation was begun. What it may do stays as it was chosen there. */
  'session.new': (place: Folder & { from?: string }) => void;
  'session.rename': (session: Folder & { id: string; title: string }) => void;
  'session.duplicate': (session: Folder & { id: string }) => string;
  'session.archive': (session: Folder & { id: string }) => void;
  'session.delete': (session: Folder & { id: string }) => void;
  'session.send': (message: Send) => SendReply;
  'session.cancelSend': () => unknown;
  /** For the task at work: it reads the message before its next step. */
  'session.queue': (message: SentMessage & { session: string }) => void;
  /** The message comes back to the user. */
  'session.cancelQueued': (message: MessageIn) => void;
  /** One that came back stands in the draft now. */
  'session.forgetReturned': (message: MessageIn) => void;
  'session.command': (message: Omit<Send, 'text'> & { text?: string; name: string; args?: string }) => SendReply;
  'session.interrupt': (session: InSession) => void;
  'session.retry': (session: InSession) => void;
  'session.compact': (session: InSession) => void;
  'session.setMode': (place: MaybeSession & { mode: SessionMode }) => void;
  'session.setPermissions': (place: MaybeSession & { profile: PermissionProfile }) => void;
  'session.reply': (answer: Question & { decision: 'once' | 'always' | 'reject' }) => void;
  'session.replyForm': (answer: Question & { answer: unknown }) => void;
  'session.cancelForm': (question: Question) => void;
  'session.goal': (
    goal: InSession & { action?: 'pause' | 'resume' | 'clear' | null },
  ) => SessionGoal | null | undefined;
  /** Between two messages, or from one until now. */
  'session.diff': (turns: InSession & { from: string; to?: string | null }) => DiffFile[];
  'session.undo': (session: InSession) => RestoreDraft;
  'session.redo': (session: InSession) => void;
  'session.prepareRevert': (message: MessageIn) => { id: string; files: string[] };
  'session.revert': (message: MessageIn) => RestoreDraft;
  'session.fork': (message: MessageIn) => RestoreDraft & { session: string };
  /** `short` needs no more than the end of the conversation. */
  'session.aside': (question: InSession & { question: string; short?: boolean }) => string;
  'session.children': (session: InSession) => SubagentSummary[];
  'session.childView': (subagent: InSession & { child: string }) => SessionView;
  'session.childStop': (subagent: InSession & { child: string }) => void;

  'terminal.open': (terminal: Folder & { cols: number; rows: number }) => { id: string };
  'terminal.write': (input: { id: string; data: string }) => void;
  'terminal.resize': (terminal: { id: string; cols: number; rows: number }) => void;
  'terminal.close': (terminal: { id: string }) => void;
  'browser.attach': (session: InSession) => void;
  'browser.detach': (session: Folder & { session?: string }) => void;

  'skills.list': (place: Folder) => SkillRecord[];
  'skills.create': () => unknown;
  'skills.read': (skill: KeptSkill) => string;
  'skills.readDetected': (skill: Folder & { id: string; path: string }) => string;
  'skills.edit': (skill: KeptSkill & { previous: string; next: string }) => void;
  'skills.import': (skill: OwnSkill & { source: string }) => void;
  'skills.toggle': (skill: KeptSkill) => void;
  'skills.featured': (place: Folder) => FeaturedSkill[];
  'skills.search': (search: Folder & { query: string }) => FeaturedSkill[];
  'skills.details': (skill: FoundSkill) => SkillDetails;
  'skills.install': (skill: FoundSkill & { commit: string; scope: SkillScope; confirmed: boolean }) => void;

  'apps.list': (place: Folder) => AppRecord[];
  'apps.catalog': (place: Folder) => AppRecord[];
  'apps.capabilities': (app: App) => AppCapabilities;
  'apps.connect': (app: App & { reconnect?: boolean }) => AppSignInLink;
  'apps.status': (attempt: AppAttempt) => string;
  'apps.cancel': (attempt: AppAttempt) => string;
  'apps.disconnect': (app: App) => void;
  'apps.open': (page: Folder & { url: string }) => void;

  'mcp.list': (place: Folder) => McpServerEntry[];
  /** `entry` is the JSON of its settings. */
  'mcp.save': (server: Server & { entry: string; replacing?: unknown }) => void;
  'mcp.toggle': (server: Server) => void;
  'mcp.retry': (server: Server) => void;
  'mcp.remove': (server: Server) => void;
  'mcp.signIn': (server: Server) => void;
  'mcp.logout': (server: Server) => void;
  'mcp.signInCode': (code: { name: string; code?: string | null }) => void;
}

type DesktopServer = Folder & { url: string; token: string };

/** What only the shell asks. */
interface ShellRequests {
  'canvas.attach': (server: DesktopServer) => void;
  /** An editor is about to save a file of the user's. */
  'files.saving': (file: { path: string; text: string }) => void;
  /** Answers the session that the task runs in; nothing when the host declines. */
  'computer.prepare': (
    server: DesktopServer & { automatic: boolean; session?: string | null },
  ) => { session: string } | null | undefined;
  'computer.detach': (task: { token: string; session?: string | null; directory?: string }) => void;
  'browser.state': (tabs: { directory?: string; connection: string; state: AgentBrowserState }) => void;
  'browser.result': (answer: {
    directory?: string;
    connection: string;
    requestID: string;
    outcome: BrowserOutcome;
  }) => void;
}

export interface CodeRequests extends PageRequests, ShellRequests {}
export type PageMethod = keyof PageRequests;
export type CodeMethod = keyof CodeRequests;

/** One request to the Code host. */
export type CodeCall<Methods extends CodeMethod = CodeMethod> = <M extends Methods>(
  method: M,
  ...params: Parameters<CodeRequests[M]>
) => Promise<unknown>;

const pageMethods: Record<PageMethod, true> = {
  'host.info': true,
  'settings.read': true,
  'settings.write': true,
  'permissions.saved': true,
  'permissions.forget': true,
  'models.catalog': true,
  'models.efforts': true,
  'projects.known': true,
  'project.open': true,
  'project.sessions': true,
  'project.execution': true,
  'project.worktree': true,
  'files.find': true,
  'vcs.branch': true,
  'conversations.list': true,
  'conversations.views': true,
  'conversations.visible': true,
  'conversations.draft': true,
  'conversations.create': true,
  'conversations.checkDraftApp': true,
  'conversations.enqueue': true,
  'conversations.retry': true,
  'conversations.cancel': true,
  'session.open': true,
  'session.new': true,
  'session.rename': true,
  'session.duplicate': true,
  'session.archive': true,
  'session.delete': true,
  'session.send': true,
  'session.cancelSend': true,
  'session.queue': true,
  'session.cancelQueued': true,
  'session.forgetReturned': true,
  'session.command': true,
  'session.interrupt': true,
  'session.retry': true,
  'session.compact': true,
  'session.setMode': true,
  'session.setPermissions': true,
  'session.reply': true,
  'session.replyForm': true,
  'session.cancelForm': true,
  'session.goal': true,
  'session.diff': true,
  'session.undo': true,
  'session.redo': true,
  'session.prepareRevert': true,
  'session.revert': true,
  'session.fork': true,
  'session.aside': true,
  'session.children': true,
  'session.childView': true,
  'session.childStop': true,
  'terminal.open': true,
  'terminal.write': true,
  'terminal.resize': true,
  'terminal.close': true,
  'browser.attach': true,
  'browser.detach': true,
  'skills.list': true,
  'skills.create': true,
  'skills.read': true,
  'skills.readDetected': true,
  'skills.edit': true,
  'skills.import': true,
  'skills.toggle': true,
  'skills.featured': true,
  'skills.search': true,
  'skills.details': true,
  'skills.install': true,
  'apps.list': true,
  'apps.catalog': true,
  'apps.capabilities': true,
  'apps.connect': true,
  'apps.status': true,
  'apps.cancel': true,
  'apps.disconnect': true,
  'apps.open': true,
  'mcp.list': true,
  'mcp.save': true,
  'mcp.toggle': true,
  'mcp.retry': true,
  'mcp.remove': true,
  'mcp.signIn': true,
  'mcp.logout': true,
  'mcp.signInCode': true,
};

export function isPageMethod(method: unknown): method is PageMethod {
  return typeof method === 'string' && Object.hasOwn(pageMethods, method);
}
