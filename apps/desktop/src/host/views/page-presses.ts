/** Downloads that follow one press, as for "Download all". */
const DOWNLOADS = 10;
/** So long Chromium lets a page open a file dialog after a press. */
const ASKING_MS = 5000;
/** So long an agent's press may lead to a copy. What the user types meanwhile copies nothing. */
const COPYING_MS = 1000;

/** What a page may do because somebody has pressed something in it. */
export interface PagePresses {
  /** `typing`: by a key that writes something. */
  byUser(typing?: boolean): void;
  byAgent(): void;
  /** Somebody has sent it to an address, which may be that of a file. */
  sent(): void;
  /** Counts one that begins; a page may begin one by itself. */
  mayDownload(): boolean;
  /** What an agent copies is not for the user's clipboard. */
  copiesForUser(): boolean;
  /** Nobody but the user can answer a file dialog. */
  mayAskForFiles(): boolean;
}

export function pagePresses(): PagePresses {
  let downloads = 1;
  let lastOfUser = Number.NEGATIVE_INFINITY;
  let lastOfAgent = Number.NEGATIVE_INFINITY;
  let isUserCopying = false;
  return {
    byUser(typing = false) {
      downloads = DOWNLOADS;
      lastOfUser = performance.now();
      if (!typing || lastOfUser - lastOfAgent > COPYING_MS) isUserCopying = true;
    },
    byAgent() {
      downloads = DOWNLOADS;
      lastOfUser = Number.NEGATIVE_INFINITY;
      lastOfAgent = performance.now();
      isUserCopying = false;
    },
    sent() {
      downloads = Math.max(downloads, 1);
    },
    mayDownload: () => downloads-- > 0,
    copiesForUser: () => isUserCopying,
    mayAskForFiles: () => performance.now() - lastOfUser < ASKING_MS,
  };
}
