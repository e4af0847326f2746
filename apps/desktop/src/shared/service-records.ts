import type { ModelEntry } from './code-records';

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
