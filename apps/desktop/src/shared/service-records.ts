import type { ModelEntry, ModelProfile } from './code-records';

/** Where the hosted service is unless another one is named. */
export const SERVICE_ORIGIN = 'https://chat.varnok.app';

/** What the hosted service answers. Times are ISO 8601 with their zone. */
export type Time = string;

/** Body of a failed request: one sentence, shown as it is. */
export interface Failure {
  error: string;
}
/** The same for the requests of the auth client. */
export interface AuthFailure {
  code: string;
  message: string;
}

export interface AccountUser {
  id: string;
  email: string;
  name: string;
  /** Path of the photo on the page's own origin. */
  image: string | null;
}
export interface SessionAnswer {
  /** `token` names the session in the device list; it opens nothing. */
  session: { token: string };
  user: AccountUser;
}
/** A signed-in device. */
export interface DeviceSession {
  token: string;
  userAgent: string;
  createdAt: Time;
}

export interface WeeklyUsage {
  enabled: boolean;
  /** Percent left, 0 to 100, fractions allowed. */
  remaining: number;
  resetsAt: Time;
  /** Above 0 while some usage is still being verified. */
  unknown: number;
  /** True with something remaining: running requests have reserved it. */
  exhausted: boolean;
}
export interface ActivityDay {
  /** Year-month-day in the asked time zone. */
  date: string;
  code: number;
  chat: number;
  /** 24 counts. */
  hours: number[];
}
export interface ActivityReport {
  /** Seven, oldest first, the last one today. */
  days: ActivityDay[];
  todayHour: number;
}

/** Chats, pictures and documents that can't be read any more, as far as they were rescued. */
export interface DamagedChats {
  /** Where they are kept; nothing when nothing was ever damaged. */
  folder: string | null;
}

export interface ChatModelsInfo {
  models: ModelEntry[];
  searchAvailable: boolean;
  imageAvailable: boolean;
  videoAvailable: boolean;
  dictationAvailable: boolean;
}
export type RatingKey = 'coding' | 'reasoning' | 'speed' | 'usage';
export interface ModelRatings {
  /** Scores out of 10. */
  ratings: Partial<Record<RatingKey, { score: number }>>;
}

export interface Transcription {
  state: 'queued' | 'processing' | 'completed' | 'failed';
  text?: string;
  error?: string;
  /** The text is ready, but must not be sent at once. */
  usagePending?: boolean;
}

/** "auto" or a model's id, and how it should work. */
export interface ChatSelection {
  model: string;
  /** "default" or a level of the model. */
  effort: string;
  profile: ModelProfile;
  search: boolean;
}

export interface ChatConversation {
  /** A UUID. */
  id: string;
  title: string;
  /** "running" and "running_retry" while a title is written, "manual" once the user chose one; any other is settled. */
  title_state: string;
  temporary: boolean;
  /** End of a temporary chat, unless something happens in it. */
  expires_at: Time | null;
  selection?: ChatSelection;
  updated_at: Time;
}

/** States in which an answer or a run still waits for its result. */
export const pendingStates = ['queued', 'verifying', 'selecting', 'responding', 'searching'] as const;
export type PendingState = (typeof pendingStates)[number];
export type SettledState = 'completed' | 'failed' | 'cancelled';
export const isPendingState = (state: string) => pendingStates.some((each) => each === state);

export interface ChatMessage {
  id: string;
  role: 'user' | 'assistant';
  /** Of a user message the answer it follows, null for the first; of an answer the user message. */
  parent_id: string | null;
  state: PendingState | SettledState;
  text: string;
  attachments: ChatUpload[];
  sources: ChatSource[];

  /* User messages. */
  /** The shown one of several answers; the last one without it. */
  selected_response_id?: string | null;
  parts?: ChatPart[];
  /** The file it was written about. */
  file_context?: FileReference | null;
  /** `key` of the request that brought it. */
  send_key?: string;

  /* Answers. */
  model?: string;
  effort?: string;
  files?: ChatGeneratedFile[];
  image?: ChatImageOptions;
  generated?: { id: string; width: number; height: number };
  video?: ChatVideoStatus;
  error?: string;
  file_activity?: 'publish_files' | 'read_file' | 'write_file' | 'run_code';
  search_activity?: 'sources' | 'comments' | 'products' | 'transcript';
}
/** A whole conversation: also what each event of its stream brings. */
export interface ChatSnapshot {
  conversation: ChatConversation;
  /** Oldest first. */
  messages: ChatMessage[];
}

/** Characters of one message, also for scripts that take no space; what fills a book is better attached. */
export const longestMessage = 200_000;

export interface ChatSendRequest {
  /** A UUID: sent again with the same one, a message still arrives once. */
  key: string;
  /** Empty for a retry. */
  text: string;
  /** Ids of uploads. */
  attachments: string[];
  selection: ChatSelection;
  fileContext?: FileReference;
  parts?: ChatPart[];
  /** The user message that gets another answer. */
  retry?: string;
}
export type ChatPart =
  | { type: 'text'; text: string }
  | { type: 'file'; id: string }
  | { type: 'image'; options: ChatImageOptions }
  | { type: 'video'; options: ChatVideoOptions };

