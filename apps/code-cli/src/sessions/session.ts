import { randomUUID } from 'node:crypto';
import type { ModelChoice, SessionGoal } from '@varnok/desktop/shared/code-records';
import type {
  AgentForm,
  AssistantMessage,
  Message,
  PartKey,
  PermissionProfile,
  SessionMode,
  SessionPermission,
  SessionView,
  ToolState,
  UserMessage,
} from '@varnok/desktop/shared/session-records';
import type { FolderMark } from '../files/folder-mark';

/** A file at one moment: where its content is kept, and its mode; null when there was none. */
export type FileState = { hash: string; mode: number } | null;
/** What a turn did to one file. Paths are absolute. */
export interface FileChange {
  turn: string;
  path: string;
  before: FileState;
  after: FileState;
  /** Made by a command, so it may be a mere by-product. */
  command?: true;
  /** Git ignores the file. It may hold secrets, so its lines are shown nowhere. */
  ignored?: true;
}
/** What an agent's call told it of a file: the hash of its content, null when there was none. */
export interface SeenFile {
  message: string;
  path: string;
  hash: string | null;
}
/** A file that goes from one state to another. */
export interface Move {
  path: string;
  from: FileState;
  to: FileState;
}
/** One step back in time: the messages it hides and the files it put back, so that redo can return. */
export interface StepBack {
  message: string;
  files: Move[];
  /** The goal that one of the hidden messages had set. */
  goal?: SessionGoal | null;
  /** Its files are being moved; after a kill this tells that some may not have been. */
  unfinished?: boolean;
}

/** What a session keeps for good. */
export interface SessionRecords {
  id: string;
  directory: string;
  /** The project of a session that runs in a worktree. */
  project?: string;
  /** Without a project. */
  standalone?: true;
  /** The session that started this one as its subagent. */
  parent?: string;
  created: number;
  title: string;
  /** Of a session that began as a copy, the name it was given. */
  forkTitle?: string;
  /** Branch and changed files when the conversation began, as its model is told; kept, since it begins every request. */
  startedWith?: string;
  mode: SessionMode;
  permissions: PermissionProfile;
  choice: ModelChoice;
  /** `since` tells when it was taken up again, `failed` the request whose failure paused it. */
  goal: (SessionGoal & { since?: number; failed?: string }) | null;
  /** Messages that wait for the end of the turn. */
  queue: UserMessage[];
  /** Cancelled, or waiting when the user stopped the work: the page puts them back into the draft. */
  returned?: UserMessage[];
  stepsBack: StepBack[];
  /** Takes the place of this message and all older ones when the model is asked. */
  digest?: { after: string; text: string };
  /** A turn ran without checkpoints: its changes can't be taken back. */
  unguarded: string[];
  /** Commands that run, and how their folder was before; after a kill this tells what they changed. */
  commands?: RunningCommand[];
  /** Turns with a command of which nobody can say any more what it changed. */
  unknown?: string[];
  /** Turns with a command that changed too many files, or ran in a folder that holds too many: these changes stay. */
  partly?: string[];
  /** What commands deleted or moved away that wasn't remembered, by turn. */
  lost?: { turn: string; path: string }[];
  /** Hashes of what is kept of files that Git ignores. */
  secrets?: string[];
  /** Turns with a command that committed something, which stays in the history. */
  committed?: string[];
  /** What commands staged in a folder and didn't commit, by turn: a list of paths, by its hash. */
  staged?: { turn: string; folder: string; paths: string }[];
  /** Stashes that commands made, or that were gone after one, by turn: commits of the repository around the folder. */
  stashes?: { turn: string; folder: string; stash: string; isNew: boolean }[];
  /** Turns that changed a canvas. */
  drawn?: string[];
}

export interface RunningCommand {
  id: string;
  turn: string;
  marks: FolderMark[];
  /** What the user and other sessions wrote since it began. */
  others?: Write[];
}
/** A change that somebody else made; its contents lie in a store of theirs. */
export interface Write {
  store: string;
  path: string;
  before: FileState;
  after: FileState;
}

/** What a line of a session's log says; a line may hold several that belong together. */
export type SessionChange =
  | { set: Partial<SessionRecords> }
  /** A new message, or a new state of the one with this id. */
  | { message: Message }
  /** News of a tool call, whose input is in the message already, and the files it changed. */
  | { tool: { message: string; part: string; state: Omit<Partial<ToolState>, 'input'>; changed?: string[] } }
  /** This message and all newer ones are gone. */
  | { cut: string }
  | { file: FileChange }
  /** What these turns did to these files is told anew, or isn't there any more. */
  | { withdrawn: { turns: string[]; paths: string[] } }
  | { seen: SeenFile };

