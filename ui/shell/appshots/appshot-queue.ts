import type { Appshot } from '@varnok/desktop/shared/desktop-records';

/** A capture that waits for a draft of the Code workspace. */
export type QueuedAppshot = Pick<
  Appshot,
  'app' | 'title' | 'image' | 'text' | 'icon' | 'from' | 'flight' | 'complete' | 'sound' | 'destination'
> & { id: string };

/** What the shell sends: a capture, or why there is none. */
type AppshotEvent = Partial<Appshot> & { error?: string };

const RECENT_MS = 60_000;

/** Captures come at any moment, also before the workspace is loaded. */
export class AppshotQueue {
  private shots: QueuedAppshot[] = [];
  private error: string | undefined;
  private readonly listeners = new Set<() => void>();
  private lastUse = 0;

  push(capture: AppshotEvent) {
    if (capture.error || !capture.image) {
      this.error = capture.error || 'The appshot came back empty.';
    } else {
      this.shots.push({
        id: crypto.randomUUID(),
        app: capture.app || 'App',
        title: capture.title ?? '',
        image: capture.image,
        text: capture.text ?? '',
        icon: capture.icon ?? null,
        from: capture.from,
        flight: capture.flight,
        complete: capture.complete !== false,
        sound: capture.sound !== false,
        destination: capture.destination ?? 'automatic',
      });
    }
    for (const listener of this.listeners) listener();
  }

  /** All that wait, oldest first; they wait no longer. */
  take(): QueuedAppshot[] {
    const taken = this.shots;
    this.shots = [];
    return taken;
  }

  takeError(): string | undefined {
    const taken = this.error;
    this.error = undefined;
    return taken;
  }

  /** Told after every capture and every failed one. Answers the function that ends it. */
  subscribe(listener: () => void) {
    this.listeners.add(listener);
    return () => {
      this.listeners.delete(listener);
    };
  }

  /** The user does something in the Code workspace. */
  used() {
    this.lastUse = Date.now();
  }

  recentlyUsed(): boolean {
    return Date.now() - this.lastUse < RECENT_MS;
  }
}

export const appshotQueue = new AppshotQueue();