/** Shapes in which pictures are made, width by height. */
export const imageAspectRatios = [
  '1:1',
  '1:2',
  '2:1',
  '1:3',
  '3:1',
  '2:3',
  '3:2',
  '3:4',
  '4:3',
  '4:5',
  '5:4',
  '9:16',
  '16:9',
  '9:21',
  '21:9',
] as const;

/* Whoever reads or offers settings goes by these lists: the page, its drafts and the service. */
export const pictureModels = ['ambrel', 'orlith'] as const;
export const pictureResolutions = ['1K', '2K', '4K'] as const;
export const qualities = ['low', 'medium', 'high', 'extra_high', 'maximum'] as const;
export const clipResolutions = ['480p', '768p'] as const;
export const inputModes = ['text', 'first_frame', 'references'] as const;

export interface CreateImageSettings {
  model: (typeof pictureModels)[number];
  /** Such as "16:9". */
  aspectRatio: string;
  resolution: (typeof pictureResolutions)[number];
  quality: (typeof qualities)[number];
  transparent: boolean;
}
export interface ChatImageOptions extends CreateImageSettings {
  /** Ids of uploads. */
  references: string[];
}
export interface CreateVideoSettings {
  /** Seconds. */
  duration: number;
  resolution: (typeof clipResolutions)[number];
  aspect_ratio: string;
  mode: (typeof inputModes)[number];
  /** Seconds before the end of a video that this one continues. */
  frameOffset?: 0 | 0.25 | 0.5 | 1;
}
export interface ChatVideoOptions extends Omit<CreateVideoSettings, 'frameOffset'> {
  /** Ids of uploads. */
  reference_ids: string[];
}
export interface ChatVideoStatus {
  /** "16:9" when missing. */
  aspect_ratio?: string;
  provider_state?: 'queued' | 'running';
  /** "downloading" while the result is stored. */
  state?: string;
  result?: ChatGeneratedFile & { width: number; height: number };
}

/** Besides pictures; also the endings of their names. */
export const documentKinds = ['pdf', 'docx', 'xlsx', 'pptx', 'md', 'csv', 'txt'] as const;
export type DocumentKind = (typeof documentKinds)[number];
export interface ChatUpload {
  id: string;
  name: string;
  /** An image when missing. */
  kind?: 'image' | DocumentKind;
  /** What of it the model doesn't get. */
  warning?: string;
}
export interface ChatGeneratedFile {
  id: string;
  name: string;
  /** A short word, such as "csv". */
  kind: string;
  bytes: number;
  reference: FileReference;
}
export interface ChatSource {
  url: string;
  title: string;
  highlight: string;
}

/** `kind` is "attachment", "generated" (a picture), "video" or "file" (written by an answer). */
export interface FileReference {
  id: string;
  kind: string;
}
export interface FileRecord {
  id: string;
  name: string;
  mime: string;
  /** What viewers choose by: "image", "pdf", "md" and so on. */
  kind: string;
  /** Only of several versions, oldest first; the entry with the reference's id is the current one. */
  history?: { id: string; kind: string; reference: FileReference }[];
}
export interface ConversionStatus {
  state: 'queued' | 'processing' | 'ready' | 'failed';
  error?: string;
}

export const createReferenceKinds = ['attachment', 'generated', 'video'] as const;
/** A picture or video of a Create session. */
export interface CreateReference {
  kind: (typeof createReferenceKinds)[number];
  id: string;
}
export interface CreateSessionSummary {
  id: string;
  title: string;
  updated_at: Time;
}
export interface CreateSessionList {
  /** Newest first. */
  sessions: CreateSessionSummary[];
  /** What can be made. */
  image: boolean;
  video: boolean;
}
export interface CreateSession extends CreateSessionSummary {
  /** Raised with each stored graph. */
  revision: number;
  temporary?: boolean;
  graph: CreateGraph;
  runs: CreateRun[];
}
export interface CreateGraph {
  nodes: CreateNode[];
  edges: CreateEdge[];
}
export interface CreateRun {
  /** Chosen by the page. */
  key: string;
  /** "unknown": nobody can tell how it ended. */
  status: PendingState | SettledState | 'unknown';
  result?: CreateReference;
  /** A short sentence, shown as it is. */
  error?: string;
}
export interface CreateRunRequest {
  key: string;
  prompt: string;
  kind: 'image' | 'video';
  references: CreateReference[];
  settings: CreateImageSettings | CreateVideoSettings;
}
/** What a picture or video was made with. */
export interface CreateGeneration {
  /** Of its run. */
  key?: string;
  prompt?: string;
  settings?: Partial<CreateImageSettings> | Partial<CreateVideoSettings>;
  refs?: CreateReference[];
}
/** The service keeps members that it doesn't know. With a text of its own, `prompt` is what the user wrote. */
export interface CreateNode extends CreateGeneration {
  id: string;
  x: number;
  y: number;
  /** Missing until the user has chosen. */
  kind?: 'instruction' | 'image' | 'video' | 'attachment';
  /** The last generation that brought something, while the present one has not. */
  before?: CreateGeneration;
  /** A generation whose request got lost: asked for again, it keeps its key. */
  lost?: CreateGeneration;
  attachment?: CreateReference;
  name?: string;
  instructionInput?: boolean;
}
export interface CreateEdge {
  from: string;
  to: string;
  /** Added to the two control points of its curve. */
  bend?: { first: Point; second: Point };
  /** The source's result when the connection was made. */
  reference?: CreateReference;
}
interface Point {
  x: number;
  y: number;
}
