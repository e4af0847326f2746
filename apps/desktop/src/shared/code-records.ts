import type { AttachedFile, Mention, PermissionProfile, SessionMode, SkillRef } from './session-records';

/** What Auto weighs, in the order shown. */
export const PRIORITY_PROFILES = ['savings', 'balanced', 'power'] as const;
export type ModelProfile = (typeof PRIORITY_PROFILES)[number];
export type ModelChoice =
  { kind: 'auto'; profile: ModelProfile } | { kind: 'manual'; id: string; effort?: string; profile?: ModelProfile };

export interface ModelEntry {
  /** Its leading lower-case letters name the family. */
  id: string;
  name: string;
  efforts?: string[];
  defaultEffort?: string;
  context?: number;
  maxOutput?: number;
  vision?: boolean;
  /** Without tools a model can't work on a project. */
  tools?: boolean;
  unavailable?: boolean;
}

export interface ProjectState {
  models: ModelEntry[];
  mode: SessionMode;
  permissions: PermissionProfile;
  /** Goals are offered. */
  goal: boolean;
  /** The session the Code host has open in the folder. */
  current: string | null;
}

export interface ConversationEntry {
  id: string;
  /** Where the session runs: project, worktree or conversation folder. */
  directory: string;
  /** Worktree conversations only: the project folder. */
  project?: string;
  /** A conversation without a project. */
  standalone?: boolean;
  title?: string;
  lastModel?: string;
  activityAt?: number;
  /** The newest message of the user, by which one that is sent again is known. */
  lastMessage?: string;
  /** Put away: only a search finds it, and opening it brings it back. */
  archived?: true;
}
/** A send that waits until its folder is free. */
export interface QueuedSend {
  id: string;
  session: string;
  text: string;
  /** "sending", "failed"; any other: waiting. */
  state: string;
  error?: string;
}

export interface DiffFile {
  file: string;
  /** Unified diff. */
  patch: string;
  additions: number;
  deletions: number;
  /** "added", "deleted"; any other: edited. */
  status?: string;
}

export interface SessionGoal {
  objective: string;
  status: 'active' | 'paused' | 'complete';
  reason?: string;
}

export interface SentImage {
  mime: string;
  /** Base64. */
  data: string;
  name: string;
  marks?: unknown;
  mention?: Mention;
}
/** An app needs attention before a message can run. */
export interface AppIssue {
  message: string;
  app: string;
}
export interface SendReply {
  session?: string;
  appIssue?: AppIssue;
}
/** A sent message as a draft again. */
export interface RestoreDraft {
  text: string;
  goal?: boolean;
  /** Subtracted from the offsets of mentions. */
  offset?: number;
  skills?: SkillRef[];
  files?: AttachedFile[];
  /** With the files that they came from. */
  images?: (SentImage & { path?: string })[];
  attached?: { path: string; name: string; size: number; selected?: string; mention?: Mention }[];
  /** How many files the step back has restored. */
  restored?: number;
  /** What the user should know about the step back. */
  notice?: string;
  /** Where lies for a month what it took away and may not have been the agent's alone. */
  keptIn?: {
    folder: string;
    /** A few of these by name, and how many more there are. */
    files: string;
  };
}

export interface CodeHostSettings {
  permissions: PermissionProfile;
  shells: { path: string; name: string; acceptable: boolean }[];
  shell: string | null;
  instructions: string;
  compaction: boolean;
  snapshots: boolean;
}
export interface AlwaysAllowRule {
  id: string;
  directory: string | null;
  action: string;
  resource: string;
}

/** For the user everywhere, or for one project. */
export type SkillScope = 'personal' | 'project';
export interface SkillRecord {
  id: string;
  name: string;
  description?: string;
  path: string;
  source: string;
  /** "other": kept by another tool. */
  scope: SkillScope | 'other';
  managed: boolean;
  disabled: boolean;
  /** Without it the composer offers no skill. */
  available: boolean;
}
export interface SkillAppearance {
  icon: string;
  color: 'amber' | 'blue' | 'green' | 'neutral' | 'rose' | 'slate' | 'teal' | 'violet';
  category: string;
}
export interface FeaturedSkill {
  source: string;
  skill: string;
  name: string;
  summary?: string;
  installs?: number;
  appearance?: SkillAppearance;
}
export interface SkillDetails {
  source: string;
  skill: string;
  commit: string;
  description?: string;
  document: string;
  files: unknown[];
  verdict: 'pass' | 'warn' | 'unaudited' | 'block';
}

export interface AppRecord {
  id: string;
  name: string;
  description?: string;
  status: 'available' | 'connecting' | 'connected' | 'needs_attention';
  logo?: string | null;
  noAuth?: boolean;
  accountLabel?: string;
  connectedAt?: string;
  connectionBinding?: unknown;
}
export interface AppSignInLink {
  id: string;
  url: string;
  expires: number;
}
export interface AppCapabilities {
  count: number;
  canRead: boolean;
  canWrite: boolean;
  examples: { title: string; description?: string; write: boolean }[];
}

export type McpServerConfig =
  | { type: 'local'; command: string[]; disabled?: boolean; [member: string]: unknown }
  | { type: 'remote'; url: string; disabled?: boolean; [member: string]: unknown };
export interface McpServerEntry {
  name: string;
  config: McpServerConfig;
  policy: Record<string, unknown>;
  /** "connected", "failed", "pending", "needs_auth", "needs_client_registration"; any other is fine. */
  status: string;
  /** Why it "failed", as a sentence. */
  failure?: string;
  missingVariable?: string;
  oauth?: boolean;
}
/** A server that wants its user to sign in. */
export interface McpSignIn {
  directory?: string;
  url: string;
  name: string;
  /** "code": the user pastes a code from the page. */
  mode: string;
  instructions?: string;
}
