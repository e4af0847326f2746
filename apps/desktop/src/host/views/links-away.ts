import type { Session } from '../chromium/devtools-pipe';

/** What the browser loads itself; all else is for other programs, such as "tel:". */
const OWN_ADDRESS = /^(https?|file|about|data|blob|filesystem|javascript|view-source|chrome[\w-]*):/i;

export interface LinksAway {
  /** Also needed for each frame that has a process of its own. */
  follow(frame: Session): void;
  /** The document that was left for another program has gone. */
  forget(): void;
}

/** Links that bring this tab no document, and so are told by nothing else: to another tab, or another program. */
export function linksAway(to: { tab: (url: string) => void; program: (url: string) => void }): LinksAway {
  /** The frame goes there, and stops at once. */
  let begun: { frameId: string; url: string } | undefined;
  return {
    follow(frame) {
      frame.on('Page.frameRequestedNavigation', ({ frameId, url, disposition }) => {
        // Chromium opens such links in a tab of its own, which is closed at once.
        if (disposition !== 'currentTab') to.tab(url);
        else begun = OWN_ADDRESS.test(url) ? undefined : { frameId, url };
      });
      frame.on('Page.frameStoppedLoading', ({ frameId }) => {
        if (begun?.frameId !== frameId) return;
        to.program(begun.url);
        begun = undefined;
      });
    },
    forget() {
      begun = undefined;
    },
  };
}
