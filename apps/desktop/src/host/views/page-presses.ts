/** Downloads that follow one press, as for "Download all". */
const DOWNLOADS = 10;
/** So long Chromium lets a page open a file dialog after a press. */
const ASKING_MS = 5000;

/** What a page may do because somebody has pressed something in it. */
export interface PagePresses {
  byUser(): void;
  byAgent(): void;
  /** Somebody has sent it to an address, which may be that of a file. */
  sent(): void;
  /** Counts one that begins; a page may begin one by itself. */
  mayDownload(): boolean;
  /** What an agent copies is not for the user's clipboard. */
  lastByUser(): boolean;
  /** Nobody but the user can answer a file dialog. */
  mayAskForFiles(): boolean;
}

export function pagePresses(): PagePresses {
  let downloads = 1;
  let lastOfUser = Number.NEGATIVE_INFINITY;
  return {
    byUser() {
      downloads = DOWNLOADS;
      lastOfUser = performance.now();
    },
    byAgent() {
      downloads = DOWNLOADS;
      lastOfUser = Number.NEGATIVE_INFINITY;
    },
    sent() {
      downloads = Math.max(downloads, 1);
    },
    mayDownload: () => downloads-- > 0,
    lastByUser: () => lastOfUser > Number.NEGATIVE_INFINITY,
    mayAskForFiles: () => performance.now() - lastOfUser < ASKING_MS,
  };
}
