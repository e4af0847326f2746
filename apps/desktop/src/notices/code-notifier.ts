export interface CodeNotice {
  kind: 'input' | 'finished';
  directory: string;
  session: string;
  title: string;
  body: string;
}
export interface CodeNotifier {
  /** Takes every event of the Code host, and "stopped" when it has ended. */
  event(name: string, data: unknown): void;
  /** Is a session at work? */
  working(): boolean;
}

/** Tells when a Code session needs the user or has finished. */
export function createCodeNotifier(_show: (notice: CodeNotice) => void): CodeNotifier {
  throw new Error('Not available');
}