/** What only the running host knows. */
export interface LiveState {
  status: SessionView['status'];
  error?: string;
  working: boolean;
  text: Record<PartKey, string>;
  reasoning: Record<PartKey, string>;
  progress: Record<PartKey, Record<string, unknown>>;
  permissions: SessionPermission[];
  forms: AgentForm[];
  retrying: boolean;
  compacting: boolean;
  compactionFailed: boolean;
  executionFailed: boolean;
  /** When the model or a tool last gave a sign of life. */
  updated?: number;
}

export const atRest = (): LiveState => ({
  status: 'ready',
  working: false,
  text: {},
  reasoning: {},
  progress: {},
  permissions: [],
  forms: [],
  retrying: false,
  compacting: false,
  compactionFailed: false,
  executionFailed: false,
});

/** Messages whose new state a view has to carry; "all" when one has gone. */
export type ChangedMessages = string[] | 'all';

export const newMessageId = () => `msg_${randomUUID().replaceAll('-', '')}`;
export const newSessionId = () => `ses_${randomUUID().replaceAll('-', '')}`;

/**
 * One session. Whatever it keeps goes through `keep`, which writes the log
 * before it changes the state: what anyone has seen is on disk already.
 */
export class Session {
  readonly records: SessionRecords;
  /** Oldest first. */
  readonly messages: Message[] = [];
  readonly changes: FileChange[] = [];
  readonly seen: SeenFile[] = [];
  readonly live: LiveState = atRest();
  private readonly places = new Map<string, number>();

  constructor(
    records: SessionRecords,
    private readonly log: (changes: SessionChange[]) => void,
    private readonly changed: (session: Session, messages: ChangedMessages) => void,
  ) {
    this.records = records;
  }

  get id(): string {
    return this.records.id;
  }

  get directory(): string {
    return this.records.directory;
  }

  /** Changes what is kept, all or nothing. Throws when it can't be written. */
  keep(...changes: SessionChange[]): void {
    this.log(changes);
    this.applyAll(changes);
  }

  /** Like `keep`, for the last word on a turn: it counts until the next start even on a full disk. */
  keepIfPossible(...changes: SessionChange[]): void {
    try {
      this.log(changes);
    } catch {
      // Told by the request that needs the disk next.
    }
    this.applyAll(changes);
  }

  /** Changes what is only shown; `messages` names those that changed with it. */
  show(state: Partial<LiveState>, messages: string[] = []): void {
    Object.assign(this.live, state);
    this.changed(this, messages);
  }

  /** Shows a message that is still being written, or its next state. */
  showMessage(message: AssistantMessage): void {
    this.changed(this, this.apply({ message }));
  }

  private applyAll(changes: SessionChange[]): void {
    for (const change of changes) this.changed(this, this.apply(change));
  }

  message(id: string): Message | undefined {
    const place = this.places.get(id);
    return place === undefined ? undefined : this.messages[place];
  }

  /** The messages that count: all but those a step back hides. */
  visible(): Message[] {
    const hidden = this.records.stepsBack.at(-1)?.message;
    const place = hidden === undefined ? undefined : this.places.get(hidden);
    return place === undefined ? this.messages : this.messages.slice(0, place);
  }

  /** Lays a change over the state; also used to read the log. */
  apply(change: SessionChange): ChangedMessages {
    if ('message' in change) {
      const { message } = change;
      const place = this.places.get(message.id);
      if (place === undefined) this.places.set(message.id, this.messages.push(message) - 1);
      else this.messages[place] = message;
      return [message.id];
    }
    if ('tool' in change) {
      const { message: id, part, state, changed } = change.tool;
      const message = this.message(id);
      if (message?.type !== 'assistant') return [];
      const call = message.content.find((each) => each.type === 'tool' && each.id === part);
      if (call?.type === 'tool') Object.assign(call.state, state);
      if (changed?.length) message.snapshot = { files: [...new Set([...(message.snapshot?.files ?? []), ...changed])] };
      return [id];
    }
    if ('cut' in change) {
      const place = this.places.get(change.cut);
      if (place === undefined) return [];
      for (const message of this.messages.splice(place)) this.places.delete(message.id);
      this.keepChanges(({ turn }) => this.places.has(turn));
      const known = this.seen.filter(({ message }) => this.places.has(message));
      this.seen.splice(0, this.seen.length, ...known);
      return 'all';
    }
    if ('file' in change) this.changes.push(change.file);
    else if ('withdrawn' in change) {
      const [turns, paths] = [new Set(change.withdrawn.turns), new Set(change.withdrawn.paths)];
      this.keepChanges(({ turn, path }) => !turns.has(turn) || !paths.has(path));
    } else if ('seen' in change) {
      // What a stopped command tells late may belong to a turn that is undone by now.
      if (this.places.has(change.seen.message)) this.seen.push(change.seen);
    } else if ('set' in change) Object.assign(this.records, change.set);
    return [];
  }

  private keepChanges(counts: (change: FileChange) => boolean): void {
    this.changes.splice(0, this.changes.length, ...this.changes.filter(counts));
  }
}

export const partKey = (message: string, part: string): PartKey => `${message}:${part}`;
